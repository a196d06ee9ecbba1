#include <algorithm>
#include <map>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/threads.h"
#include "youtube/download.h"
#include "youtube/youtube.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;

constexpr auto kKeptFor = std::chrono::hours(24);
constexpr const char* kOriginFile = "link.json";

base::Result<> note_origin(const fs::path& folder, const Origin& origin) {
    return base::write_atomic(folder / kOriginFile,
                              base::json_text(base::Json{{"link", origin.link}, {"title", origin.title}}));
}

struct Job {
    fs::path folder;
    base::CancelFlag cancel = {};
};

void remove_unless_begun(const fs::path& folder) {
    if (!base::is_folder(folder / kWorkFolder)) base::remove_with_contents(folder);
}

base::Json progress_json(const Progress& progress) {
    base::Json payload = {{"pct", progress.part ? base::Json(*progress.part) : base::Json()}};
    if (!progress.note.empty()) payload["note"] = progress.note;
    return payload;
}

}  // namespace

bool is_download(const fs::path& file) {
    return base::lies_in(file, downloads_folder());
}

std::optional<Origin> origin_of(const fs::path& file) {
    if (!is_download(file)) return std::nullopt;
    auto text = base::read_file(file.parent_path() / kOriginFile, 64 << 10);
    auto stored = text ? base::parse_json(*text) : base::fail("");
    if (!stored) return std::nullopt;
    return Origin{base::json_string(*stored, "link"), base::json_string(*stored, "title")};
}

struct LinkJobs::State {
    Hooks hooks;
    std::mutex mutex;
    std::map<std::string, Job> running;

    static base::Result<> start(const std::shared_ptr<State>& state, const std::string& key,
                                const fs::path& folder, const std::function<void(const Job&)>& work) {
        Job job{folder};
        {
            std::lock_guard lock(state->mutex);
            if (!state->running.try_emplace(key, job).second) return base::fail("эта ссылка уже скачивается");
        }
        auto forget = [state, key] {
            std::lock_guard lock(state->mutex);
            state->running.erase(key);
        };
        auto started = base::spawn_detached("kv-link", [work, job, forget] {
            base::ScopeGuard end(forget);
            work(job);
        });
        if (!started) forget();
        return started;
    }

    bool works_in(const fs::path& folder) {
        std::lock_guard lock(mutex);
        return std::ranges::any_of(running, [&](const auto& job) { return job.second.folder == folder; });
    }

    // Where an earlier try broke off, else a new one.
    fs::path folder_for(const std::string& link) {
        for (const fs::path& folder : base::entries_of(downloads_folder())) {
            const fs::path work = folder / kWorkFolder;
            const auto origin = base::is_folder(work) ? origin_of(work) : std::nullopt;
            if (origin && origin->link == link && !works_in(folder)) return folder;
        }
        return downloads_folder() / base::random_hex(8);
    }

    void send(const char* event, const std::string& key, base::Json payload = base::Json::object()) const {
        payload["key"] = key;
        hooks.emit(event, std::move(payload));
    }

    void fetch_new(const std::string& link, const Job& job, bool resumed) const {
        hooks.begun(link);
        base::ScopeGuard end([&] { hooks.ended(link); });
        auto tell = [&](const Progress& progress) {
            base::Json payload = progress_json(progress);
            payload["stage"] = "download";
            if (!progress.title.empty()) payload["name"] = progress.title;
            send("job:stage", link, std::move(payload));
        };
        send("job:start", link, {{"name", link}});
        tell({});

        (void)note_origin(job.folder, {link, ""});  // by which the next try finds what came of this one
        auto sound = download_sound(link, job.folder, job.cancel, tell);
        for (auto pause = 1s; resumed && !sound && sound.error().no_answer();
             pause = std::min(pause * 2, 60s)) {
            tell({.note = "Ждём связи с сайтом…"});
            if (job.cancel.wait_for(pause)) break;
            sound = download_sound(link, job.folder, job.cancel, tell);
        }
        if (sound)
            if (auto noted = note_origin(job.folder, {normal_link(sound->link).value_or(link), sound->title});
                !noted)
                sound = base::pass(noted);
        const bool cancelled = job.cancel.is_set();
        if (sound && !cancelled) {
            if (sound->is_first_of_many)
                send("job:log", link, {{"message", "По ссылке несколько записей — взята первая"}});
            hooks.queue(sound->file.native(), link);
            return send("job:gone", link, {{"file", sound->file.native()}});
        }
        remove_unless_begun(job.folder);
        if (cancelled) return send("job:cancelled", link);
        base::Json payload = {{"message", sound.error().text}};
        if (sound.error().not_allowed()) payload["code"] = "youtube_bot";
        send("job:error", link, std::move(payload));
    }

    static base::Result<> place(const Sound& sound, const fs::path& file, const std::string& link) {
        const bool has_its_name = sound.file.stem() == file.stem();
        if (sound.is_first_of_many && !has_its_name) return base::fail("по этой ссылке теперь другая запись");
        // The list that led to it may have told its title better than its own address does.
        auto noted =
            note_origin(file.parent_path(), {link, has_its_name ? sound.title : file.stem().native()});
        return noted ? base::move_durably(sound.file, file) : noted;
    }

    void fetch_again(const std::string& file, const std::string& link, const Job& job) const {
        auto tell = [&](const Progress& progress) { send("sound:progress", file, progress_json(progress)); };
        tell({});
        auto sound = download_sound(link, job.folder, job.cancel, tell);
        base::Result<> placed = sound ? place(*sound, file, link) : base::pass(sound);
        if (!placed) remove_unless_begun(job.folder);
        if (placed || placed.error().cancelled()) return send("sound:done", file);
        send("sound:done", file, {{"error", placed.error().text}});
    }
};

void LinkJobs::remove_old_downloads() const {
    auto in_use = [&](const fs::path& file) { return state_->hooks.in_use(file.native()); };
    for (const fs::path& folder : base::entries_of(downloads_folder()))
        if (base::age_of(folder) >= kKeptFor && !state_->works_in(folder) &&
            std::ranges::none_of(base::entries_of(folder), in_use))
            base::remove_with_contents(folder);
}

void LinkJobs::forget(const std::string& file) const {
    const fs::path folder = fs::path(file).parent_path();
    if (folder.parent_path() != downloads_folder() || state_->works_in(folder) || state_->hooks.in_use(file))
        return;
    base::remove_with_contents(folder);
}

LinkJobs::LinkJobs(Hooks hooks) : state_(std::make_shared<State>()) {
    state_->hooks = std::move(hooks);
}

base::Result<> LinkJobs::transcribe_url(std::string_view text, bool resumed) {
    auto link = normal_link(text);
    if (!link) return base::pass(link);
    remove_old_downloads();
    return State::start(
        state_, *link, state_->folder_for(*link),
        [state = state_, link = *link, resumed](const Job& job) { state->fetch_new(link, job, resumed); });
}

base::Result<> LinkJobs::fetch_sound(const std::string& file, const std::string& link) {
    if (!is_download(file)) return base::fail("для этого звука больше нет места — добавьте ссылку заново");
    return State::start(
        state_, file, fs::path(file).parent_path(),
        [state = state_, file, link](const Job& job) { state->fetch_again(file, link, job); });
}

std::vector<std::string> LinkJobs::fetched() const {
    std::lock_guard lock(state_->mutex);
    std::vector<std::string> links;
    for (const auto& [key, job] : state_->running)
        if (!is_download(key)) links.push_back(key);
    return links;
}

bool LinkJobs::cancel(const std::string& key) {
    std::lock_guard lock(state_->mutex);
    auto job = state_->running.find(key);
    if (job == state_->running.end()) return false;
    job->second.cancel.set();
    if (!is_download(key)) state_->send("job:cancel-requested", key);
    return true;
}

}  // namespace youtube
