#ifdef KORVEL_TEST_BUILD

#include "lib/test_socket.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cstdlib>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/main_loop.h"
#include "platform/windows.h"

namespace lib {

namespace {

using base::Json;

// One client; lines from several threads never mix.
class Client {
public:
    explicit Client(base::Fd socket) : socket_(std::move(socket)) {}

    void send(const std::string& line) {
        std::lock_guard lock(mutex_);
        // Records go out as they are stored; in JSON a raw line break is only white space.
        std::string bytes = base::replace_all(line, "\n", " ") + "\n";
        for (size_t sent = 0; sent < bytes.size();) {
            ssize_t count = ::send(socket_.get(), bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
            if (count <= 0) return;
            sent += static_cast<size_t>(count);
        }
    }
    void value(const Json& id, const std::string& json) {
        send(fmt::format(R"({{"id":{},"ok":{}}})", base::json_text(id), json));
    }
    void error(const Json& id, const std::string& text) {
        send(base::json_text(Json{{"id", id}, {"error", text}}));
    }

    // False at the end of the connection.
    bool read_line(std::string& line) {
        for (;;) {
            if (size_t end = read_.find('\n'); end != std::string::npos) {
                line = read_.substr(0, end);
                read_.erase(0, end + 1);
                return true;
            }
            char block[65536];
            ssize_t count = ::recv(socket_.get(), block, sizeof block, 0);
            if (count <= 0) return false;
            read_.append(block, static_cast<size_t>(count));
        }
    }

private:
    base::Fd socket_;
    std::mutex mutex_;
    std::string read_;
};
using ClientPtr = std::shared_ptr<Client>;

std::mutex clients_mutex;
std::set<ClientPtr> clients;
// What happened before the first client came: work of yesterday may go on before it.
std::optional<std::vector<std::string>> missed{std::in_place};

void send_event(const std::string& event, const Json& payload, const std::optional<std::string>& label) {
    std::string line = base::json_text(
        Json{{"event", event}, {"window", label ? Json(*label) : Json()}, {"payload", payload}});
    std::lock_guard lock(clients_mutex);
    if (missed) missed->push_back(line);
    for (const ClientPtr& client : clients) client->send(line);
}

// Main thread.
void carry_out(commands::Dispatcher& dispatcher, const ClientPtr& client, const Json& request) {
    Json id = request.value("id", Json());
    std::string window = base::json_string(request, "window", "main");
    auto value = [client, id](const std::string& json) { client->value(id, json); };
    auto error = [client, id](const std::string& text) { client->error(id, text); };
    if (request.contains("script")) {
        platform::evaluate(window, base::json_string(request, "script"),
                           [=](const base::Result<std::string>& result) {
                               result ? value(*result) : error(result.error().text);
                           });
    } else if (request.contains("snapshot")) {
        platform::snapshot(window, base::json_string(request, "snapshot"), [=](const base::Result<>& result) {
            result ? value("null") : error(result.error().text);
        });
    } else if (request.contains("windows")) {
        value(base::json_text(Json(platform::window_labels())));
    } else if (request.contains("close")) {
        platform::request_close(base::json_string(request, "close"));
        value("null");
    } else {
        dispatcher.dispatch({window, base::json_string(request, "name"),
                             request.value("args", Json::object()), platform::make_reply(value, error)});
    }
}

void serve(commands::Dispatcher& dispatcher, const ClientPtr& client) {
    for (std::string line; client->read_line(line);) {
        auto request = base::parse_json(line);
        if (!request || !request->is_object())
            client->error({}, "not a JSON object");
        else
            platform::post([&dispatcher, client, request = std::move(*request)] {
                carry_out(dispatcher, client, request);
            });
    }
    std::lock_guard lock(clients_mutex);
    clients.erase(client);
}

void accept_clients(commands::Dispatcher& dispatcher, const base::Fd& listener) {
    for (;;) {
        base::Fd socket(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket) return;
        auto client = std::make_shared<Client>(std::move(socket));
        {
            std::lock_guard lock(clients_mutex);
            clients.insert(client);
            for (const std::string& line : std::exchange(missed, {}).value_or(std::vector<std::string>{}))
                client->send(line);
        }
        (void)base::spawn_detached("kv-test-client", [&dispatcher, client] { serve(dispatcher, client); });
    }
}

}  // namespace

void serve_test_socket(commands::Dispatcher& dispatcher) {
    const char* path = std::getenv("KORVEL_TEST_SOCKET");
    if (!path) return;
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::string(path).copy(address.sun_path, sizeof address.sun_path - 1);
    ::unlink(path);
    auto listener = std::make_shared<base::Fd>(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::bind(listener->get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener->get(), 8) != 0)
        return base::log_error("тестовый сокет: {}", base::system_error_text(errno));
    platform::set_event_tap(send_event);
    (void)base::spawn_detached("kv-test-socket",
                               [&dispatcher, listener] { accept_clients(dispatcher, *listener); });
}

}  // namespace lib

#endif
