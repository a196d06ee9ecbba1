#include "base/http.h"

#include <arpa/inet.h>
#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>

#include "base/files.h"
#include "base/log.h"
#include "base/strangers.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"

namespace base {

namespace {

std::mutex agent_mutex;
std::string user_agent;
ProxyFinder find_proxy;  // guarded by it, too
constexpr int64_t kProxyPauseMs = 300'000;
std::atomic<int64_t> proxy_pause_ends = 0;

struct Transfer {
    const HttpRequest& request;
    CURL* handle;
    HttpResponse response{};
    int64_t last_activity = steady_millis();
    curl_off_t moved = 0;  // bytes in both directions
    bool headers_told = false;
    bool ended_by_caller = false;
    bool too_large = false;

    int status() const {
        long code = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &code);
        return static_cast<int>(code);
    }
    bool connected() const {
        curl_off_t ready = 0;
        curl_easy_getinfo(handle, CURLINFO_PRETRANSFER_TIME_T, &ready);
        return ready > 0;
    }
    // Headers of an answer that curl follows or that only precedes the real one aren't told.
    bool final_headers() const {
        int code = status();
        bool followed =
            request.redirects > 0 && code >= 300 && code < 400 && !response.header("location").empty();
        return code >= 200 && !followed;
    }
    bool tell_headers() {
        if (headers_told || !final_headers()) return true;
        headers_told = true;
        response.status = status();
        if (request.on_headers && !request.on_headers(response)) ended_by_caller = true;
        return !ended_by_caller;
    }
};

size_t take_header(char* data, size_t, size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    transfer.last_activity = steady_millis();
    std::string_view line(data, size);
    if (line.starts_with("HTTP/")) {
        std::ranges::move(std::exchange(transfer.response.headers, {}),
                          std::back_inserter(transfer.response.earlier));
    } else if (size_t colon = line.find(':'); colon != std::string_view::npos) {
        transfer.response.headers.emplace_back(lower_ascii(line.substr(0, colon)),
                                               trim(line.substr(colon + 1)));
    } else if (trim(line).empty() && !transfer.tell_headers()) {
        return 0;
    }
    return size;
}

size_t take_body(char* data, size_t, size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    transfer.last_activity = steady_millis();
    if (transfer.request.on_body && transfer.final_headers()) {
        transfer.ended_by_caller = !transfer.request.on_body({data, size});
        return transfer.ended_by_caller ? 0 : size;
    }
    if (transfer.response.body.size() + size > transfer.request.body_limit) {
        transfer.too_large = true;
        return 0;
    }
    transfer.response.body.append(data, size);
    return size;
}

int note_progress(void* user, curl_off_t, curl_off_t down, curl_off_t, curl_off_t up) {
    auto& transfer = *static_cast<Transfer*>(user);
    if (down + up != transfer.moved) {
        transfer.moved = down + up;
        transfer.last_activity = steady_millis();
    }
    return 0;
}

HttpError error_of(CURLcode code) {
    switch (code) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return {HttpProblem::connect, "адрес сервера не найден"};
        case CURLE_COULDNT_CONNECT:
            return {HttpProblem::connect, "сервер не отвечает"};
        case CURLE_OPERATION_TIMEDOUT:
            return {HttpProblem::timeout, "сервер не ответил вовремя"};
        case CURLE_PARTIAL_FILE:
            return {HttpProblem::partial, "соединение оборвалось"};
        case CURLE_GOT_NOTHING:
        case CURLE_RECV_ERROR:
        case CURLE_SEND_ERROR:
        case CURLE_HTTP2:
        case CURLE_HTTP2_STREAM:
            return {HttpProblem::partial, "соединение оборвалось", true};
        case CURLE_PEER_FAILED_VERIFICATION:
            return {HttpProblem::security,
                    "сертификат сервера не прошёл проверку — возможно, на компьютере неверная дата или сеть "
                    "просит войти"};
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CIPHER:
        case CURLE_SSL_CACERT_BADFILE:
            return {HttpProblem::security, "защищённое соединение не установлено"};
        case CURLE_TOO_MANY_REDIRECTS:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return {HttpProblem::refused, "сервер переадресовал запрос туда, куда нельзя"};
        case CURLE_ABORTED_BY_CALLBACK:
            return {HttpProblem::refused,
                    "по этому адресу отвечает программа другого пользователя этого компьютера. Если это ваш "
                    "контейнер, запустите сервер в нём от имени root"};
        case CURLE_WEIRD_SERVER_REPLY:
            return {HttpProblem::other, "сервер ответил непонятно"};
        default:
            log_warn("сеть: {}", curl_easy_strerror(code));
            return {HttpProblem::other, fmt::format("связь не удалась (код {})", static_cast<int>(code))};
    }
}

// Of a proxy that didn't lead on: nothing has left. A 5xx means that the server behind it is down.
std::optional<HttpError> proxy_error(CURL* handle) {
    long answer = 0, socks = 0;
    curl_easy_getinfo(handle, CURLINFO_HTTP_CONNECTCODE, &answer);
    curl_easy_getinfo(handle, CURLINFO_PROXY_ERROR, &socks);
    if (answer == 407 || socks == CURLPX_NO_AUTH || socks == CURLPX_USER_REJECTED)
        return HttpError{HttpProblem::refused, "прокси-сервер требует пароль"};
    if (answer / 100 == 4) return HttpError{HttpProblem::refused, "прокси-сервер не пускает к этому адресу"};
    if (answer / 100 == 5) return error_of(CURLE_COULDNT_CONNECT);
    return std::nullopt;
}

void set_method(CURL* handle, const HttpRequest& request) {
    if (request.method == "HEAD") {
        curl_easy_setopt(handle, CURLOPT_NOBODY, 1L);
        return;
    }
    const std::string_view body = request.body ? std::string_view(request.body->text) : "";
    if (request.method != "GET" || !body.empty()) {
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, body.data());
        curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    }
}

bool has_control_characters(std::string_view text) {
    return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c < 0x20 && c != '\t'; });
}

using HeaderList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

HeaderList header_list(const HttpRequest& request) {
    curl_slist* list = curl_slist_append(nullptr, "Expect:");
    bool has_agent = false;
    for (const auto& [name, value] : request.headers) {
        const bool is_agent = lower_ascii(name) == "user-agent";
        has_agent |= is_agent;
        if (is_agent && value.empty()) continue;  // wants to stay unnamed
        list = curl_slist_append(list, (name + (value.empty() ? ";" : ": " + value)).c_str());
    }
    std::lock_guard lock(agent_mutex);
    if (!has_agent && !user_agent.empty())
        list = curl_slist_append(list, ("User-Agent: " + user_agent).c_str());
    return {list, curl_slist_free_all};
}

// While the user's own server isn't running, another account may listen in its place. Asked once the
// connection stands: nothing has been sent, and nobody can take that place any more.
int look_who_answers(void*, char* address, char* own_address, int port, int own_port) {
    const std::string far = connection_end(address, port), near = connection_end(own_address, own_port);
    for (const char* table : {"/proc/self/net/tcp", "/proc/self/net/tcp6"})
        if (is_strangers(far, near, read_file(table).value_or(""))) return CURL_PREREQFUNC_ABORT;
    return CURL_PREREQFUNC_OK;
}

void set_options(Transfer& transfer, const Url& url, curl_slist* headers) {
    const HttpRequest& request = transfer.request;
    CURL* handle = transfer.handle;
    curl_easy_setopt(handle, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);  // a name look-up that hangs doesn't hold a cancel
    curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.connect_limit.count()));
    curl_easy_setopt(handle, CURLOPT_TIMEOUT_MS, static_cast<long>(request.total_limit.count()));
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, request.redirects > 0 ? 1L : 0L);
    curl_easy_setopt(handle, CURLOPT_MAXREDIRS, static_cast<long>(request.redirects));
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, url.scheme == "https" ? "https" : "http,https");
    curl_easy_setopt(handle, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    if (is_loopback(url)) curl_easy_setopt(handle, CURLOPT_NOPROXY, "*");
    // Of an encrypted connection the certificate tells who answers, whoever leads there.
    if (url.scheme == "http") curl_easy_setopt(handle, CURLOPT_PREREQFUNCTION, look_who_answers);
    // It only gets what it can't read: a plain address is a server that the user named himself.
    std::string proxy = url.scheme == "https" ? proxy_for(request.url) : "";
    if (proxy.starts_with("socks5:")) proxy.insert(6, "h");  // names are looked up behind it, too
    if (!proxy.empty()) curl_easy_setopt(handle, CURLOPT_PROXY, proxy.c_str());
    curl_easy_setopt(handle, CURLOPT_HEADERFUNCTION, take_header);
    curl_easy_setopt(handle, CURLOPT_HEADERDATA, &transfer);
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, take_body);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &transfer);
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, note_progress);
    curl_easy_setopt(handle, CURLOPT_XFERINFODATA, &transfer);
    set_method(handle, request);
}

std::unexpected<HttpError> failure(HttpProblem problem, const char* text) {
    return std::unexpected(HttpError{problem, text});
}

// Where the request goes, when it may.
std::expected<Url, HttpError> address_of(const HttpRequest& request) {
    const auto url = parse_url(request.url);
    if (!url) return failure(HttpProblem::address, "адрес не разобран");
    const bool plain = url->scheme == "http" && (request.allow_plain || is_loopback(*url));
    if (url->scheme != "https" && !plain) return failure(HttpProblem::refused, "нужен адрес https://");
    for (const auto& [name, value] : request.headers)
        if (has_control_characters(name + value))
            return failure(HttpProblem::refused, "в заголовке запроса недопустимый символ");
    return *url;
}

bool is_cancelled(const HttpRequest& request) {
    return (request.cancel && request.cancel->is_set()) ||
           (request.body && request.body->leave.withdrawn().is_set());
}

// How the transfer ended by itself, unless we give it up.
std::expected<CURLcode, HttpError> run_to_end(CURLM* multi, const Transfer& transfer) {
    const HttpRequest& request = transfer.request;
    for (int running = 1;;) {
        curl_multi_perform(multi, &running);
        if (running == 0) break;
        curl_multi_poll(multi, nullptr, 0, 100, nullptr);
        if (is_cancelled(request)) return failure(HttpProblem::cancelled, "запрос отменён");
        const milliseconds silent(steady_millis() - transfer.last_activity);
        if (request.on_silence) request.on_silence(silent);
        if (silent > std::max(request.stall_limit, request.connect_limit))
            return failure(HttpProblem::stalled, "сервер замолчал");
    }
    int left = 0;
    CURLMsg* message = curl_multi_info_read(multi, &left);
    return message ? message->data.result : CURLE_FAILED_INIT;
}

}  // namespace

std::string HttpResponse::header(std::string_view name) const {
    for (const auto& [known, value] : headers)
        if (known == name) return value;
    return {};
}

void set_user_agent(std::string agent) {
    std::lock_guard lock(agent_mutex);
    user_agent = std::move(agent);
}

void set_proxy_finder(ProxyFinder find) {
    std::lock_guard lock(agent_mutex);
    find_proxy = std::move(find);
    proxy_pause_ends = 0;
}

std::string proxy_for(const std::string& address) {
    const auto url = parse_url(address);
    std::unique_lock lock(agent_mutex);
    const auto find = find_proxy;
    lock.unlock();
    if (!find || !url || is_loopback(*url) || is_private(*url) || steady_millis() < proxy_pause_ends)
        return {};
    auto found = find(Url{.scheme = url->scheme, .host = url->host, .path = "/", .port = url->port}.text());
    if (!found) proxy_pause_ends = steady_millis() + kProxyPauseMs;
    return found.value_or("");
}

std::expected<HttpResponse, HttpError> http_send(const HttpRequest& request) {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)started;

    const auto url = address_of(request);
    if (!url) return std::unexpected(url.error());

    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi(curl_multi_init(), curl_multi_cleanup);
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy(curl_easy_init(), curl_easy_cleanup);
    HeaderList headers = header_list(request);
    Transfer transfer{.request = request, .handle = easy.get()};
    set_options(transfer, *url, headers.get());
    transfer.last_activity = steady_millis();  // the desktop may have taken its time to name the proxy
    curl_multi_add_handle(multi.get(), easy.get());
    ScopeGuard detach([&] { curl_multi_remove_handle(multi.get(), easy.get()); });
    if (request.body && !request.body->leave.holds())
        return failure(HttpProblem::cancelled, "отправка больше не разрешена");
    auto ended = run_to_end(multi.get(), transfer);
    if (!ended) return std::unexpected(std::move(ended.error()));

    CURLcode code = *ended;
    transfer.response.status = transfer.status();
    if (transfer.too_large) return failure(HttpProblem::too_large, "ответ сервера слишком велик");
    if (code == CURLE_OPERATION_TIMEDOUT && !transfer.connected()) code = CURLE_COULDNT_CONNECT;
    if (code == CURLE_OK && !transfer.headers_told) code = CURLE_RECV_ERROR;  // cut among its headers
    if (code != CURLE_OK && !transfer.ended_by_caller)
        return std::unexpected(proxy_error(easy.get()).value_or(error_of(code)));
    return std::move(transfer.response);
}

std::string Url::text() const {
    std::string out = scheme + "://" + host;
    if (port != 0) out += ":" + std::to_string(port);
    out += path;
    if (!query.empty()) out += "?" + query;
    if (!fragment.empty()) out += "#" + fragment;
    return out;
}

std::expected<Url, std::string> parse_url(std::string_view text) {
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parsed(curl_url(), curl_url_cleanup);
    std::string address(trim(text));
    CURLUcode problem = curl_url_set(parsed.get(), CURLUPART_URL, address.c_str(), CURLU_NON_SUPPORT_SCHEME);
    if (problem != CURLUE_OK) return std::unexpected(curl_url_strerror(problem));
    auto part = [&](CURLUPart which) {
        char* value = nullptr;
        std::string out;
        if (curl_url_get(parsed.get(), which, &value, 0) == CURLUE_OK && value) out = value;
        curl_free(value);
        return out;
    };
    Url url;
    url.scheme = lower_ascii(part(CURLUPART_SCHEME));
    url.user = part(CURLUPART_USER);
    url.host = lower(part(CURLUPART_HOST));
    url.path = part(CURLUPART_PATH);
    url.query = part(CURLUPART_QUERY);
    url.fragment = part(CURLUPART_FRAGMENT);
    std::string port = part(CURLUPART_PORT);
    bool usual = (url.scheme == "https" && port == "443") || (url.scheme == "http" && port == "80");
    if (!port.empty() && !usual) url.port = std::stoi(port);
    return url;
}

bool is_loopback(const Url& url) {
    bool digits = std::all_of(url.host.begin(), url.host.end(),
                              [](char c) { return c == '.' || (c >= '0' && c <= '9'); });
    return url.host == "localhost" || url.host == "[::1]" || (digits && url.host.starts_with("127."));
}

bool is_private(const Url& url) {
    const std::string& host = url.host;
    auto begins = [&](auto... starts) { return (host.starts_with(starts) || ...); };
    auto ends = [&](auto... names) { return (host.ends_with(names) || ...); };
    if (in_addr binary; ::inet_pton(AF_INET, host.c_str(), &binary) == 1) {
        const uint32_t address = ntohl(binary.s_addr);
        return begins("10.", "192.168.", "169.254.") || address >> 20 == 0xAC1  // 172.16 to 172.31
               || address >> 22 == 0x191;                                       // 100.64 to 100.127: tunnels
    }
    if (host.starts_with('[')) return begins("[fc", "[fd", "[fe8", "[fe9", "[fea", "[feb");
    return !host.contains('.') || ends(".local", ".lan", ".home", ".home.arpa", ".internal");
}

}  // namespace base
