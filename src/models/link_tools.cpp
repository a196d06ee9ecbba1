#include <atomic>
#include <chrono>
#include <mutex>

#include "base/hash.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "models/tools.h"
#include "models/verify.h"

namespace models {

namespace {

using namespace std::chrono_literals;

constexpr const char* kRuntime = "deno";
constexpr const char* kFirstWithRuntimes = "2025.11.12";
constexpr std::pair<int, int> kOldestRuntime = {2, 3};
constexpr auto kPatience = std::chrono::seconds(30);  // with a program that is asked about itself

// One helper is fetched at a time. Who waits for his turn, maybe for minutes, can still be cancelled.
std::timed_mutex fetching;

std::unique_lock<std::timed_mutex> take_turn(const base::CancelFlag& cancel) {
    std::unique_lock turn(fetching, std::defer_lock);
    while (!cancel.is_set() && !turn.try_lock_for(100ms)) continue;
    return turn;
}

fs::path own_ytdlp() {
    return tools_dir() / "yt-dlp";
}

// "2026.08.19"; "" for one that doesn't run.
std::string release_of(const fs::path& program) {
    const DownloaderPin& pin = build_pins().ytdlp;
    if (program == own_ytdlp() && !pin.sha256.empty()) {  // quicker than asking: it would unpack itself first
        auto digest = base::sha256_file(program);
        if (digest && same_digest(*digest, pin.sha256)) return pin.version;
    }
    auto asked = base::run_process({.program = program, .arguments = {"--version"}}, {}, {.time = kPatience});
    return asked && asked->status.ok() ? std::string(base::trim(asked->output)) : "";
}

// Packages leave out the part that answers the video site's riddles; the released program has it.
bool has_solver(const fs::path& program) {
    if (program == own_ytdlp()) return true;
    auto asked = base::run_process({.program = program,
                                    .arguments = {"--ignore-config", "--verbose"},
                                    .variables = {{"YTDLP_NO_PLUGINS", "1"}}},
                                   {}, {.time = kPatience, .errors = 20'000});
    return asked && asked->errors.contains("yt_dlp_ejs");
}

// It answers "deno 2.9.6 (stable, …".
bool is_recent_runtime(const fs::path& program) {
    auto asked = base::run_process({.program = program, .arguments = {"--version"}}, {}, {.time = kPatience});
    if (!asked || !asked->output.starts_with("deno ")) return false;
    auto numbers = base::split(std::string_view(asked->output).substr(5), ".");
    auto major = base::parse_int<int>(numbers[0]);
    auto minor = numbers.size() > 1 ? base::parse_int<int>(numbers[1]) : std::nullopt;
    return major && minor && std::pair(*major, *minor) >= kOldestRuntime;
}

// The code host may be out of reach for good: a downloader that still works doesn't wait for it at every
// link.
constexpr int64_t kRestMs = 600'000;
std::atomic<int64_t> rests_until = 0;  // steady_millis

}  // namespace

std::optional<fs::path> ytdlp_path() {
    if (is_program(own_ytdlp())) return own_ytdlp();
    return packaged_tool("yt-dlp");
}

base::Result<> install_ytdlp(const PieceCallback& on_piece, const base::CancelFlag& cancel) {
    auto turn = take_turn(cancel);
    if (!turn) return base::fail_cancelled();
    const DownloaderPin& pin = build_pins().ytdlp;
    if (is_program(own_ytdlp()) && release_of(own_ytdlp()) >= pin.version) return {};
    // Code that can't be checked isn't run.
    if (pin.sha256.empty()) return base::fail("установите yt-dlp из пакетов системы");
    auto fetched = download_verified(pin.url, own_ytdlp(), pin.sha256, on_piece, kExecutable, cancel);
    if (cancel.is_set()) return base::fail_cancelled();
    if (!fetched) return base::fail_text(fetched.error().text);
    return {};
}

base::Result<Downloader> find_downloader(bool solves_riddles, const PieceCallback& on_piece,
                                         const base::CancelFlag& cancel) {
    Downloader best;
    bool is_able = false;
    for (const auto& program : {std::optional(own_ytdlp()), packaged_tool("yt-dlp")}) {
        const std::string release = program && is_program(*program) ? release_of(*program) : "";
        const bool solves = !release.empty() && (!solves_riddles || has_solver(*program));
        if (std::pair(solves, release) <= std::pair(is_able, best.release)) continue;
        best = {*program, release};
        is_able = solves;
    }
    best.outdated = !is_able || best.release < build_pins().ytdlp.version;
    const bool will_do = is_able && best.takes_runtime() && base::steady_millis() < rests_until;
    if (!best.outdated || will_do) return best;

    auto installed = install_ytdlp(on_piece, cancel);
    if (installed) return Downloader{own_ytdlp(), release_of(own_ytdlp())};
    if (best.release.empty() || installed.error().cancelled()) return base::pass(installed);
    base::log_warn("ссылки: свежий yt-dlp не скачался ({}), работает старый", installed.error().text);
    rests_until = base::steady_millis() + kRestMs;
    return best;
}

bool Downloader::takes_runtime() const {
    return release >= kFirstWithRuntimes;
}

base::Result<fs::path> script_runtime(const PieceCallback& on_piece, const base::CancelFlag& cancel) {
    if (auto packaged = packaged_tool(kRuntime); packaged && is_recent_runtime(*packaged)) return *packaged;
    const auto& pin = build_pins().script_runtime;
    if (!pin) return base::fail("{} не найден", kRuntime);
    auto turn = take_turn(cancel);
    if (!turn) return base::fail_cancelled();
    if (auto own = resolve_pinned(*pin)) return own;
    if (auto fetched = fetch_programs(*pin, {&kRuntime, 1}, on_piece, cancel); !fetched)
        return base::pass(fetched);
    return resolve_pinned(*pin);
}

}  // namespace models
