#include "feedback/backend.h"

#include <unistd.h>

#include <map>

#include "base/http.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "config/endpoints.h"
#include "feedback/feedback.h"
#include "platform/identity.h"
#include "platform/machine.h"

namespace feedback {

namespace {

using namespace std::chrono_literals;

constexpr auto USAGE_PING_INTERVAL = 12h;

std::string anonymous_key() {
    return config::service_address("backend_key", KORVEL_BACKEND_ANON_KEY);
}

std::string_view reason_phrase(int status) {
    static const std::map<int, std::string_view> phrases{
        {301, "Moved Permanently"},
        {302, "Found"},
        {307, "Temporary Redirect"},
        {308, "Permanent Redirect"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {402, "Payment Required"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {406, "Not Acceptable"},
        {408, "Request Timeout"},
        {409, "Conflict"},
        {410, "Gone"},
        {413, "Payload Too Large"},
        {415, "Unsupported Media Type"},
        {422, "Unprocessable Entity"},
        {429, "Too Many Requests"},
        {500, "Internal Server Error"},
        {501, "Not Implemented"},
        {502, "Bad Gateway"},
        {503, "Service Unavailable"},
        {504, "Gateway Timeout"},
        {507, "Insufficient Storage"},
    };
    auto phrase = phrases.find(status);
    return phrase == phrases.end() ? "<unknown status code>" : phrase->second;
}

// Made on first need. The makers can't tell whose two of these are.
base::Result<std::string> anonymous_id(const char* key) {
    std::string id = config::get_str(config::load(), key);
    if (!id.empty()) return id;
    // An id alone must not take the place of settings that the user may still mend.
    if (config::is_damaged()) return base::fail("не удалось создать идентификатор установки");
    auto saved = config::change([&](base::Json& settings) {
        id = config::get_str(settings, key);  // another thread may have been quicker
        if (!id.empty()) return;
        const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
        id = fmt::format("{:x}-{:x}", std::max<int64_t>(now.count(), 0), ::getpid());
        config::set(settings, key, id);
    });
    if (!saved) return base::pass(saved);
    return id;
}

base::Result<> ping() {
    auto id = anonymous_id("telemetry.id");
    if (!id) return base::pass(id);
    return insert_row(
        "kv_app_pings",
        {{"device_id", *id}, {"os", "linux " + platform::architecture()}, {"version", platform::kVersion}});
}

}  // namespace

std::string backend_base_url() {
    return config::service_address("backend", KORVEL_BACKEND_BASE_URL);
}

base::Result<> need_backend() {
    if (backend_base_url().empty() || anonymous_key().empty())
        return base::fail("в этой сборке не указан сервер разработчиков");
    return {};
}

bool has_backend() {
    return need_backend().has_value();
}

base::Result<std::string> ask_backend(BackendRequest request) {
    if (auto named = need_backend(); !named) return base::pass(named);
    const std::string key = anonymous_key();
    base::HttpRequest http{
        .method = request.method,
        .url = backend_base_url() + request.path,
        .headers = {{"apikey", key}, {"Authorization", "Bearer " + key}, {"User-Agent", ""}},
        // A screenshot takes minutes on a slow line: only silence ends it.
        .body = {{std::move(request.body), base::Leave::given()}}};
    if (!request.type.empty()) http.headers.emplace_back("Content-Type", request.type);
    if (request.type == "application/json" && !request.wants_answer)
        http.headers.emplace_back("Prefer", "return=minimal");
    auto response = base::http_send(http);
    if (!response) return base::fail_text(response.error().text);
    if (response->status / 100 != 2 && response->status != request.also_success)
        return base::fail("HTTP {} {}", response->status, reason_phrase(response->status));
    return std::move(response->body);
}

base::Result<> insert_row(std::string_view table, const base::OrderedJson& row, int also_success) {
    auto answer = ask_backend({.path = fmt::format("/rest/v1/{}", table),
                               .type = "application/json",
                               .body = base::json_text(row),
                               .also_success = also_success});
    if (!answer) return base::pass(answer);
    return {};
}

base::Result<std::string> device_id() {
    return anonymous_id("device_id");
}

void send_usage_ping() {
    const base::Json settings = config::load();
    // Nobody can have said no before the wizard has let him in.
    const bool allowed =
        config::is_on(settings, "onboarding.completed") && config::is_on(settings, "telemetry.enabled", true);
    if (!need_backend() || !allowed) return;
    if (auto sent = ping())
        base::log_info("статистика: отметка отправлена");
    else
        base::log_warn("статистика не отправлена: {}", sent.error().text);
}

void report_usage() {
    if (!need_backend()) return;
    for (;; std::this_thread::sleep_for(USAGE_PING_INTERVAL)) send_usage_ping();
}

}  // namespace feedback
