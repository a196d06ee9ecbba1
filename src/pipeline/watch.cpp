#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/arriving.h"
#include "pipeline/compress.h"
#include "pipeline/job.h"
#include "pipeline/recordings.h"
#include "record_files/exports.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

constexpr int64_t kLookEveryMs = 2000;
constexpr int64_t kStillForMs = 5000;
constexpr int64_t kFirstPauseMs = 2 * 60'000,
                  kLongestPauseMs = 60 * 60'000;  // before a failed job is tried again

std::mutex list_mutex;  // of "watched.json"
std::mutex outputs_mutex;
std::set<fs::path> own_outputs;

// A file that was copied or moved in keeps its modification time, which may also lie in the future. The time
// of its last status change is the system's own and tells when it came.
struct Seen {
    base::FileStamp stamp;
    int64_t arrived = 0;  // Unix seconds
    bool operator==(const Seen& other) const { return stamp == other.stamp; }
};

std::optional<Seen> look_at(const fs::path& file) {
    struct stat status {};
    auto stamp = base::file_stamp(file);
    if (!stamp || ::stat(file.c_str(), &status) != 0) return std::nullopt;
    return Seen{*stamp, status.st_ctim.tv_sec};
}

// Which folder stands under a name: after a move or when a drive is plugged in it is another one. The number
// of the file system outlives a restart, that of its device may not.
std::string place_of(const fs::path& folder) {
    struct stat status {};
    struct statfs system {};
    ::stat(folder.c_str(), &status);
    ::statfs(folder.c_str(), &system);
    return fmt::format("{:x}.{:x}.{}", static_cast<uint32_t>(system.f_fsid.__val[0]),
                       static_cast<uint32_t>(system.f_fsid.__val[1]), status.st_ino);
}

bool was_made_after(const fs::path& folder, int64_t moment) {
    struct statx status {};
    return ::statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &status) == 0 &&
           (status.stx_mask & STATX_BTIME) && status.stx_btime.tv_sec > moment;
}

// "name" and "name (2)" end the same way.
std::string_view without_number(std::string_view stem) {
    size_t open = stem.rfind(" (");
    bool numbered = open != std::string_view::npos && stem.ends_with(')') &&
                    base::parse_int<uint32_t>(stem.substr(open + 2, stem.size() - open - 3));
    return numbered ? stem.substr(0, open) : stem;
}

std::string action_for(const base::Json& settings) {
    std::string action = config::get_str(settings, "watch.action", "transcribe");
    return action == "compress" ? fmt::format("compress_{}", compression_height(settings)) : action;
}

bool has_name_of_ours(const fs::path& file, const base::Json& settings) {
    std::string name = file.filename(), stem = file.stem();
    std::string_view plain = without_number(stem);
    return name.starts_with('.') || name.ends_with(".part.mp4") ||
           plain.ends_with(suffix_of_copies(settings)) ||
           (plain.ends_with(" · правка") && file.parent_path() == record_files::default_export_dir(settings));
}

// The videos and smaller copies that records name. Only records that changed are read again.
class Products {
public:
    bool contains(const fs::path& file) {
        read_changed();
        return std::ranges::any_of(records_, [&](const auto& record) {
            return std::ranges::find(record.second.files, file) != record.second.files.end();
        });
    }

private:
    struct Record {
        uint64_t size = 0, modified_ns = 0;
        std::vector<fs::path> files;
    };

    void read_changed() {
        record_files::Entries entries = record_files::known_records(record_files::HistoryLock());
        for (const record_files::Entry& entry : *entries) {
            Record& known = records_[entry.file];
            if (known.size == entry.size && known.modified_ns == entry.modified_ns) continue;
            known = {entry.size, entry.modified_ns, {}};
            auto record = record_files::read_json_or_none(record_files::history_dir() / entry.file);
            for (const char* name : {"video", "compressed"})
                if (std::string file = record ? base::json_string(*record, name) : ""; !file.empty())
                    known.files.emplace_back(file);
        }
    }

    std::map<std::string, Record> records_;
};

// What is settled in the folder: its files were there from the beginning, have their record, or the user
// knows why not. All others are still to be done, however often the program starts.
struct Settled {
    std::string folder;
    std::string place;                         // what stands under that name
    std::optional<int64_t> seen_until;         // when something was last seen there
    std::map<std::string, std::string> files;  // by name: the state that is settled, or was begun

    static fs::path file() { return config::data_dir() / "watched.json"; }

    static std::optional<Settled> read(const std::string& folder) {
        auto stored = record_files::read_json_or_none(file());
        if (!stored || base::json_string(*stored, "folder") != folder) return std::nullopt;
        Settled settled{
            folder, base::json_string(*stored, "place"), base::json_int(*stored, "seen_until"), {}};
        for (const auto& [name, state] : base::json_member(*stored, "files").items())
            if (state.is_string()) settled.files.emplace(name, state.get<std::string>());
        return settled;
    }
    void write() const {
        const base::Json document = {
            {"folder", folder}, {"place", place}, {"seen_until", seen_until.value_or(0)}, {"files", files}};
        if (auto written = base::write_atomic(file(), base::json_text(document)); !written)
            base::log_warn("слежка: {}", written.error().text);
    }
    bool contains(const fs::path& path, const Seen& seen) const {
        auto known = files.find(base::file_name(path));
        return known != files.end() && known->second == stamp_text(seen.stamp);
    }
    // Who has deleted a record doesn't want it back when he renames its file.
    bool had_other_name(const Seen& seen) const {
        const std::string state = stamp_text(seen.stamp);
        return std::ranges::any_of(files, [&](const auto& known) {
            return known.second == state && !base::is_regular_file(fs::path(folder) / known.first);
        });
    }
    void add(const fs::path& path, const Seen& seen) {
        files[base::file_name(path)] = stamp_text(seen.stamp);
    }

    // A file whose job has begun isn't settled, but tells that the folder is known.
    static constexpr char kBegun = '+';
    bool has_begun(const fs::path& path, const Seen& seen) const {
        auto known = files.find(base::file_name(path));
        return known != files.end() && known->second == kBegun + stamp_text(seen.stamp);
    }
    bool note_begun(const fs::path& path, const Seen& seen) {  // false: it was noted
        return std::exchange(files[base::file_name(path)], kBegun + stamp_text(seen.stamp)) !=
               kBegun + stamp_text(seen.stamp);
    }
};

// Looks after one folder until another watcher takes over.
class Watcher {
public:
    Watcher(AppState& state, Settled settled, uint64_t generation)
        : state_(state), settled_(std::move(settled)), folder_(settled_.folder), generation_(generation) {}

    void run() {
        while (state_.watcher_generation == generation_ && !shell::EXITING) {
            look();
            base::sleep_ms(kLookEveryMs);
        }
    }

private:
    struct Work {
        Seen seen;
        int64_t still_since = 0;
        const char* source = "watch";
        bool was_settled = false;  // under another name
        bool queued = false;
        std::optional<JobEnd> end;
        int64_t pause_ms = kFirstPauseMs, again_at = 0;
    };
    using Found = std::map<fs::path, Seen>;

    void look() {
        const base::Json settings = config::load();
        const std::string place = place_of(folder_);
        const std::optional<Found> found = find_files(settings);
        if (!found) return;
        bool changed = place != settled_.place;
        if (changed) meet(*found, place);
        changed |= work_off(*found, settings);
        // An empty folder may be where a drive is about to be mounted.
        if (!found->empty() || !settled_.seen_until) settled_.seen_until = base::unix_seconds() - 1;
        if (!found->empty()) changed |= forget_missing(*found);
        if (changed) {
            std::lock_guard lock(list_mutex);
            if (state_.watcher_generation == generation_) settled_.write();
        }
        is_first_ = false;
    }

    // Nothing while the folder can't be read.
    std::optional<Found> find_files(const base::Json& settings) {
        Found found;
        std::error_code problem;
        for (fs::directory_iterator file(folder_, problem), end; !problem && file != end;
             file.increment(problem))
            if (shell::is_supported_media(file->path()) && !has_name_of_ours(file->path(), settings))
                if (auto seen = look_at(file->path())) found[file->path()] = *seen;
        if (problem && !told_) base::log_warn("слежка: папка недоступна: {}", base::path_text(folder_));
        told_ = bool(problem);
        return problem ? std::nullopt : std::optional(std::move(found));
    }

    // Does the next step for each file that isn't settled; true when the list has changed.
    bool work_off(const Found& found, const base::Json& settings) {
        bool changed = false;
        std::map<fs::path, Work> open;
        for (const auto& [file, seen] : found) {
            if (settled_.contains(file, seen)) {
                state_.ends.take(file);  // tells nothing of what will have this name next
                continue;
            }
            Work work = work_on(file, seen);
            if (is_open(file, work, settings)) {
                open[file] = work;
                changed |= work.queued && settled_.note_begun(file, seen);
            } else {
                settled_.add(file, seen);
                changed = true;
            }
        }
        open_ = std::move(open);
        return changed;
    }

    bool forget_missing(const Found& found) {
        std::set<std::string> names;
        for (const auto& [file, seen] : found) names.insert(base::file_name(file));
        return std::erase_if(settled_.files, [&](const auto& file) { return !names.contains(file.first); }) >
               0;
    }

    // Copying, to a new computer say, may change the files' times, but not their names and lengths. Recorders
    // use names again, and some cut what they record into pieces of one length: only different lengths tell.
    void know_copies(const Found& found) {
        std::vector<Found::const_iterator> copies;
        std::set<uint64_t> lengths;
        size_t others = 0;
        for (auto file = found.begin(); file != found.end(); ++file) {
            const auto settled = settled_.files.find(base::file_name(file->first));
            if (settled == settled_.files.end() || settled->second.starts_with(Settled::kBegun)) continue;
            const uint64_t length = file->second.stamp.size;
            if (!settled->second.starts_with(fmt::format("{}:", length))) {
                ++others;
                continue;
            }
            copies.push_back(file);
            lengths.insert(length);
        }
        if (lengths.size() < 2 || lengths.size() <= others) return;
        for (const auto& file : copies) {
            const auto record = record_files::load_transcript(file->first.native());
            if (!record || !is_another_recording(*record, file->first))
                settled_.add(file->first, file->second);
        }
    }

    // The first look at a folder, at a drive that was plugged in, or at what has taken the folder's name.
    // Unless it is known, only what has come since the last look is new.
    void meet(const Found& found, const std::string& place) {
        know_copies(found);
        const bool known = std::ranges::any_of(found, [&](const auto& file) {
            return settled_.contains(file.first, file.second) || settled_.has_begun(file.first, file.second);
        });
        for (const auto& [file, seen] : found)
            if (!known && (!settled_.seen_until || seen.arrived <= *settled_.seen_until))
                settled_.add(file, seen);
        settled_.place = place;
    }

    Work work_on(const fs::path& file, const Seen& seen) const {
        auto before = open_.find(file);
        if (before != open_.end() && before->second.seen == seen) return before->second;
        const char* source = before != open_.end() ? before->second.source
                             : is_first_           ? "watch-catchup"
                                                   : "watch";
        return {.seen = seen,
                .still_since = base::steady_millis(),
                .source = source,
                .was_settled = settled_.had_other_name(seen)};
    }

    // Does the next step for the file; false when it is settled.
    bool is_open(const fs::path& file, Work& work, const base::Json& settings) {
        // One that has grown during its job waits for the job's end.
        if (state_.queue.holds(file) || state_.held.contains(file)) return true;
        if (!work.queued && !is_complete(file, work)) return true;
        const auto end = state_.ends.take(file);
        if (end && *end == JobEnd::called_off) return false;
        if (end && work.queued) {
            work.end = *end;
            work.again_at = 0;
        }
        if (work.end == JobEnd::settled || has_record(file, work.seen)) return false;
        if (work.queued && !may_try_again(work, settings)) return true;
        if (is_own_output(file) || products_.contains(file)) return false;
        if (find_own_record(state_, file).value_or(false)) return false;  // it was renamed, say, or touched
        if (work.was_settled) return false;
        work.queued = true;
        work.end.reset();
        enqueue_job(state_, file, action_for(settings), work.source);
        return true;
    }

    static bool is_complete(const fs::path& file, const Work& work) {
        return work.seen.stamp.size > 0 && base::steady_millis() - work.still_since >= kStillForMs &&
               !is_being_written(file).value_or(false);
    }

    static bool has_record(const fs::path& file, const Seen& seen) {
        auto record = record_files::load_transcript(file.native());
        return record && is_made_from(*record, seen.stamp)
                             .value_or(base::json_int(*record, "created_at") >= seen.arrived);
    }

    static bool may_try_again(Work& work, const base::Json& settings) {
        if (work.end == JobEnd::lacks_models)
            return models::components_ready(components_for(plan_of(action_for(settings), settings)));
        const int64_t now = base::steady_millis();
        if (work.again_at == 0) {
            work.again_at = now + work.pause_ms;
            work.pause_ms = std::min(work.pause_ms * 2, kLongestPauseMs);
        }
        if (now < work.again_at) return false;
        work.again_at = 0;
        return true;
    }

    AppState& state_;
    Settled settled_;
    fs::path folder_;
    uint64_t generation_;
    std::map<fs::path, Work> open_;
    Products products_;
    bool is_first_ = true;  // until the folder could be read
    bool told_ = false;
};

void start_watcher(AppState& state, bool goes_on) {
    std::lock_guard lock(list_mutex);                     // an earlier watcher may be looking just now
    if (goes_on && state.watcher_generation > 0) return;  // the user was quicker than the start
    uint64_t generation = ++state.watcher_generation;
    base::Json settings = config::load();
    auto watch = config::watch_settings(settings);
    if (!watch.enabled || watch.folder.empty()) {
        // Settings that can't be read now may name the folder again.
        if (!config::is_damaged()) base::remove_quietly(Settled::file());
        return;
    }
    auto settled = Settled::read(watch.folder);
    if (!settled) {
        settled = Settled{.folder = watch.folder};
        // Earlier versions kept only the moment. A folder made since then was copied, to a new computer say.
        const base::Json* until = config::find(settings, "watch.seen_until");
        if (goes_on && until && until->is_number_integer() &&
            !was_made_after(watch.folder, until->get<int64_t>()))
            settled->seen_until = until->get<int64_t>();
    }
    auto started = base::spawn_detached("kv-watch", [&state, settled = std::move(*settled), generation] {
        Watcher(state, settled, generation).run();
    });
    if (!started) base::log_error("слежка не началась: {}", started.error().text);
}

}  // namespace

void watch_restart(AppState& state) {
    start_watcher(state, false);
}
void watch_from_last_time(AppState& state) {
    start_watcher(state, true);
}
void stop_watching(AppState& state) {
    ++state.watcher_generation;
}

void note_own_output(const fs::path& file) {
    std::lock_guard lock(outputs_mutex);
    own_outputs.insert(file);
}

bool is_own_output(const fs::path& file) {
    std::lock_guard lock(outputs_mutex);
    return own_outputs.contains(file);
}

}  // namespace pipeline
