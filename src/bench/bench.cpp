#include "bench/bench.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>

#include "asr/session.h"
#include "asr_load/asr_load.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/machine.h"
#include "platform/resources.h"

namespace bench {

namespace {

constexpr int kFormat = 4;  // of the saved results
constexpr int kClipSeconds = 30;
constexpr const char* kClipLanguage = "en";
constexpr size_t kWarmUp = 32000;  // samples: what only the first run costs stays out of the measurement
constexpr size_t kPhrase = 80000;  // samples of what people say at a stretch
constexpr size_t kWavHeader = 44;

std::atomic<bool> running = false;

std::mutex cancel_mutex;
base::CancelFlag run_cancel;  // of the latest run; guarded by cancel_mutex

struct BenchRow {
    std::string repo, label;
    double seconds = 0;  // 0: failed
    double speed = 0;    // seconds of sound a second
    double phrase = 0;   // seconds from the end of a phrase to its text
    std::string device, error;

    base::Json saved() const {
        return {{"repo", repo}, {"label", label},   {"seconds", seconds},
                {"x", speed},   {"phrase", phrase}, {"error", error}};
    }
    base::Json sent() const {
        base::Json json = saved();
        json["device"] = device;
        return json;
    }
};

std::optional<std::string> cpu_brand() {
    std::string name = platform::processor_name();
    return name.empty() ? std::nullopt : std::optional(std::move(name));
}

bool wants_accelerator() {
    const base::Json settings = config::load();
    const base::Json* device = config::find(settings, "model.device");
    return !(device && *device == "cpu") && asr::accelerator_allowed() && cpu_brand();
}

std::string short_label(const std::string& repo) {
    for (const ModelRow& row : model_catalog())
        if (row.repo == repo) return row.label.substr(0, row.label.find(" — "));
    return repo;
}

struct Times {
    double clip, phrase;  // seconds
};

base::Result<Times> measure(const std::string& repo, bool accelerate, const base::CancelFlag& cancel) {
    if (test_clip().empty()) return base::fail("вшитый отрезок для теста повреждён");
    auto engine = asr_load::load_engine(repo, kClipLanguage, accelerate);
    if (!engine) return base::pass(engine);
    const std::span<const float> clip = test_clip();
    auto time_of = [&](size_t samples) -> base::Result<double> {
        const auto start = std::chrono::steady_clock::now();
        auto words = (*engine)->transcribe_with_progress(
            clip.first(std::min(clip.size(), samples)), [](const asr::Segments&, float) { return true; },
            cancel);
        if (!words) return base::pass(words);
        return std::max(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
                        0.001);
    };
    if (auto warm = time_of(kWarmUp); !warm) return base::pass(warm);
    auto whole = time_of(clip.size());
    if (!whole) return base::pass(whole);
    auto phrase = time_of(kPhrase);
    if (!phrase) return base::pass(phrase);
    return Times{*whole, *phrase};
}

BenchRow measured_row(const std::string& repo, std::string label, bool accelerate,
                      const base::CancelFlag& cancel) {
    BenchRow row{repo, std::move(label)};
    row.device = accelerate ? "видеокарта" : "процессор";
    auto times = measure(repo, accelerate, cancel);
    if (!times) {
        row.error = times.error().text;
        base::log_warn("тест железа: {} не прошёл — {}", repo, row.error);
        return row;
    }
    row.seconds = times->clip;
    row.phrase = times->phrase;
    row.speed = kClipSeconds / row.seconds;
    base::log_info("тест железа: {} — {:.1f} с на {} с записи, {:.1f}x, фраза за {:.1f} с, {}", repo,
                   row.seconds, kClipSeconds, row.speed, row.phrase, row.device);
    return row;
}

void save(const std::vector<BenchRow>& rows, bool accelerate, bool cancelled) {
    base::Json saved = {{"version", kFormat},
                        {"seconds", kClipSeconds},
                        {"device", accelerate ? "видеокарта" : "процессор"},
                        {"hardware", hardware_id()},
                        {"rows", base::Json::array()}};
    base::Json& kept = saved["rows"];
    for (const BenchRow& row : rows)
        if (!cancelled || row.seconds > 0) kept.push_back(row.saved());
    // What a run that was stopped hasn't come to is still known from the one before.
    auto is_new = [&](const base::Json& row) {
        return std::ranges::none_of(kept,
                                    [&](const base::Json& other) { return other["repo"] == row["repo"]; });
    };
    const base::Json before = cancelled ? bench_status()["saved"] : base::Json();
    for (const base::Json& row : base::json_member(before, "rows"))
        if (is_new(row)) kept.push_back(row);
    // The results were shown already: a settings file that can't be written now only forgets them.
    (void)config::change([&](base::Json& settings) { config::set(settings, "model.bench", saved); });
}

void run(const std::vector<std::string>& repos, const Emit& emit, const base::CancelFlag& cancel) {
    const bool accelerate = wants_accelerator();
    std::vector<BenchRow> rows;
    for (size_t index = 0; index < repos.size() && !cancel.is_set(); ++index) {
        const std::string& repo = repos[index];
        const std::string label = short_label(repo);
        emit("bench:progress", {{"repo", repo}, {"label", label}, {"index", index}, {"total", repos.size()}});
        rows.push_back(measured_row(repo, label, accelerate, cancel));
        emit("bench:row", rows.back().sent());
    }
    save(rows, accelerate, cancel.is_set());
    base::Json all = base::Json::array();
    for (const BenchRow& row : rows) all.push_back(row.sent());
    emit("bench:done", {{"rows", all}, {"cancelled", cancel.is_set()}});
}

}  // namespace

std::string hardware_id() {
    const char* named = std::getenv("PROCESSOR_IDENTIFIER");
    return fmt::format("{}|threads={}|gpu=integrated", cpu_brand().value_or(named ? named : "unknown-cpu"),
                       std::max(platform::logical_cores(), 1));
}

const std::vector<float>& test_clip() {
    static const std::vector<float> clip = [] {
        std::vector<float> samples;
        auto wav = base::read_file(platform::resource("speech-30s.wav"));
        if (!wav || wav->size() != kWavHeader + kClipSeconds * 32000 || !wav->starts_with("RIFF"))
            return samples;
        for (size_t at = kWavHeader; at < wav->size(); at += 2) {
            const auto low = static_cast<uint8_t>((*wav)[at]), high = static_cast<uint8_t>((*wav)[at + 1]);
            samples.push_back(static_cast<int16_t>(low | high << 8) / 32768.0f);
        }
        return samples;
    }();
    return clip;
}

base::Result<> bench_run(std::vector<std::string> repos, Emit emit) {
    if (running.exchange(true)) return base::fail("Замер уже идёт");
    base::CancelFlag cancel;
    {
        std::lock_guard lock(cancel_mutex);
        run_cancel = cancel;
    }
    auto started =
        base::spawn_detached("kv-bench", [repos = std::move(repos), emit = std::move(emit), cancel] {
            base::ScopeGuard end([] { running = false; });
            run(repos, emit, cancel);
        });
    if (started) return {};
    running = false;
    return base::pass(started);
}

void bench_cancel() {
    std::lock_guard lock(cancel_mutex);
    run_cancel.set();
}

base::Json bench_status() {
    const base::Json settings = config::load();
    const base::Json* saved = config::find(settings, "model.bench");
    const bool ours = saved && base::json_int(*saved, "version") == kFormat &&
                      base::json_string(*saved, "hardware") == hardware_id();
    return {{"running", running.load()},
            {"seconds", kClipSeconds},
            {"saved", ours ? *saved : base::Json()},
            {"ffmpeg", base::is_folder(config::data_dir() / "bin")}};
}

}  // namespace bench
