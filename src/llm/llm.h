#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/http.h"
#include "base/json.h"
#include "base/threads.h"

// Talking to language models: who offers them, and one request to one of them. Everything here blocks; never
// call it on the main thread.
namespace llm {

struct AiProvider {
    std::string_view id;
    std::string_view label;
    std::string fixed_base;         // of the cloud gateways, "" otherwise
    std::string_view default_base;  // of programs on this computer, "" otherwise
    bool needs_key;
    bool local;
};
std::span<const AiProvider> providers();
const AiProvider& provider(std::string_view id);  // the first one for an unknown id

std::string normalize_base_url(std::string_view address);  // without white space around and "/" at the end
std::string server_root(std::string_view address);         // also without "/v1" at the end
bool is_local_url(std::string_view address);               // names this computer
base::Result<> check_address(std::string_view address);    // whether anybody could be asked there
std::string url_host(std::string_view address);            // with its port, without login; "?" without "://"
std::string server_of(std::string_view address);           // "https://host:port"; "" when it can't be read

// Where a request goes.
struct AiEndpoint {
    std::string base_url;  // without "/" at the end
    std::string provider;
    std::optional<std::string> key;
    bool local_server = false;  // the local model server, spoken to in its own way
};
// Whether the answer may be computed by the processor of a computer at home, which takes minutes for a long
// text.
bool is_slow(const AiEndpoint& endpoint);
// Cloud gateways refuse what is too long for a model. Other servers may cut it, or leave no room for the
// answer.
bool is_gateway(const AiEndpoint& endpoint);

enum class LlmErrorKind {
    too_long,
    auth,
    rate_limit,
    upstream,
    network,
    other,  // as which the pages know the next ones
    no_credit,
    no_answer,
    only_thoughts
};
struct LlmError {
    LlmErrorKind kind = LlmErrorKind::other;
    std::string text;           // for the user; holds no secret
    uint64_t wait_seconds = 0;  // of a rate limit
    bool cancelled = false;
    bool unreached = false;  // nothing was sent
    bool timed_out = false;
    bool used_limit = false;  // like ChatReply's
    std::string piece{};      // what came of an answer before it broke off
    // The service's own words. They may quote the user's text: they are for him alone, never for the log.
    std::string words{};

    std::string shown() const;  // all that the user reads
};
template <class T>
using LlmResult = std::expected<T, LlmError>;
std::string_view code_of(LlmErrorKind kind);  // "too_long" … "other", as the pages know it
LlmError cancelled_error();
LlmError unreadable_reply();
LlmError empty_answer();
LlmError only_thoughts(bool used_limit);

struct ChatMessage {
    std::string role;
    std::string content;
};

inline constexpr uint64_t kWindow = 8192;  // tokens that the local model server is asked to hold

// Stands among the members that a server refuses when its model thinks although it is asked not to.
inline constexpr const char* kThoughtlessness = "no thoughts";

struct ChatRequest {
    AiEndpoint endpoint;
    std::string model;
    std::vector<ChatMessage> messages;
    base::Leave leave;  // withdrawn, it ends the request within 200 ms, whatever the server does
    std::optional<uint32_t> answer_limit;  // tokens
    bool think = false;
    bool keep_loaded = false;
    std::set<std::string, std::less<>> refused{};  // members that a strict server doesn't take
};

// Why an answer is broken that came to its limit.
inline constexpr std::string_view kRanOut = "модель упёрлась в потолок длины";

struct ChatReply {
    std::optional<uint64_t> prompt_tokens;
    std::string text;      // without the model's thoughts
    std::string broken{};  // why the text isn't whole; "" when it is
    // Its model has written as much as it may, with its thoughts: a shorter question wouldn't give it more
    // room.
    bool used_limit = false;
};

// The request then knows what the server refuses.
LlmResult<ChatReply> chat_request(ChatRequest& request);
inline LlmResult<ChatReply> chat_request(ChatRequest&& request) {
    return chat_request(request);
}
// Its steps, for those who read the answer as it comes.
base::Json request_body(const ChatRequest& request, bool stream);
// After a refusal that names a member which the request can do without: true when it is worth repeating.
bool give_way(ChatRequest& request, int status, std::string_view refusal);
const base::Json& first_choice(const base::Json& answer);  // without members when there is none
std::string why_broken(std::string_view finish_reason);    // "" for an answer that came to its own end
std::optional<uint64_t> prompt_tokens(const AiEndpoint& endpoint, const base::Json& answer);
base::HttpRequest prepare_chat(const ChatRequest& request, bool stream, std::chrono::milliseconds limit);
bool has_used_limit(const ChatRequest& request, const base::Json& answer);  // false when it doesn't tell
LlmResult<ChatReply> read_reply(const ChatRequest& request, const base::Json& body);

// A request with the endpoint's key and the connection limits that fit its address. path is added to the base
// address, or to the server's root for the local model server ("/api/tags"). limit holds for the whole
// exchange and for silence; whoever reads a long stream sets total_limit to 0.
base::HttpRequest prepare(const AiEndpoint& endpoint, std::string_view path, std::chrono::milliseconds limit);
// Sends a prepared request. One that found no connection is tried twice more at a cloud service.
LlmResult<base::HttpResponse> send_with_retry(const AiEndpoint& endpoint, const base::HttpRequest& request);

inline constexpr std::string_view kThinkStart = "<think>", kThinkEnd = "</think>";
// Models think aloud between these marks where their server doesn't tell thoughts from answers. Some leave
// out the first one.
std::string without_thoughts(std::string text);

LlmError connect_error(const AiEndpoint& endpoint, const base::HttpError& error);  // of any failed transfer
LlmError classify_http_error(int status, std::string_view body);  // of any status but 200 to 299
// The same with what only the endpoint and the headers tell.
LlmError refusal(const AiEndpoint& endpoint, const base::HttpResponse& response);
// Of an answer with an "error" member: some servers begin it before they know that they can't give one.
LlmError told_error(const base::Json& answer);
// What an "error" member says, masked: its text or that of its "message".
std::optional<std::string> provider_message(const base::Json& error);
std::string error_code(const base::Json& error);  // what a program tells it by; holds nothing of the user's

}  // namespace llm
