#include <unistd.h>

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"
#include "record_files/side_files.h"

namespace record_files {

namespace {

fs::path place_file() {
    return config::data_dir() / "data-folder.txt";
}

void note_place(const std::string& place) {
    if (auto written = base::write_atomic(place_file(), place); !written)
        base::log_warn("папка данных не записана: {}", written.error().text);
}

// "" for a cut path, as a crash of the computer leaves it: every other one could lie below that.
std::string if_whole(const fs::path& place) {
    return place.filename() == config::data_dir().filename() ? place.native() : "";
}

// With another computer or user name the whole home folder has moved, if there was one. The answers are the
// two folders that stand for each other.
std::pair<std::string, std::string> widest_move(const fs::path& from, const fs::path& to) {
    const auto home_of = [](const fs::path& data) { return data.parent_path().parent_path().parent_path(); };
    const fs::path before = home_of(from);
    if (!before.has_relative_path()) return {base::path_text(from), base::path_text(to)};
    const std::string now = base::path_text(home_of(to));
    return {base::path_text(before), now == "/" ? "" : now};
}

// One tells that speaks of another place, though its sound or copy lies here as it did there: the data, or
// the last part of it, has come. A sync program may bring another computer's records alone: that one would
// take them back, and so on at each start. The names of their files may be those of ours.
std::string place_in_records() {
    constexpr size_t kMostNew = 200;  // when more have come, the next start asks the others
    const Entries records = known_records(HistoryLock(), kMostNew);
    std::unordered_map<std::string, bool> folders;  // that answer; of a silent disk only one is waited for
    bool is_silent = false;
    const auto is_there = [&](const fs::path& file) {
        const auto [folder, is_new] = folders.try_emplace(file.parent_path().native(), false);
        if (is_new && !is_silent) is_silent = !(folder->second = base::disk_answers(file));
        return folder->second && base::is_regular_file(file);
    };
    std::unordered_set<std::string_view> ours;
    for (const Entry& entry : *records) ours.insert({entry.key, entry.copy});
    for (const Entry& entry : *records) {
        const std::string place = if_whole(fs::path(entry.copy).parent_path().parent_path());
        if (place.empty() || place == config::data_dir()) continue;
        const auto [from, to] = widest_move(place, config::data_dir());
        for (const auto& [path, source] : {std::pair(entry.copy, std::string()), {entry.key, entry.source}}) {
            const std::string now = to + path.substr(std::min(from.size(), path.size()));
            if (path.starts_with(from + '/') && !ours.contains(now) && is_there(now) &&
                (source.empty() || source.starts_with(fmt::format("{}:", base::size_of(now)))))
                return place;
        }
    }
    return "";
}

// The data folder that the records speak of; "" before the first start. The note may be of the program's
// first start here, and the old data was put in after that. Nobody does so months later.
std::string known_place() {
    constexpr std::chrono::days kToMoveIn{180};  // one version made the note of a move 90 days older
    const std::string noted = if_whole(base::read_file(place_file()).value_or(""));
    const bool is_new =
        noted == base::path_text(config::data_dir()) && base::age_of(place_file()) < kToMoveIn;
    const fs::path told = noted.empty() || is_new ? place_in_records() : "";
    return told.empty() || told == config::data_dir() ? noted : told.native();
}

// From above: of a disk that doesn't answer only the first folder is waited for.
bool answers(const fs::path& path) {
    return !path.has_relative_path() ||
           (answers(path.parent_path()) && base::disk_answers(path / "", base::kToWakeUp));
}

// The same path below the other folder, unless only the old one has it: somebody may still live there, or
// only a part was copied. Recorders use names again, so another file of that name isn't it. In a folder where
// we may not write nothing of ours can come, and what comes is somebody else's.
std::string followed(const std::string& path, const std::string& from, const std::string& to) {
    const fs::path now = to + path.substr(from.size());
    if (!base::is_folder(from) || base::lies_in(now, config::data_dir())) return now;
    if (!answers(path)) return path;
    std::error_code closed;
    if (!fs::exists(path, closed) || (base::is_folder(path) && ::access(path.c_str(), W_OK) != 0)) return now;
    const bool is_here = answers(now) && fs::exists(now, closed) && base::size_of(now) == base::size_of(path);
    return is_here ? now.native() : path;
}

void follow(Json& value, const std::string& from, const std::string& to) {
    if (value.is_structured())
        for (Json& member : value) follow(member, from, to);
    else if (value.is_string() && value.get_ref<const std::string&>().starts_with(from + '/'))
        value = followed(value.get_ref<const std::string&>(), from, to);
}

base::Result<> follow_file(const fs::path& file, const std::string& from, const std::string& to) {
    const Json before = read_json_or_none(file).value_or(Json());
    Json now = before;
    follow(now, from, to);
    return now == before ? base::Result<>() : base::write_atomic(file, base::json_text(now));
}

// The chosen folders, what is settled in the watched one, as else all that lies there would be new, the sound
// effects of new recordings, and where a killed run has left unfinished work. False when something couldn't
// be written.
bool follow_settings(const std::string& from, const std::string& to) {
    const Json before = config::load();
    Json settings = before;
    follow(settings, from, to);
    base::Result<> written = settings == before ? base::Result<>() : config::save(settings);
    const fs::path data = config::data_dir();
    for (const fs::path& file :
         {data / "watched.json", data / "queue.json", data / "compressing.json", defaults_file_path()})
        if (written) written = follow_file(file, from, to);
    for (const fs::path& note : base::entries_of(data / "unfinished"))
        if (auto place = base::read_file(note).value_or(""); written && place.starts_with(from + '/'))
            written = base::write_atomic(note, followed(place, from, to));
    if (!written) base::log_warn("настройки не переехали: {}", written.error().text);
    return written.has_value();
}

bool follow_record(const HistoryLock& lock, const Entries& records, const Entry& entry,
                   const std::string& from, const std::string& to, bool& all_written) {
    const fs::path file = history_dir() / entry.file;
    auto record = read_json_or_none(file);
    if (!record) return false;
    Json moved = *record;
    follow(moved, from, to);
    std::string key = base::json_string(moved, "key");
    const bool is_heard_anew = key != entry.key && find_entry(records, key);
    if (is_heard_anew) moved["key"] = moved["file"] = key = entry.key;  // the copies are the other one's, too
    for (const char* member : {"app_md", "saved_md"})
        if (const std::string copy = base::json_string(*record, member); !copy.empty() && !is_heard_anew)
            follow_copy(copy, base::json_string(moved, member));
    if (key != entry.key) {
        keep_copies(moved, entry.key);
        move_notes(imported_anchor(entry.key), imported_anchor(key));
        move_words(entry.key, key);
    }
    const fs::path anchor = in_calls_folder(key) ? fs::path(key) : imported_anchor(key);
    auto written = follow_file(companion_path(anchor, kExports), from, to);
    if (written) written = follow_file(companion_path(anchor, kProject), from, to);
    if (written && moved != *record) {
        // Its time stays: a sync program must not prefer it to what is corrected on another computer.
        std::error_code ignored;
        const auto time = fs::last_write_time(file, ignored);
        written = write_history_file(lock, file, moved);
        if (written) fs::last_write_time(file, time + std::chrono::milliseconds(1), ignored);
    }
    if (!written) base::log_warn("история: {}", written.error().text);
    all_written &= written.has_value();
    return written && moved != *record;
}

}  // namespace

bool data_folder_moved() {
    return known_place() != base::path_text(config::data_dir());
}

void follow_data_folder(const std::function<void(double)>& progress) {
    const std::string place = known_place(), to = base::path_text(config::data_dir());
    if (place == to) return;
    std::string reached = to;
    if (!place.empty()) {
        note_place(place);  // after a kill the next start does the rest
        HistoryLock lock;
        const Entries records = known_records(lock);
        const auto [from, now] = widest_move(place, config::data_dir());
        size_t seen = 0;
        bool all_written = true;
        const auto count = std::ranges::count_if(*records, [&](const Entry& entry) {
            if (progress && seen++ % 100 == 0)
                progress(static_cast<double>(seen) / static_cast<double>(records->size()));
            return follow_record(lock, records, entry, from, now, all_written);
        });
        all_written &= follow_settings(from, now);
        base::log_info("история: данные переехали из {}, записей исправлено: {}", from, count);
        if (!all_written) reached = place;  // the disk is full, say: the next start does the rest
    }
    note_place(reached);
}

}  // namespace record_files
