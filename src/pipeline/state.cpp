#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/events.h"
#include "pipeline/journal.h"
#include "pipeline/worker.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

void announce(const AppState& state, const std::string& path, const std::string& source) {
    base::Json payload = {{"name", display_name(path)}};
    if (!source.empty()) payload["source"] = source;
    Events(state, path).send("job:queued", std::move(payload));
}

// False when the file is in work already. Without a source the page knows where the file comes from.
bool queue_file(AppState& state, const std::string& path, const std::optional<std::string>& action,
                const std::string& source = {}) {
    bool added = state.queue.add({{.path = path, .action = action, .batch = {}}},
                                 [&](const QueuedJob&) { announce(state, path, source); });
    if (added) ensure_job_worker(state);
    return added;
}

bool is_media(const fs::path& file) {
    return shell::is_supported_media(file) && base::is_regular_file(file);
}

youtube::Hooks link_hooks(AppState& state) {
    return {.emit = state.emit,
            .queue = [&state](const std::string& file) { queue_file(state, file, "transcribe"); },
            .in_use = [&state](const std::string& file) { return state.queue.holds(file); }};
}

}  // namespace

AppState::AppState(Emit emit_event) : emit(std::move(emit_event)), links(link_hooks(*this)) {
    models::on_installation_end([this] { queue.wake(); });
}

diar::VoiceBase& SavedVoices::base() {
    if (!loaded) loaded = diar::load_voice_base(config::data_dir() / "speakers.json");
    return *loaded;
}

std::string display_name(const std::string& path) {
    std::string name = fs::path(path).filename();
    return name.empty() || name == "." || name == ".." || !base::is_utf8(name) ? "файл" : name;
}

void enqueue_job(AppState& state, const fs::path& file, const std::optional<std::string>& action,
                 const std::string& source) {
    if (!is_media(file) || !queue_file(state, file, action, source)) return;
    base::log_info("задача: в очередь {} ({})", base::path_text(file), source);
    if (!source.starts_with("watch") && source != "resume")
        shell::show_main_window("файл из контекст-меню или перетаскиванием");
}

base::Result<> enqueue_paths(AppState& state, const std::vector<std::string>& paths) {
    std::vector<QueuedJob> jobs;
    for (const std::string& path : paths)
        if (is_media(path)) jobs.push_back({.path = path, .action = {}, .batch = {}});
    size_t usable = jobs.size();
    size_t added = state.queue.add(
        std::move(jobs), [&](const QueuedJob& job) { announce(state, job.path, ""); }, base::unix_millis());
    if (added > 0) ensure_job_worker(state);
    if (added > 0) return {};
    if (usable == 0) return base::fail("не найдено поддерживаемых аудио- или видеофайлов");
    if (usable == paths.size()) return base::fail("этот файл уже в работе");
    return base::fail("часть файлов уже в работе, остальные не поддерживаются");
}

base::Json queue_snapshot(const AppState& state) {
    auto row = [](const std::string& path) {
        return base::Json{{"key", path}, {"name", display_name(path)}};
    };
    JobQueue::Snapshot now = state.queue.snapshot();
    base::Json pending = base::Json::array();
    for (const std::string& path : now.waiting) pending.push_back(row(path));
    return {{"active", now.running ? row(*now.running) : base::Json()}, {"pending", std::move(pending)}};
}

std::string cancel_job(AppState& state, const std::string& key) {
    if (state.queue.drop_waiting(key)) {
        remove_from_journal(key);  // it may have been a compression of the last run
        return "queued";
    }
    if (state.links.cancel(key)) return "active";
    auto tell = [&] { Events(state, key).send("job:cancel-requested"); };
    return state.queue.cancel_running(key, tell) ? "active" : "";
}

base::Result<> regenerate(AppState& state, const std::string& file) {
    if (!is_media(file)) return base::fail(kSourceGone);
    if (!queue_file(state, file, "transcribe")) return base::fail("этот файл уже в работе");
    return {};
}

void drop_pipeline(AppState& state) {
    state.models.stale = true;
    std::unique_lock lock(state.models.mutex, std::try_to_lock);
    if (lock) state.models.loaded.reset();
}

void remember_call_file(AppState& state, CallFile file) {
    constexpr size_t kMost = 20;
    std::lock_guard lock(state.call_files_mutex);
    state.call_files.push_back(std::move(file));
    if (state.call_files.size() > kMost) state.call_files.erase(state.call_files.begin());
}

}  // namespace pipeline
