#include "base/http.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/files.h"
#include "base/strangers.h"
#include "base/threads.h"
#include "base/time.h"

using namespace base;
using namespace std::chrono_literals;

namespace {

// Answers every connection with the same raw bytes, then waits or closes.
class RawServer {
public:
    RawServer(std::string answer, bool hold_open, const char* host = "127.0.0.1", int wanted_port = 0)
        : answer_(std::move(answer)), hold_open_(hold_open) {
        socket_ = Fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{.sin_family = AF_INET,
                            .sin_port = htons(static_cast<uint16_t>(wanted_port)),
                            .sin_addr = {::inet_addr(host)}};
        ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
        ::listen(socket_.get(), 8);
        socklen_t size = sizeof address;
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        thread_ = std::move(*spawn("raw-server", [this] { serve(); }));
    }
    ~RawServer() {
        ::shutdown(socket_.get(), SHUT_RDWR);
        thread_.join();
    }
    std::string url() const { return "http://127.0.0.1:" + std::to_string(port) + "/x"; }
    int port = 0;
    std::string asked;

private:
    void serve() {
        std::vector<Fd> open;
        for (;;) {
            Fd client(::accept(socket_.get(), nullptr, nullptr));
            if (!client) return;
            char buffer[4096];
            ssize_t count = ::read(client.get(), buffer, sizeof buffer);
            asked.assign(buffer, std::max<ssize_t>(count, 0));
            (void)!::write(client.get(), answer_.data(), answer_.size());
            if (hold_open_) open.push_back(std::move(client));
        }
    }
    std::string answer_;
    bool hold_open_;
    Fd socket_;
    Thread thread_;
};

}  // namespace

TEST(Http, AnswersAndWhatEndsThemEarly) {
    RawServer good("HTTP/1.1 404 No\r\nContent-Length: 2\r\nX-A: b\r\n\r\nда", false);
    set_user_agent("Agent/1");
    auto answer = http_send(
        {.method = "POST", .url = good.url(), .headers = {{"X-Key", "v"}}, .body = {{"{}", Leave::given()}}});
    ASSERT_TRUE(answer) << answer.error().text;
    EXPECT_EQ(answer->status, 404);
    EXPECT_EQ(answer->header("x-a"), "b");
    EXPECT_NE(good.asked.find("User-Agent: Agent/1"), std::string::npos);
    EXPECT_EQ(http_send({.url = good.url(), .headers = {{"X", "a\r\nY: b"}}}).error().problem,
              HttpProblem::refused);

    RawServer cut("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf", false);
    EXPECT_EQ(http_send({.url = cut.url()}).error().problem, HttpProblem::partial);
    RawServer cut_early("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n", false);
    EXPECT_EQ(http_send({.url = cut_early.url()}).error().problem, HttpProblem::partial);
    RawServer big("HTTP/1.1 200 OK\r\n\r\n" + std::string(5000, 'x'), false);
    EXPECT_EQ(http_send({.url = big.url(), .body_limit = 100}).error().problem, HttpProblem::too_large);

    RawServer proxy("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", false);
    std::vector<std::string> looked_up;
    int64_t found_at = 0;
    set_proxy_finder([&](const std::string& address) {
        looked_up.push_back(address);
        sleep_ms(50);
        found_at = steady_millis();
        return proxy.url();
    });
    EXPECT_FALSE(http_send({.url = "http://server.invalid/", .allow_plain = true}))
        << "the proxy can read it";
    auto silence = [&](milliseconds silent) { EXPECT_LE(silent.count(), steady_millis() - found_at); };
    EXPECT_FALSE(http_send({.url = "https://example.org/a?key=b", .on_silence = silence}));
    EXPECT_TRUE(proxy.asked.starts_with("CONNECT example.org:443 ")) << proxy.asked;
    EXPECT_EQ(proxy_for("http://192.168.0.5:11434/"), "") << "a server at home";
    EXPECT_EQ(looked_up, std::vector<std::string>{"https://example.org/"});
    for (auto [status, problem] : {std::pair("407 Login", HttpProblem::refused),
                                   {"403 Forbidden", HttpProblem::refused},
                                   {"503 Unreachable", HttpProblem::connect}}) {
        RawServer closed(fmt::format("HTTP/1.1 {}\r\nContent-Length: 0\r\n\r\n", status), false);
        set_proxy_finder([&](const std::string&) { return closed.url(); });
        EXPECT_EQ(http_send({.url = "https://example.org/"}).error().problem, problem) << status;
    }
    int asked = 0;
    set_proxy_finder([&](const std::string&) { return ++asked, std::nullopt; });
    for (int request = 0; request < 2; ++request) EXPECT_EQ(proxy_for("https://example.org/"), "");
    EXPECT_EQ(asked, 1) << "it takes half a minute when the desktop's script can't be had";
    set_proxy_finder({});

    EXPECT_EQ(http_send({.url = "http://example.org/"}).error().problem, HttpProblem::refused);
    EXPECT_EQ(http_send({.url = "file:///etc/passwd"}).error().problem, HttpProblem::refused);
    EXPECT_EQ(http_send({.url = "http://127.0.0.1:1/"}).error().problem, HttpProblem::connect);
}

TEST(Http, SilenceEndsByCancelOrLimit) {
    RawServer silent("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nda", true);
    CancelFlag cancel;
    std::string seen;
    auto cancelled =
        http_send({.url = silent.url(), .cancel = &cancel, .on_body = [&](std::string_view piece) {
                       seen += piece;
                       cancel.set();
                       return true;
                   }});
    EXPECT_EQ(cancelled.error().problem, HttpProblem::cancelled);
    EXPECT_EQ(seen, "da");
    auto stalled = http_send({.url = silent.url(), .connect_limit = 300ms, .stall_limit = 300ms});
    EXPECT_EQ(stalled.error().problem, HttpProblem::stalled);
    RawServer mute("", true);
    auto late = http_send({.url = mute.url(), .total_limit = 200ms});
    EXPECT_EQ(late.error().problem, HttpProblem::timeout);
    auto no_handshake = http_send({.url = "https" + mute.url().substr(4), .connect_limit = 200ms});
    EXPECT_EQ(no_handshake.error().problem, HttpProblem::connect);
}

TEST(Http, RedirectsOnlyWhenAsked) {
    RawServer target("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok", false);
    RawServer moved("HTTP/1.1 302 Found\r\nLocation: " + target.url() + "\r\nContent-Length: 0\r\n\r\n",
                    false);
    EXPECT_EQ(http_send({.url = moved.url()})->status, 302);
    EXPECT_EQ(http_send({.url = moved.url(), .redirects = 3})->body, "ok");
}

TEST(Http, AnotherPersonsProgramOnThisComputerGetsNothing) {
    if (::getuid() != 0) GTEST_SKIP() << "only root can make a socket in another's name";
    const std::string ok = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
    ::setfsuid(1001);
    RawServer theirs(ok, false, "127.0.0.2");
    const Fd busy(::socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));  // accepts nobody
    ::setfsuid(0);
    RawServer ours(ok, false, "127.0.0.1", theirs.port);
    RawServer moved(fmt::format("HTTP/1.1 302 Found\r\nLocation: http://127.0.0.2:{}/\r\n\r\n", theirs.port),
                    false);
    ::listen(busy.get(), 8);
    sockaddr_in6 address{};
    socklen_t size = sizeof address;
    ::getsockname(busy.get(), reinterpret_cast<sockaddr*>(&address), &size);
    const int port = ntohs(address.sin6_port);

    EXPECT_TRUE(http_send({.url = ours.url()})) << "theirs has another address";
    for (const std::string& url :
         {fmt::format("http://127.0.0.2:{}/", theirs.port), moved.url(),
          fmt::format("http://127.0.0.1:{}/", port), fmt::format("http://[::1]:{}/", port)})
        EXPECT_EQ(http_send({.url = url, .redirects = 1, .total_limit = 10s}).error().problem,
                  HttpProblem::refused)
            << url;
}

// Older systems don't tell whose a connection will be that waits to be accepted.
TEST(Http, TheListenerTellsWhoWillAnswer) {
    const std::string far = connection_end("127.0.0.1", 11434), near = connection_end("127.0.0.1", 53692);
    const struct {
        const char* listener;
        int owner;
        bool strange;
    } cases[] = {{"0100007F", 54321, true},
                 {"00000000", 54321, true},
                 {"0200007F", 54321, false},
                 {"0100007F", 997, false}};  // a service
    for (const auto& c : cases) {
        const std::string table = fmt::format(
            "  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout "
            "inode\n"
            "   0: {}:2CAA 00000000:0000 0A 00000000:00000001 00:00000000 00000000 {:5}        0 57371 2\n"
            "   1: 0100007F:2CAA 0100007F:D1BC 01 00000000:00000000 00:00000000 00000000     0        0 0 "
            "1\n",
            c.listener, c.owner);
        EXPECT_EQ(is_strangers(far, near, table), c.strange) << table;
        EXPECT_FALSE(is_strangers(far, near, table.substr(0, table.find("   1:")))) << "leads elsewhere";
    }
}

TEST(Url, IsNormalisedAndLosesItsLogin) {
    EXPECT_EQ(parse_url(" HTTP://user:pass@Example.COM ")->text(), "http://example.com/");
    EXPECT_EQ(parse_url("https://example.com:443/a?b#c")->text(), "https://example.com/a?b#c");
    EXPECT_FALSE(parse_url("example.com/a"));
    EXPECT_TRUE(is_loopback(*parse_url("http://127.0.0.1:80/")));
    EXPECT_FALSE(is_loopback(*parse_url("http://127.0.0.1.example.com/")));
}
