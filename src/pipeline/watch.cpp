#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "pipeline/compress.h"
#include "pipeline/record.h"
#include "record_files/exports.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

constexpr int64_t kLookEveryMs = 2000;
constexpr int64_t kStillForMs = 5000;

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

// Which folder stands under a name: after a move or when a drive is plugged in it is another one.
std::pair<dev_t, ino_t> identity_of(const fs::path& folder) {
    struct stat status {};
    ::stat(folder.c_str(), &status);
    return {status.st_dev, status.st_ino};
}

// The system refuses a read lease while somebody has the file open for writing. Where it knows no leases, or
// the file is somebody else's, that can't be told.
bool is_being_written(const fs::path& file) {
    base::Fd opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!opened) return false;
    ::fcntl(opened.get(), F_SETSIG, SIGURG);  // sent if somebody opens it for writing now; it does nothing
    if (::fcntl(opened.get(), F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    ::fcntl(opened.get(), F_SETLEASE, F_UNLCK);
    return false;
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

// Looks after one folder until another watcher takes over.
class Watcher {
public:
    Watcher(AppState& state, fs::path folder, uint64_t generation, std::optional<int64_t> seen_until)
        : state_(state), folder_(std::move(folder)), generation_(generation), seen_until_(seen_until) {}

    void run() {
        while (state_.watcher_generation == generation_ && !shell::EXITING) {
            look();
            base::sleep_ms(kLookEveryMs);
        }
    }

private:
    struct Arrival {
        Seen seen;
        int64_t still_since = 0;
        const char* source = "watch";
    };

    void look() {
        const base::Json settings = config::load();
        const int64_t now = base::unix_seconds();
        const auto identity = identity_of(folder_);
        std::map<fs::path, Seen> found;
        std::error_code problem;
        for (fs::directory_iterator file(folder_, problem), end; !problem && file != end;
             file.increment(problem))
            if (shell::is_supported_media(file->path()) && !has_name_of_ours(file->path(), settings))
                if (auto seen = look_at(file->path())) found[file->path()] = *seen;
        if (problem && !told_) base::log_warn("слежка: папка недоступна: {}", base::path_text(folder_));
        told_ = bool(problem);
        if (problem) return;
        if (identity != identity_ && !knows_any_of(found)) is_first_ = true;  // not all that it holds is new
        identity_ = identity;

        std::set<fs::path> open;  // neither done nor given up
        std::map<fs::path, Arrival> arriving;
        for (const auto& [file, seen] : found) {
            if (is_old(seen)) done_[file] = seen;
            if (auto done = done_.find(file); done == done_.end() || done->second != seen) {
                Arrival arrival = arrival_of(file, seen);
                // One that has grown during its job waits for the job's end.
                if (is_complete(file, arrival) && !state_.queue.holds(file))
                    take(file, arrival, settings);
                else
                    arriving[file] = arrival;
            }
            if (arriving.contains(file) || state_.queue.holds(file)) open.insert(file);
        }
        arriving_ = std::move(arriving);
        if (is_first_ || open != open_) store_progress(open, found, is_first_ ? now : now - 1);
        open_ = std::move(open);
        is_first_ = false;
        // An empty folder may be where a drive is about to be mounted.
        if (!found.empty() || !seen_until_) seen_until_ = now - 1;
    }

    bool knows_any_of(const std::map<fs::path, Seen>& found) const {
        return std::ranges::any_of(found, [&](const auto& file) {
            auto done = done_.find(file.first);
            return done != done_.end() && done->second == file.second;
        });
    }

    // What lay there when the watch began, or was dealt with by the last run of the program.
    bool is_old(const Seen& seen) const {
        return is_first_ && (!seen_until_ || seen.arrived <= *seen_until_);
    }

    Arrival arrival_of(const fs::path& file, const Seen& seen) const {
        auto before = arriving_.find(file);
        if (before == arriving_.end())
            return {seen, base::steady_millis(), is_first_ ? "watch-catchup" : "watch"};
        if (before->second.seen == seen) return before->second;
        return {seen, base::steady_millis(), before->second.source};
    }

    static bool is_complete(const fs::path& file, const Arrival& arrival) {
        return arrival.seen.stamp.size > 0 && base::steady_millis() - arrival.still_since >= kStillForMs &&
               !is_being_written(file);
    }

    void take(const fs::path& file, const Arrival& arrival, const base::Json& settings) {
        done_[file] = arrival.seen;
        auto record = record_files::load_transcript(file.native());
        bool is_done = record && is_made_from(*record, arrival.seen.stamp)
                                     .value_or(base::json_int(*record, "created_at") >= arrival.seen.arrived);
        if (!is_done && !is_own_output(file) && !products_.contains(file))
            enqueue_job(state_, file, action_for(settings), arrival.source);
    }

    // A quit loses no work: the next start looks at everything that came later than this moment.
    static void store_progress(const std::set<fs::path>& open, const std::map<fs::path, Seen>& found,
                               int64_t moment) {
        for (const fs::path& file : open) moment = std::min(moment, found.at(file).arrived - 1);
        auto stored =
            config::change([&](base::Json& settings) { config::set(settings, "watch.seen_until", moment); });
        if (!stored) base::log_warn("слежка: {}", stored.error().text);
    }

    AppState& state_;
    fs::path folder_;
    uint64_t generation_;
    std::optional<int64_t> seen_until_;  // for a first look; nothing: all that is there was always there
    std::map<fs::path, Seen> done_;      // queued or passed over in this state
    std::map<fs::path, Arrival> arriving_;
    std::set<fs::path> open_;
    std::pair<dev_t, ino_t> identity_;  // of the folder, as it was last read
    Products products_;
    bool is_first_ = true;  // until the folder could be read
    bool told_ = false;
};

void start_watcher(AppState& state, bool goes_on) {
    uint64_t generation = ++state.watcher_generation;
    base::Json settings = config::load();
    auto watch = config::watch_settings(settings);
    if (!watch.enabled || watch.folder.empty()) return;
    const base::Json* until = config::find(settings, "watch.seen_until");
    std::optional<int64_t> seen_until;
    if (goes_on && until && until->is_number_integer()) seen_until = until->get<int64_t>();
    auto started = base::spawn_detached("kv-watch", [&state, folder = watch.folder, generation, seen_until] {
        Watcher(state, folder, generation, seen_until).run();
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
