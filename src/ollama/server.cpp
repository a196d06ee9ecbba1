#include <cstdlib>
#include <mutex>
#include <optional>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "ollama/ollama.h"
#include "ollama/requests.h"

namespace ollama {

namespace fs = std::filesystem;

namespace {

constexpr const char* kDownloadSite = "ollama.com";
constexpr int64_t kStartLimit = 45'000;
constexpr std::chrono::seconds kProbeLimit{2};
constexpr int64_t kStep = 100;  // a cancelled run lets go soon

std::mutex start_lock;
std::optional<int64_t> LAST_START;  // of a start that worked, in steady_millis

std::optional<fs::path> find_server() {
    if (auto found = base::find_program("ollama")) return found;
    // A desktop session's search path may be shorter than that of a terminal.
    std::vector<fs::path> places{"/usr/local/bin/ollama", "/usr/bin/ollama", "/snap/bin/ollama"};
    if (const char* home = std::getenv("HOME")) places.push_back(fs::path(home) / ".local/bin/ollama");
    for (const fs::path& place : places)
        if (base::is_regular_file(place)) return place;
    return std::nullopt;
}

Result<> launch(const fs::path& program, std::string_view address) {
    base::ProcessOptions server{.program = program, .arguments = {"serve"}, .lifetime = base::Lifetime::own};
    // It listens where we look for it, unless the user's own environment says otherwise.
    if (!std::getenv("OLLAMA_HOST")) server.variables = {{"OLLAMA_HOST", llm::url_host(address)}};
    // It fetches its models itself.
    if (const std::string proxy = base::proxy_for(fmt::format("https://{}/", kDownloadSite)); !proxy.empty())
        server.variables.emplace_back("HTTPS_PROXY", proxy);
    auto process = base::Process::start(server);
    if (!process) return base::pass(process);
    // It lives on after us. One that has ended may be started again at once.
    return base::spawn_detached("kv-ollama", [child = std::make_shared<base::Process>(std::move(*process))] {
        child->wait();
        std::lock_guard lock(start_lock);
        LAST_START.reset();
    });
}

// Launches the server unless somebody has just done so.
Result<> launch_once(std::string_view address) {
    std::lock_guard lock(start_lock);
    if (LAST_START && base::steady_millis() - *LAST_START < kStartLimit) return {};
    auto program = find_server();
    if (!program)
        return base::fail(
            "Ollama не запущена, и найти её на компьютере не получилось. Откройте Ollama сами или установите "
            "её с {}",
            kDownloadSite);
    if (auto launched = launch(*program, address); !launched) {
        base::log_warn("ollama: не запустилась {} — {}", base::path_text(*program), launched.error().text);
        return base::fail("Не удалось запустить Ollama: {}", launched.error().text);
    }
    base::log_info("ollama: не отвечала, запускаю {}", base::path_text(*program));
    LAST_START = base::steady_millis();
    return {};
}

}  // namespace

base::HttpRequest request(std::string_view address, std::string_view path, std::chrono::milliseconds limit) {
    return llm::prepare({llm::server_root(address), "ollama", {}, true}, path, limit);
}

std::optional<Json> get_json(std::string_view address, std::string_view path, std::chrono::milliseconds limit,
                             const base::CancelFlag& cancel) {
    base::HttpRequest question = request(address, path, limit);
    question.cancel = &cancel;
    auto answer = base::http_send(question);
    if (!answer || answer->status / 100 != 2) return std::nullopt;
    return base::parse_json(answer->body).value_or(Json());
}

std::string base_url(const Json& settings) {
    return llm::server_root(
        config::get_str(settings, "ai.ollama.base_url", llm::provider("ollama").default_base));
}
std::string base_url() {
    return base_url(config::load());
}

bool is_up(std::string_view address, const base::CancelFlag& cancel) {
    return get_json(address, "/api/tags", kProbeLimit, cancel).has_value();
}

bool is_installed() {
    return find_server().has_value();
}

Result<> ensure_running(std::string_view address, const base::CancelFlag& cancel) {
    if (auto usable = llm::check_address(address); !usable) return usable;
    if (!llm::is_local_url(address))
        return base::fail("Ollama на {} не отвечает — проверьте, что она там запущена",
                          llm::url_host(address));
    // Where somebody else answers, a start of ours would change nothing.
    if (auto answer = base::http_send(request(address, "/api/tags", kProbeLimit));
        !answer && answer.error().problem == base::HttpProblem::refused)
        return base::fail("Ollama не запустить: {}", answer.error().text);
    if (auto launched = launch_once(address); !launched) return launched;

    const int64_t start = base::steady_millis();
    for (;;) {
        const int64_t waited = base::steady_millis() - start;
        if (waited >= kStartLimit) {
            base::log_warn("ollama: запущена, но не ответила за отведённое время");
            return base::fail("Ollama запустилась, но так и не ответила. Откройте её сами и повторите");
        }
        if (cancel.is_set()) return base::fail_cancelled();
        base::sleep_ms(kStep);
        if (!is_up(address, cancel)) continue;
        const double seconds = static_cast<double>(base::steady_millis() - start) / 1000;
        base::log_info("ollama: ответила через {} с", base::fixed_text(seconds, 1));
        return {};
    }
}

Json ollama_wake() {
    const std::string address = base_url();
    if (is_up(address)) return {{"reachable", true}, {"started", false}, {"installed", true}};
    if (auto running = ensure_running(address); !running)
        return {{"reachable", false},
                {"started", false},
                {"installed", is_installed()},
                {"error", running.error().text}};
    return {{"reachable", true}, {"started", true}, {"installed", true}};
}

}  // namespace ollama
