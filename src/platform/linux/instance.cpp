#include "platform/instance.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <map>
#include <mutex>

#include "base/files.h"
#include "base/hash.h"
#include "base/json.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "platform/identity.h"

namespace platform {

namespace {

constexpr size_t kMessageLimit = 1 << 20;
constexpr const char *kStays = "ok", *kBeginsAnew = "go";
constexpr int64_t kPatienceMs = 200'000;  // longer than the end of a program with running work takes

struct Claim {
    std::mutex mutex;
    base::Fd lock;
    std::map<std::filesystem::path, base::Fd> sockets;
};

Claim& claim() {
    static auto* instance = new Claim;
    return *instance;
}

// We listen at both. A backup may be put in the data folder's place while we run, and some disks and network
// drives hold no sockets; the system clears old temporary files.
std::vector<std::filesystem::path> socket_files(const std::filesystem::path& data_folder) {
    std::vector<std::filesystem::path> files{data_folder / "instance.sock"};
    if (auto folder = base::user_temp_dir())
        files.push_back(*folder / fmt::format("{:016x}.sock", base::siphash13(data_folder.native())));
    return files;
}

// With ::connect or ::bind. Long home folders don't fit into a socket's address, the path of an open folder
// always does.
base::Fd socket_at(const std::filesystem::path& file, int (*join)(int, const sockaddr*, socklen_t)) {
    base::Fd folder(::open(file.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    base::Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::string path = fmt::format("/proc/self/fd/{}/{}", folder.get(), file.filename().native());
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    if (join(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) socket.reset();
    return socket;
}

// Nothing: another account's.
std::optional<pid_t> own_peer(int client) {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (::getsockopt(client, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != ::getuid())
        return std::nullopt;
    return peer.pid;
}

std::string program_of(const std::string& process) {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/" + process + "/exe", error);
}

std::string read_all(int client) {
    std::string bytes;
    char block[4096];
    for (ssize_t count; (count = ::read(client, block, sizeof block)) > 0 && bytes.size() < kMessageLimit;)
        bytes.append(block, static_cast<size_t>(count));
    return bytes;
}

void serve(int socket, const std::function<bool(Launch)>& handler) {
    for (;;) {
        base::Fd client(::accept4(socket, nullptr, nullptr, SOCK_CLOEXEC));
        if (!client && (errno == EINTR || errno == ECONNABORTED)) continue;
        if (!client) return;  // the claim was released
        if (!own_peer(client.get())) continue;
        timeval limit{.tv_sec = 2, .tv_usec = 0};
        ::setsockopt(client.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        auto message = base::parse_json(read_all(client.get()));
        if (!message || !message->is_object()) continue;
        Launch launch;
        launch.folder = base::json_string(*message, "folder");
        launch.program = base::json_string(*message, "program");
        launch.version = base::json_string(*message, "version");
        for (const auto& argument : base::json_member(*message, "arguments"))
            if (argument.is_string()) launch.arguments.push_back(argument.get<std::string>());
        bool stays = true;
        base::run_guarded("kv-instance", [&] { stays = handler(std::move(launch)); });
        ::send(client.get(), stays ? kStays : kBeginsAnew, 2, MSG_NOSIGNAL);
    }
}

bool hand_over(const std::filesystem::path& data_folder, const Launch& launch) {
    base::Fd socket;
    for (const auto& file : socket_files(data_folder))
        if (!socket) socket = socket_at(file, ::connect);
    const auto running = own_peer(socket.get());
    if (!running) return false;
    timeval limit{.tv_sec = 10, .tv_usec = 0};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    std::string message = base::json_text(base::Json{{"arguments", launch.arguments},
                                                     {"folder", launch.folder.native()},
                                                     {"program", base::own_program().native()},
                                                     {"version", kVersion}});
    ::send(socket.get(), message.data(), message.size(), MSG_NOSIGNAL);  // the instance may be ending
    ::shutdown(socket.get(), SHUT_WR);
    char answer[2];
    ssize_t count = ::read(socket.get(), answer, sizeof answer);
    const std::string opened = program_of(std::to_string(*running));
    if (count == 2 && std::string_view(answer, 2) == kStays && !opened.empty() &&
        opened != program_of("self"))
        fmt::print(stderr,
                   "Открылся прежний Korvel: он ещё работал. Чтобы перейти на запущенный сейчас, выйдите из "
                   "прежнего и запустите этот снова.\n");
    return count == 2 || (count < 0 && errno == EAGAIN);  // busy, but it has got the launch
}

void listen_for_launches(Claim& ours, const std::filesystem::path& data_folder,
                         const std::function<bool(Launch)>& handler) {
    for (const auto& file : socket_files(data_folder)) {
        ::unlink(file.c_str());
        base::Fd socket = socket_at(file, ::bind);
        if (!socket || ::listen(socket.get(), 8) != 0) continue;
        ::chmod(file.c_str(), 0600);
        (void)base::spawn_detached("kv-instance",
                                   [socket = socket.get(), handler] { serve(socket, handler); });
        ours.sockets[file] = std::move(socket);
    }
}

}  // namespace

bool claim_instance(const std::filesystem::path& data_folder, const Launch& launch,
                    const std::function<bool(Launch)>& handler) {
    (void)base::make_private_folder(data_folder);
    base::Fd lock(::open((data_folder / "instance.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!lock) return true;  // no data folder: start-up tells the user about that itself
    // An instance that is starting doesn't listen yet, one that is ending no longer: its place is free soon.
    // Some network drives can't lock at all: there only an answer tells of another one.
    for (int64_t end = base::steady_millis() + kPatienceMs;;) {
        if (hand_over(data_folder, launch)) return false;
        if (::flock(lock.get(), LOCK_EX | LOCK_NB) == 0) break;
        if (errno != EWOULDBLOCK && errno != EACCES) break;  // the latter on Windows shares
        if (base::steady_millis() > end) return false;
        base::sleep_ms(50);
    }

    Claim& ours = claim();
    std::lock_guard guard(ours.mutex);
    ours.lock = std::move(lock);
    listen_for_launches(ours, data_folder, handler);
    return true;
}

bool is_replaced() {
    // The link no longer tells the place: linkers rename the old file, then delete it.
    return program_of("self").ends_with(" (deleted)");
}

void refuse_launches() {
    Claim& ours = claim();
    std::lock_guard guard(ours.mutex);
    if (!ours.lock) return;
    for (const auto& [file, socket] : ours.sockets) {
        ::unlink(file.c_str());
        ::shutdown(socket.get(), SHUT_RDWR);  // ends its thread; the number stays taken meanwhile
    }
}

void release_instance() {
    refuse_launches();
    std::lock_guard guard(claim().mutex);
    claim().lock.reset();
}

}  // namespace platform
