#include "platform/media.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <deque>
#include <map>
#include <mutex>
#include <semaphore>
#include <set>
#include <unordered_map>

#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/linux/media_links.h"

namespace platform {

namespace {

constexpr std::string_view kPageOrigin = "korvel://localhost";
constexpr std::string_view kFilePrefix = "file";
constexpr size_t kHeadLimit = 32 << 10;  // the path alone may take 12 KB when it is encoded
constexpr size_t kBlock = 1 << 20;
constexpr int kIdleSeconds = 30;
// Every user of the machine can connect, and each connection takes a thread and a descriptor.
constexpr int kMostClients = 96;
constexpr size_t kMostStrangers = 32;

struct Server {
    std::mutex mutex;
    std::string address;  // "127.0.0.1:<port>"
    std::string token;
    std::set<std::string> allowed;
    std::map<std::string, std::function<MediaAnswer(const MediaRequest&)>, std::less<>> prefixes;
    std::counting_semaphore<kMostClients> room{kMostClients};
    std::deque<int> strangers;  // connections that haven't shown the token yet, the oldest first
};

Server& server() {
    static auto* server = new Server;
    return *server;
}

const char* type_of(const std::filesystem::path& file) {
    static const std::unordered_map<std::string, const char*> types{
        {"mp4", "video/mp4"},
        {"m4v", "video/mp4"},
        {"mov", "video/quicktime"},
        {"webm", "video/webm"},
        {"mkv", "video/x-matroska"},
        {"avi", "video/x-msvideo"},
        {"ogv", "video/ogg"},
        {"mpg", "video/mpeg"},
        {"mpeg", "video/mpeg"},
        {"ts", "video/mp2t"},
        {"3gp", "video/3gpp"},
        {"wmv", "video/x-ms-wmv"},
        {"flv", "video/x-flv"},
        {"wav", "audio/wav"},
        {"mp3", "audio/mpeg"},
        {"m4a", "audio/mp4"},
        {"aac", "audio/aac"},
        {"flac", "audio/flac"},
        {"ogg", "audio/ogg"},
        {"opus", "audio/ogg"},
        {"aiff", "audio/aiff"},
        {"wma", "audio/x-ms-wma"},
        {"png", "image/png"},
        {"jpg", "image/jpeg"},
        {"jpeg", "image/jpeg"},
        {"gif", "image/gif"},
        {"webp", "image/webp"},
        {"bmp", "image/bmp"},
        {"svg", "image/svg+xml"},
        {"avif", "image/avif"},
        {"m3u8", "application/vnd.apple.mpegurl"}};
    auto found = types.find(base::extension(file));
    return found == types.end() ? "application/octet-stream" : found->second;
}

struct Request {
    std::string method, path;
    std::map<std::string, std::string> headers;  // names in lower case
    std::string header(const char* name) const {
        auto found = headers.find(name);
        return found == headers.end() ? "" : found->second;
    }
};

// Reads one request's head; what follows it stays in rest for the next one.
std::optional<Request> read_request(int client, std::string& rest) {
    size_t end;
    while ((end = rest.find("\r\n\r\n")) == std::string::npos) {
        char block[4096];
        ssize_t count = rest.size() < kHeadLimit ? ::recv(client, block, sizeof block, 0) : 0;
        if (count <= 0) return std::nullopt;
        rest.append(block, static_cast<size_t>(count));
    }
    std::string head = rest.substr(0, end);
    rest.erase(0, end + 4);
    auto lines = base::split(head, "\r\n");
    auto words = base::split(lines[0], " ");
    if (words.size() != 3) return std::nullopt;
    Request request{std::string(words[0]), std::string(words[1]), {}};
    for (size_t i = 1; i < lines.size(); ++i) {
        size_t colon = lines[i].find(':');
        if (colon == std::string_view::npos) continue;
        request.headers[base::lower_ascii(lines[i].substr(0, colon))] =
            base::trim(lines[i].substr(colon + 1));
    }
    return request;
}

bool send_all(int client, std::string_view bytes) {
    while (!bytes.empty()) {
        ssize_t count = ::send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count <= 0) return false;
        bytes.remove_prefix(static_cast<size_t>(count));
    }
    return true;
}

std::string head_of(int status, std::string_view type, uint64_t length, std::string_view more = {}) {
    static const std::map<int, const char*> reasons{
        {200, "OK"},        {204, "No Content"},         {206, "Partial Content"},      {403, "Forbidden"},
        {404, "Not Found"}, {405, "Method Not Allowed"}, {416, "Range Not Satisfiable"}};
    auto reason = reasons.find(status);
    return fmt::format(
        "HTTP/1.1 {} {}\r\n"
        "Content-Type: {}\r\n"
        "Content-Length: {}\r\n"
        "Accept-Ranges: bytes\r\n"
        "Cache-Control: no-store\r\n"
        "X-Content-Type-Options: nosniff\r\n"
        "Access-Control-Allow-Origin: {}\r\n"
        "Access-Control-Allow-Headers: Range\r\n"
        "{}\r\n",
        status, reason == reasons.end() ? "Error" : reason->second, type, length, kPageOrigin, more);
}

bool send_status(int client, int status) {
    return send_all(client, head_of(status, "text/plain", 0));
}

struct Range {
    uint64_t start = 0, end = 0;  // end not included
};

// "bytes=a-b", "bytes=a-", "bytes=-n". Nothing: the whole file, also for lists, which no player needs.
std::optional<Range> parse_range(std::string_view text, uint64_t size) {
    if (!text.starts_with("bytes=") || text.find(',') != std::string_view::npos) return std::nullopt;
    text.remove_prefix(6);
    size_t dash = text.find('-');
    if (dash == std::string_view::npos) return std::nullopt;
    auto first = base::parse_int<uint64_t>(text.substr(0, dash));
    auto last = base::parse_int<uint64_t>(text.substr(dash + 1));
    if (!first && !last) return std::nullopt;
    if (!first) return Range{size - std::min(*last, size), *last ? size : 0};
    if (last && *last < *first) return std::nullopt;
    return Range{*first, last && *last < size ? *last + 1 : size};
}

std::string range_header(Range range, uint64_t size) {
    return fmt::format("Content-Range: bytes {}-{}/{}\r\n", range.start, range.end - 1, size);
}

bool send_range(int client, int file, Range range) {
    auto offset = static_cast<off_t>(range.start);
    while (static_cast<uint64_t>(offset) < range.end) {
        ssize_t count = ::sendfile(client, file, &offset, std::min<uint64_t>(kBlock, range.end - offset));
        if (count <= 0) return false;  // the player has gone, or the file became shorter
    }
    return true;
}

// The opened file itself is asked for its place, so that no link can lead out of the list.
base::Fd open_allowed(const std::string& path) {
    base::Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    struct stat stat;
    if (!file || ::fstat(file.get(), &stat) != 0 || !S_ISREG(stat.st_mode)) return {};
    std::error_code error;
    std::string place =
        std::filesystem::read_symlink(fmt::format("/proc/self/fd/{}", file.get()), error).native();
    std::lock_guard lock(server().mutex);
    return server().allowed.contains(place) ? std::move(file) : base::Fd();
}

bool send_file(int client, const Request& request, const std::string& path) {
    base::Fd file = open_allowed(path);
    if (!file) return send_status(client, 404);
    struct stat stat;
    ::fstat(file.get(), &stat);
    auto size = static_cast<uint64_t>(stat.st_size);
    auto range = parse_range(request.header("range"), size);
    if (range && range->start >= range->end)
        return send_all(client,
                        head_of(416, "text/plain", 0, fmt::format("Content-Range: bytes */{}\r\n", size)));
    Range part = range.value_or(Range{0, size});
    std::string more = range ? range_header(part, size) : "";
    if (!send_all(client, head_of(range ? 206 : 200, type_of(path), part.end - part.start, more)))
        return false;
    return request.method == "HEAD" || send_range(client, file.get(), part);
}

bool send_answer(int client, const Request& request, const MediaAnswer& answer) {
    std::string_view body = answer.body;
    auto range = answer.status == 200 ? parse_range(request.header("range"), body.size()) : std::nullopt;
    if (range && range->start >= range->end) range.reset();
    if (range) body = body.substr(range->start, range->end - range->start);
    if (!send_all(client,
                  head_of(range ? 206 : answer.status, answer.type.empty() ? "text/plain" : answer.type,
                          body.size(), range ? range_header(*range, answer.body.size()) : "")))
        return false;
    return request.method == "HEAD" || send_all(client, body);
}

// The oldest stranger makes way, so that idle connections can't keep the pages out.
void add_stranger(int client) {
    Server& ours = server();
    std::lock_guard lock(ours.mutex);
    ours.strangers.push_back(client);
    if (ours.strangers.size() <= kMostStrangers) return;
    ::shutdown(ours.strangers.front(), SHUT_RDWR);
    ours.strangers.pop_front();
}

void forget_stranger(int client) {
    std::lock_guard lock(server().mutex);
    std::erase(server().strangers, client);
}

// Holds one of the server's places.
struct Client {
    base::Fd socket;
    Client() { server().room.acquire(); }
    ~Client() {
        forget_stranger(socket.get());
        server().room.release();
    }
};

// False when the connection is of no more use.
bool respond(int client, const Request& request) {
    Server& ours = server();
    std::string_view path = request.path;
    path = path.substr(0, path.find_first_of("?#"));
    if (request.header("host") != ours.address || !path.starts_with("/" + ours.token + "/"))
        return send_status(client, 403) && false;
    forget_stranger(client);
    if (request.method == "OPTIONS") return send_status(client, 204);
    if (request.method != "GET" && request.method != "HEAD") return send_status(client, 405) && false;
    path.remove_prefix(ours.token.size() + 2);
    std::string_view prefix = path.substr(0, path.find('/'));
    std::string rest = base::percent_decode(path.substr(std::min(path.size(), prefix.size() + 1)));
    if (prefix == kFilePrefix) return send_file(client, request, rest);
    std::function<MediaAnswer(const MediaRequest&)> handler;
    {
        std::lock_guard lock(ours.mutex);
        if (auto found = ours.prefixes.find(prefix); found != ours.prefixes.end()) handler = found->second;
    }
    return handler ? send_answer(client, request, handler({rest})) : send_status(client, 404);
}

void serve_client(const base::Fd& client) {
    // Sending a file can't be told to spare us the signal of a player that has gone.
    sigset_t pipe;
    ::sigemptyset(&pipe);
    ::sigaddset(&pipe, SIGPIPE);
    ::pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    timeval idle{.tv_sec = kIdleSeconds, .tv_usec = 0};
    ::setsockopt(client.get(), SOL_SOCKET, SO_RCVTIMEO, &idle, sizeof idle);
    int on = 1;
    ::setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    std::string rest;
    while (auto request = read_request(client.get(), rest))
        if (!respond(client.get(), *request) || base::lower_ascii(request->header("connection")) == "close")
            return;
}

void accept_clients(const base::Fd& listener) {
    for (;;) {
        auto client = std::make_shared<Client>();
        client->socket.reset(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!client->socket) {
            if (errno == EMFILE || errno == ENFILE) base::sleep_ms(100);
            continue;
        }
        add_stranger(client->socket.get());
        (void)base::spawn_detached("kv-media", [client] { serve_client(client->socket); });
    }
}

// Under the lock.
void start(Server& ours) {
    if (!ours.address.empty()) return;
    base::Fd listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t length = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(listener.get(), generic, length) != 0 || ::listen(listener.get(), SOMAXCONN) != 0 ||
        ::getsockname(listener.get(), generic, &length) != 0) {
        base::log_error("проигрывание в окне недоступно: {}", base::system_error_text(errno));
        return;
    }
    auto shared = std::make_shared<base::Fd>(std::move(listener));
    if (!base::spawn_detached("kv-media", [shared] { accept_clients(*shared); })) return;
    ours.token = base::random_hex(16);
    ours.address = fmt::format("127.0.0.1:{}", ntohs(address.sin_port));
}

}  // namespace

void allow_file(const std::filesystem::path& file) {
    std::error_code error;
    std::string place = std::filesystem::weakly_canonical(file, error).native();
    if (place.empty()) return;
    native::link_media(file, place);
    if (file.native() != place) native::link_media(place, place);
    std::lock_guard lock(server().mutex);
    server().allowed.insert(std::move(place));
}

std::string media_root() {
    Server& ours = server();
    std::lock_guard lock(ours.mutex);
    start(ours);
    return ours.address.empty() ? "" : fmt::format("http://{}/{}/", ours.address, ours.token);
}

std::string stream_prefix(const std::string& window_label) {
    static const std::string secret = base::random_hex(16);
    return "stream-" + base::sha256_hex(secret + window_label).substr(0, 32);
}

void serve_prefix(std::string prefix, std::function<MediaAnswer(const MediaRequest&)> handler) {
    std::lock_guard lock(server().mutex);
    server().prefixes[std::move(prefix)] = std::move(handler);
}

}  // namespace platform
