#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/threads.h"

namespace base {

using std::chrono::milliseconds;

struct HttpResponse {
    int status = 0;
    std::vector<std::pair<std::string, std::string>> headers;  // names in lower case
    std::vector<std::pair<std::string, std::string>> earlier;  // those of the redirects that led here
    std::string body;                                          // empty when on_body took it
    std::string header(std::string_view name) const;           // "" when missing
};

// Leave to send a body: http_send asks for it right before each sending.
class Leave {
public:
    Leave(std::function<bool()> holds, CancelFlag withdrawn)
        : holds_(std::move(holds)), withdrawn_(std::move(withdrawn)) {}
    // Of what a press of the user's has just sent, or what holds none of his words.
    static Leave given() {
        return {[] { return true; }, {}};
    }
    bool holds() const { return holds_(); }
    const CancelFlag& withdrawn() const { return withdrawn_; }  // ends a transfer that is on its way

private:
    std::function<bool()> holds_;
    CancelFlag withdrawn_;
};

struct HttpBody {
    std::string text;
    Leave leave;  // for the words of a record only consent::Permit has it
};

struct HttpRequest {
    std::string method = "GET";
    std::string url;  // https; http only for loopback addresses unless allow_plain is set
    std::vector<std::pair<std::string, std::string>> headers;
    std::optional<HttpBody> body;
    int redirects = 0;         // how many are followed; https never falls back to http
    bool allow_plain = false;  // for servers that the user named himself
    milliseconds connect_limit{10'000};
    milliseconds stall_limit{60'000};                     // no byte for so long; on_body may shorten it
    milliseconds total_limit{0};                          // 0: none
    uint64_t body_limit = 8 << 20;                        // of a body that is kept
    const CancelFlag* cancel = nullptr;                   // seen within 100 ms, also while nothing arrives
    std::function<bool(const HttpResponse&)> on_headers;  // false ends the transfer
    std::function<bool(std::string_view)> on_body;        // pieces as they arrive; false ends the transfer
    std::function<void(milliseconds)> on_silence;         // how long it has lasted; several times a second
};

enum class HttpProblem {
    address,
    connect,
    timeout,
    stalled,
    partial,
    security,
    too_large,
    cancelled,
    refused,
    other
};

struct HttpError {
    HttpProblem problem = HttpProblem::other;
    std::string text;    // never holds the address' login, its query or a header
    bool reset = false;  // the connection was torn down; a body that merely ends too early isn't
};

// Blocks. Any status is a response; only transfers that didn't come to an end are errors.
std::expected<HttpResponse, HttpError> http_send(const HttpRequest& request);

void set_user_agent(std::string agent);  // of every request without such a header

// The proxy on the way to an address, "" for none: children that fetch something themselves need it, too.
// Computers near by are reached without. The finder is asked for an address without its path, from any
// thread; where it can't tell, which may take it half a minute, it isn't asked again for a while.
std::string proxy_for(const std::string& address);
using ProxyFinder = std::function<std::optional<std::string>(const std::string& address)>;
void set_proxy_finder(ProxyFinder find);

struct Url {
    std::string scheme, user, host, path, query, fragment;  // host in lower case; brackets of IPv6 kept
    int port = 0;                                           // 0: the scheme's own
    std::string text() const;                               // normalised, without login
};
std::expected<Url, std::string> parse_url(std::string_view text);
bool is_loopback(const Url& url);
bool is_private(const Url& url);  // of a network at home or at work

}  // namespace base
