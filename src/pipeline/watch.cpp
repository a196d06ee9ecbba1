#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "models/models.h"
#include "pipeline/arriving.h"
#include "pipeline/compress.h"
#include "pipeline/file_match.h"
#include "pipeline/job.h"
#include "record_files/exports.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

constexpr int64_t kLookEveryMs = 2000;
constexpr int64_t kStillForMs = 5000;
constexpr int64_t kFirstPauseMs = 2 * 60'000,
                  kLongestPauseMs = 60 * 60'000;  // before a failed job is tried again
constexpr int64_t kAwaitedForSeconds = 30 * 24 * 60 * 60;

std::mutex list_mutex;  // of "watched.json"
std::mutex outputs_mutex;
std::set<fs::path> own_outputs;

// When the file came, in Unix seconds. One that was copied or moved in keeps its modification time, which may
// also lie in the future; that of its last status change is the system's own.
int64_t arrival_of(const fs::path& file) {
    struct stat status {};
    ::stat(file.c_str(), &status);
    return status.st_ctim.tv_sec;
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

// When it was made. The next folder may get the number of one that was deleted. 0 where that can't be told,
// and for a whole drive: some say there when it was plugged in.
int64_t birth_of(const fs::path& folder) {
    struct statx status {};
    ::statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &status);
    if (status.stx_attributes & STATX_ATTR_MOUNT_ROOT) return 0;
    return status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec;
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
    struct File {
        std::string stamp;  // after a plus when only its job has begun: that tells that the folder is known
        std::string mark;   // of what it holds; "" until that was read
        bool operator==(const File&) const = default;
    };
    static constexpr char kBegun = '+';

    // What lay in the folder before it was made anew. A sync program may bring that back, file by file.
    struct Awaited {
        std::string mark;
        int64_t since = 0;
        bool operator==(const Awaited&) const = default;
    };

    std::string folder;
    std::string place;                  // what stands under that name
    int64_t birth = 0;                  // likewise
    std::optional<int64_t> seen_until;  // when something was last seen there
    std::map<std::string, File> files;  // by name, as is the next
    std::map<std::string, Awaited> awaited;

    static fs::path file() { return config::data_dir() / "watched.json"; }

    static Settled read(const std::string& folder) {
        Settled settled{.folder = folder};
        const base::Json stored = record_files::read_json_or_none(file()).value_or(base::Json());
        if (base::json_string(stored, "folder") != folder) return settled;
        settled.place = base::json_string(stored, "place");
        settled.birth = base::json_int(stored, "birth");
        settled.seen_until = base::json_int(stored, "seen_until");
        for (const auto& [name, state] : base::json_member(stored, "files").items()) {
            const std::string text = state.is_string() ? state.get<std::string>() : "";
            const size_t end = std::min(text.find(' '), text.size());
            settled.files[name] = {text.substr(0, end), text.substr(std::min(end + 1, text.size()))};
        }
        for (const auto& [name, file] : base::json_member(stored, "awaited").items())
            settled.awaited[name] = {base::json_string(file, "mark"), base::json_int(file, "since")};
        return settled;
    }
    base::Result<> write() const {
        base::Json list = base::Json::object(), missing = base::Json::object();
        for (const auto& [name, file] : files)
            list[name] = file.mark.empty() ? file.stamp : file.stamp + ' ' + file.mark;
        for (const auto& [name, file] : awaited) missing[name] = {{"mark", file.mark}, {"since", file.since}};
        const base::Json document = {{"folder", folder}, {"place", place},
                                     {"birth", birth},   {"seen_until", seen_until.value_or(0)},
                                     {"files", list},    {"awaited", missing}};
        return base::write_atomic(file(), base::json_text(document));
    }
    bool tells_the_same_as(const Settled& other) const {
        return place == other.place && birth == other.birth && files == other.files &&
               awaited == other.awaited;
    }

    File find(const fs::path& path) const {
        auto known = files.find(base::file_name(path));
        return known != files.end() ? known->second : File();
    }
    void note(const fs::path& path, File file) { files[base::file_name(path)] = std::move(file); }
    bool awaits(const std::string& mark) const {
        return !mark.empty() &&
               std::ranges::any_of(awaited, [&](const auto& file) { return file.second.mark == mark; });
    }
    // Who has deleted a record doesn't want it back when he renames its file.
    bool had_other_name(const std::string& stamp) const {
        return std::ranges::any_of(files, [&](const auto& known) {
            return known.second.stamp == stamp && !base::is_regular_file(fs::path(folder) / known.first);
        });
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
        base::FileStamp stamp;
        int64_t still_since = 0;
        const char* source = "watch";
        bool was_settled = false;  // under another name
        bool queued = false;
        bool lacks_models = false;
        int64_t pause_ms = kFirstPauseMs, again_at = 0;
    };
    using Found = std::map<fs::path, base::FileStamp>;

    void look() {
        const base::Json settings = config::load();
        const std::string place = place_of(folder_);
        const int64_t birth = birth_of(folder_);
        const std::optional<Found> found = find_files(settings);
        if (!found || place_of(folder_) != place) return;  // a drive comes or goes just now
        if (place != settled_.place) {
            // An empty folder may be where a drive is about to be mounted.
            if (found->empty() && settled_.seen_until) return settled_.place.clear(), open_.clear();
            meet(*found, place);
        }
        if (birth != settled_.birth) await_missing(*found, birth);
        work_off(*found, settings);
        if (!found->empty() || !settled_.seen_until) settled_.seen_until = base::unix_seconds() - 1;
        forget_missing(*found);
        write_list();
        is_first_ = false;
    }

    // What a full disk refuses the next look tries again.
    void write_list() {
        std::lock_guard lock(list_mutex);
        if (state_.watcher_generation != generation_ || settled_.tells_the_same_as(written_)) return;
        const auto written = settled_.write();
        if (written)
            written_ = settled_;
        else if (!is_refused_)
            base::log_warn("слежка: {}", written.error().text);
        is_refused_ = !written;
    }

    // Nothing while the folder can't be read.
    std::optional<Found> find_files(const base::Json& settings) {
        Found found;
        std::error_code problem;
        const base::Fd folder = base::find(folder_);
        for (fs::directory_iterator entry(base::path_of(folder), problem), end; !problem && entry != end;
             entry.increment(problem)) {
            const fs::path file = folder_ / entry->path().filename();
            if (shell::is_supported_media(file) && !has_name_of_ours(file, settings))
                if (auto stamp = base::file_stamp(file)) found[file] = *stamp;
        }
        if (problem && !told_) base::log_warn("слежка: папка недоступна: {}", base::path_text(folder_));
        told_ = bool(problem);
        return problem ? std::nullopt : std::optional(std::move(found));
    }

    // Does the next step for each file that isn't settled.
    void work_off(const Found& found, const base::Json& settings) {
        std::map<fs::path, Work> open;
        const int64_t end = base::steady_millis() + kLookEveryMs;  // of reading marks: the next look goes on
        for (const auto& [file, stamp] : found) {
            const Settled::File known = settled_.find(file);
            if (known.stamp == stamp_text(stamp)) {
                state_.ends.take(file);  // tells nothing of what will have this name next
                if (known.mark.empty() && base::steady_millis() < end) settle(file, stamp);
                continue;
            }
            Work work = work_on(file, stamp);
            if (!is_open(file, work, settings)) {
                settle(file, stamp);
                continue;
            }
            if (work.queued) settled_.note(file, {Settled::kBegun + stamp_text(stamp), ""});
            open[file] = work;
        }
        open_ = std::move(open);
    }

    void settle(const fs::path& file, const base::FileStamp& stamp) {
        std::string mark = mark_of(file, stamp.size);
        if (base::file_stamp(file) != stamp) mark.clear();  // it may be that of what has come since the look
        settled_.note(file, {stamp_text(stamp), std::move(mark)});
        settled_.awaited.erase(base::file_name(file));
    }

    static std::set<std::string> names_of(const Found& found) {
        std::set<std::string> names;
        for (const auto& [file, stamp] : found) names.insert(base::file_name(file));
        return names;
    }

    void await_missing(const Found& found, int64_t birth) {
        const std::set<std::string> names = names_of(found);
        for (const auto& [name, file] : settled_.files)
            if (!file.mark.empty() && !names.contains(name))
                settled_.awaited[name] = {file.mark, base::unix_seconds()};
        settled_.birth = birth;
    }

    // Who takes the whole folder away deletes its files first: while they become fewer, none is forgotten.
    void forget_missing(const Found& found) {
        if (found.size() < std::exchange(last_count_, found.size())) return;
        const std::set<std::string> names = names_of(found);
        std::erase_if(settled_.files, [&](const auto& file) { return !names.contains(file.first); });
        std::erase_if(settled_.awaited, [](const auto& file) {
            return base::unix_seconds() - file.second.since > kAwaitedForSeconds;
        });
        // Who calls a file off that has gone says nothing of the next one with its name.
        for (const auto& [name, end] : state_.ends.all()) {
            const bool settles = *end == JobEnd::called_off || *end == JobEnd::deleted;
            const fs::path file = name;
            if (settles && folder_ / file.filename() == file && !base::is_regular_file(file))
                state_.ends.take(name);
        }
    }

    // The first look at a folder, at a drive that was plugged in, or at what has taken the folder's name.
    // Unless it is known, only what has come since the last look is new.
    void meet(const Found& found, const std::string& place) {
        const bool is_known = std::ranges::any_of(found, [&](const auto& file) {
            const std::string stamp = stamp_text(file.second), known = settled_.find(file.first).stamp;
            return known == stamp || known == Settled::kBegun + stamp ||
                   holds_the_same(file.first, file.second);
        });
        for (const auto& [file, stamp] : found)
            if (!is_known && (!settled_.seen_until || arrival_of(file) <= *settled_.seen_until))
                settled_.note(file, {stamp_text(stamp), ""});
        settled_.place = place;
    }

    // Copying, to a new computer say, and other clocks change a file's time.
    bool holds_the_same(const fs::path& file, const base::FileStamp& stamp) const {
        const std::string mark = settled_.find(file).mark;
        return !mark.empty() && mark == mark_of(file, stamp.size);
    }

    Work work_on(const fs::path& file, const base::FileStamp& stamp) const {
        auto before = open_.find(file);
        if (before != open_.end() && before->second.stamp == stamp) return before->second;
        const char* source = before != open_.end() ? before->second.source
                             : is_first_           ? "watch-catchup"
                                                   : "watch";
        return {.stamp = stamp,
                .still_since = state_.clock->millis(),
                .source = source,
                .was_settled = settled_.had_other_name(stamp_text(stamp))};
    }

    // Does the next step for the file; false when it is settled.
    bool is_open(const fs::path& file, Work& work, const base::Json& settings) {
        // One that has grown during its job waits for the job's end.
        if (state_.queue.holds(file)) return true;
        // What was refused may be whole by now. What stands in the queue's list waits for the user.
        if (!work.queued && !state_.unfinished.find_outside(file)) state_.held.drop_refusal(file);
        if (state_.held.contains(file)) return true;
        if (!work.queued && !is_complete(file, work)) return true;
        if (const auto end = state_.ends.get(file)) {
            work.lacks_models = *end == JobEnd::lacks_models;
            if (!work.lacks_models) state_.ends.take(file);  // else it may still be called off
            if (*end == JobEnd::called_off || *end == JobEnd::deleted) return false;
            // The queue may have gone on with it from the last run.
            work.queued |= settled_.find(file).stamp == Settled::kBegun + stamp_text(work.stamp);
            if (work.queued && (*end == JobEnd::done || *end == JobEnd::failed)) return false;
        }
        // One whose name isn't UTF-8 is told once: nothing can be done for it until it has another.
        if (work.queued && (!base::is_utf8(file.native()) || !may_try_again(work, settings))) return true;
        if (needs_no_job(file, work) || is_version_of_copy(file, settings)) return false;
        work.queued = true;
        work.lacks_models = false;
        state_.ends.take(file);
        work.again_at = 0;
        enqueue_job(state_, file, action_for(settings), work.source);
        return true;
    }

    bool is_complete(const fs::path& file, const Work& work) const {
        return work.stamp.size > 0 && state_.clock->millis() - work.still_since >= kStillForMs &&
               !is_being_written(file).value_or(false);
    }

    // The pause begins when the file has left the queue: how its job ended is told a moment later.
    bool may_try_again(Work& work, const base::Json& settings) const {
        if (work.lacks_models)
            return models::components_ready(components_for(plan_of(action_for(settings), settings)));
        const int64_t now = state_.clock->millis();
        if (work.again_at == 0) {
            work.again_at = now + work.pause_ms;
            work.pause_ms = std::min(work.pause_ms * 2, kLongestPauseMs);
        }
        return now >= work.again_at;
    }

    bool needs_no_job(const fs::path& file, const Work& work) {
        return is_own_output(file) || products_.contains(file) ||
               find_own_record(state_, file).value_or(false) || work.was_settled ||
               holds_the_same(file, work.stamp) || settled_.awaits(mark_of(file, work.stamp.size));
    }

    // When two computers make a smaller copy of one video, a sync program keeps both, and gives the second a
    // name of its own making: "name_compressed (conflicted copy …)", "name_compressed.sync-conflict-…". What
    // the user has cut from one is no such copy.
    bool is_version_of_copy(const fs::path& file, const base::Json& settings) const {
        const std::string stem = file.stem(), suffix = suffix_of_copies(settings);
        const size_t begin = stem.rfind(suffix);
        if (begin == std::string::npos || file.extension() != ".mp4") return false;
        const fs::path copy = folder_ / (stem.substr(0, begin + suffix.size()) + ".mp4");
        if (!base::is_regular_file(copy)) return false;
        const auto seconds = ffmpeg::ffprobe_duration(file), wanted = ffmpeg::ffprobe_duration(copy);
        return seconds && wanted && std::abs(*seconds - *wanted) < 1;
    }

    AppState& state_;
    Settled settled_;
    Settled written_ = settled_;  // what the disk has of it
    fs::path folder_;
    uint64_t generation_;
    std::map<fs::path, Work> open_;
    size_t last_count_ = 0;  // of the files found
    Products products_;
    bool is_first_ = true;  // until the folder could be read
    bool told_ = false, is_refused_ = false;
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
    auto started =
        base::spawn_detached("kv-watch", [&state, settled = Settled::read(watch.folder), generation] {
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
