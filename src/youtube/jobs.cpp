#include <algorithm>
#include <map>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/threads.h"
#include "base/time.h"
#include "youtube/download.h"
#include "youtube/youtube.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

constexpr auto kKeptFor = std::chrono::hours(24);
constexpr int64_t kProgressEveryMs = 500;

void run_link_job(const Hooks& hooks, const std::string& link, const base::CancelFlag& cancel) {
    auto tell_progress = [&](double part) {
        hooks.emit("job:stage", {{"key", link}, {"stage", "download"}, {"pct", part}});
    };
    hooks.emit("job:start", {{"key", link}, {"name", link}});
    tell_progress(0);

    fs::path folder = downloads_folder() / base::random_hex(8);
    int64_t told_at = base::steady_millis();
    auto sound = download_sound(link, folder, cancel, [&](double part) {
        if (base::steady_millis() - told_at < kProgressEveryMs) return;
        told_at = base::steady_millis();
        tell_progress(part);
    });
    if (sound && !cancel.is_set()) {
        if (sound->is_first_of_many)
            hooks.emit("job:log", {{"key", link}, {"message", "По ссылке несколько записей — взята первая"}});
        hooks.queue(sound->file.native());
        return hooks.emit("job:gone", {{"key", link}});
    }
    base::remove_with_contents(folder);
    if (sound || sound.error().cancelled()) return hooks.emit("job:cancelled", {{"key", link}});
    base::Json payload = {{"key", link}, {"message", sound.error().text}};
    if (sound.error().text == kSignInNeeded) payload["code"] = "youtube_bot";
    hooks.emit("job:error", payload);
}

}  // namespace

bool is_download(const fs::path& file) {
    return base::lies_in(file, downloads_folder());
}

struct LinkJobs::State {
    Hooks hooks;
    std::mutex mutex;
    std::map<std::string, base::CancelFlag> running;
};

void LinkJobs::remove_old_downloads() const {
    auto in_use = [&](const fs::path& file) { return state_->hooks.in_use(file.native()); };
    for (const fs::path& folder : base::entries_of(downloads_folder()))
        if (base::age_of(folder) >= kKeptFor && std::ranges::none_of(base::entries_of(folder), in_use))
            base::remove_with_contents(folder);
}

LinkJobs::LinkJobs(Hooks hooks) : state_(std::make_shared<State>()) {
    state_->hooks = std::move(hooks);
}

base::Result<> LinkJobs::transcribe_url(std::string_view text) {
    auto link = normal_link(text);
    if (!link) return base::pass(link);
    base::CancelFlag cancel;
    {
        std::lock_guard lock(state_->mutex);
        if (!state_->running.try_emplace(*link, cancel).second)
            return base::fail("эта ссылка уже скачивается");
    }
    auto forget = [state = state_, link = *link] {
        std::lock_guard lock(state->mutex);
        state->running.erase(link);
    };
    remove_old_downloads();
    auto started = base::spawn_detached("kv-link", [state = state_, link = *link, cancel, forget] {
        base::ScopeGuard end(forget);
        run_link_job(state->hooks, link, cancel);
    });
    if (started) return {};
    forget();
    return base::pass(started);
}

bool LinkJobs::cancel(const std::string& link) {
    std::lock_guard lock(state_->mutex);
    auto job = state_->running.find(link);
    if (job == state_->running.end()) return false;
    job->second.set();
    state_->hooks.emit("job:cancel-requested", {{"key", link}});
    return true;
}

}  // namespace youtube
