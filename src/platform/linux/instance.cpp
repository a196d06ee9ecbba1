#include "platform/instance.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/threads.h"

namespace platform {

namespace {

constexpr size_t kMessageLimit = 1 << 20;

struct Claim {
    std::mutex mutex;
    base::Fd lock, socket;
    std::filesystem::path socket_file;
};

Claim& claim() {
    static auto* instance = new Claim;
    return *instance;
}

// Long home folders don't fit into a socket's address, the path of an open folder always does.
sockaddr_un address_of(const base::Fd& folder) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::string path = fmt::format("/proc/self/fd/{}/instance.sock", folder.get());
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

bool peer_is_us(int client) {
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(client, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::getuid();
}

std::string read_all(int client) {
    std::string bytes;
    char block[4096];
    for (ssize_t count; (count = ::read(client, block, sizeof block)) > 0 && bytes.size() < kMessageLimit;)
        bytes.append(block, static_cast<size_t>(count));
    return bytes;
}

void serve(int socket, const std::function<void(Launch)>& handler) {
    for (;;) {
        base::Fd client(::accept4(socket, nullptr, nullptr, SOCK_CLOEXEC));
        if (!client && (errno == EINTR || errno == ECONNABORTED)) continue;
        if (!client) return;  // the claim was released
        if (!peer_is_us(client.get())) continue;
        timeval limit{.tv_sec = 2, .tv_usec = 0};
        ::setsockopt(client.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        auto message = base::parse_json(read_all(client.get()));
        if (!message || !message->is_object()) continue;
        Launch launch;
        launch.folder = base::json_string(*message, "folder");
        for (const auto& argument : base::json_member(*message, "arguments"))
            if (argument.is_string()) launch.arguments.push_back(argument.get<std::string>());
        base::run_guarded("kv-instance", [&] { handler(std::move(launch)); });
        (void)!::write(client.get(), "ok", 2);
    }
}

// The running instance may still be starting: it gets a moment to listen.
bool hand_over(const base::Fd& folder, const Launch& launch) {
    std::string message = base::json_text(
        base::Json{{"arguments", launch.arguments}, {"folder", launch.folder.native()}});
    for (int attempt = 0; attempt < 50; ++attempt) {
        base::Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_un address = address_of(folder);
        if (::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
            if (!peer_is_us(socket.get())) return false;
            (void)!::write(socket.get(), message.data(), message.size());
            ::shutdown(socket.get(), SHUT_WR);
            char answer[2];
            return ::read(socket.get(), answer, sizeof answer) == 2;
        }
        base::sleep_ms(100);
    }
    return false;
}

}  // namespace

bool claim_instance(const std::filesystem::path& data_folder, const Launch& launch,
                    std::function<void(Launch)> handler) {
    (void)base::make_private_folder(data_folder);
    base::Fd folder(::open(data_folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    base::Fd lock(::open((data_folder / "instance.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!folder || !lock) return true;  // no data folder: start-up tells the user about that itself
    if (::flock(lock.get(), LOCK_EX | LOCK_NB) != 0) {
        hand_over(folder, launch);
        return false;
    }

    Claim& ours = claim();
    std::lock_guard guard(ours.mutex);
    ours.lock = std::move(lock);
    ours.socket_file = data_folder / "instance.sock";
    ::unlink(ours.socket_file.c_str());
    ours.socket = base::Fd(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address = address_of(folder);
    if (::bind(ours.socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        ::listen(ours.socket.get(), 8) == 0) {
        ::chmod(ours.socket_file.c_str(), 0600);
        (void)base::spawn("kv-instance", [socket = ours.socket.get(), handler = std::move(handler)] {
            serve(socket, handler);
        });
    }
    return true;
}

void release_instance() {
    Claim& ours = claim();
    std::lock_guard guard(ours.mutex);
    if (!ours.lock) return;
    ::unlink(ours.socket_file.c_str());
    ::shutdown(ours.socket.get(), SHUT_RDWR);  // ends the listening thread; the number stays taken meanwhile
    ours.lock.reset();
}

}  // namespace platform
