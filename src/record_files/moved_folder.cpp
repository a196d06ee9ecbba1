#include <set>
#include <unordered_map>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "record_files/index.h"
#include "record_files/remains.h"
#include "record_files/side_files.h"

namespace record_files {

namespace {

constexpr size_t kShownAtStart = 400;  // records; a page has hardly loaded more

fs::path place_file() {
    return config::data_dir() / "data-folder.txt";
}

// The other data folder in which a recording was made whose sound lies in ours.
std::optional<fs::path> place_of_recording(const Entry& record) {
    const fs::path key = record.key, folder = key.parent_path();
    if (!record.kinds.starts_with("call") || folder == calls_dir() ||
        folder.filename() != calls_dir().filename() || !base::is_regular_file(calls_dir() / key.filename()))
        return std::nullopt;
    return folder.parent_path();
}

// The data folder in which our own copy of the record's text was written.
std::optional<fs::path> place_of_copy(const Entry& record) {
    const auto stored = read_json_or_none(history_dir() / record.file);
    const fs::path copy = stored ? base::json_string(*stored, "app_md") : "", folder = copy.parent_path();
    if (folder.filename() != transcript_copies_dir().filename() ||
        !base::is_regular_file(transcript_copies_dir() / copy.filename()))
        return std::nullopt;
    return folder.parent_path();
}

// The data folder that the records speak of. Before that was written down, only what lies in it tells: the
// sound of recordings and our own copies.
std::optional<fs::path> earlier_place(const Entries& records) {
    // Every path would lie below an empty or cut one, as a crash of the computer leaves it.
    if (const fs::path known = base::read_file(place_file()).value_or("");
        known.filename() == config::data_dir().filename())
        return known;
    for (const Entry& record : *records)
        if (auto place = place_of_recording(record)) return place;
    for (const Entry& record : *records)
        if (auto place = place_of_copy(record)) return place;
    return std::nullopt;
}

// Every path below the folder as a path below the other.
void follow(Json& value, const std::string& from, const std::string& to) {
    if (value.is_structured())
        for (Json& member : value) follow(member, from, to);
    else if (value.is_string() && value.get_ref<const std::string&>().starts_with(from + '/'))
        value = to + value.get_ref<const std::string&>().substr(from.size());
}

// With another computer or user name the whole home folder has moved, unless the old one is still there. The
// answers are the two folders that stand for each other.
std::pair<std::string, std::string> widest_move(const fs::path& from, const fs::path& to) {
    const auto home_of = [](const fs::path& data) { return data.parent_path().parent_path().parent_path(); };
    const fs::path before = home_of(from);
    if (before.empty() || base::is_folder(before)) return {base::path_text(from), base::path_text(to)};
    return {base::path_text(before), base::path_text(home_of(to))};
}

base::Result<> follow_file(const fs::path& file, const std::string& from, const std::string& to) {
    const Json before = read_json_or_none(file).value_or(Json());
    Json now = before;
    follow(now, from, to);
    return now == before ? base::Result<>() : base::write_atomic(file, base::json_text(now));
}

// The chosen folders, and what is settled in the watched one: else all that lies there would be new. False
// when something couldn't be written.
bool follow_settings(const std::string& from, const std::string& to) {
    const Json before = config::load();
    Json settings = before;
    follow(settings, from, to);
    base::Result<> written = settings == before ? base::Result<>() : config::save(settings);
    for (const char* name : {"watched.json", "queue.json", "compressing.json"})
        if (written) written = follow_file(config::data_dir() / name, from, to);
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
    const std::string key = base::json_string(moved, "key");
    if (moved == *record || (key != entry.key && find_entry(records, key))) return false;
    for (const char* member : {"app_md", "saved_md"})
        if (const std::string copy = base::json_string(*record, member); !copy.empty())
            follow_copy(copy, base::json_string(moved, member));
    if (key != entry.key) move_notes(imported_anchor(entry.key), imported_anchor(key));
    auto written =
        in_calls_folder(key) ? follow_file(companion_path(key, kExports), from, to) : base::Result<>();
    if (written) written = write_history_file(lock, file, moved);
    if (!written) base::log_warn("история: {}", written.error().text);
    all_written &= written.has_value();
    return written.has_value();
}

// Whether the file under the record's path is as long as the one it was made from.
bool may_be_source(const Entry& record) {
    const auto file = base::file_stamp(record.key);
    return file && record.source.starts_with(fmt::format("{}:", file->size));
}

}  // namespace

bool data_folder_moved() {
    return base::read_file(place_file()).value_or("") != base::path_text(config::data_dir());
}

void follow_data_folder(const std::function<void(double)>& progress) {
    if (!data_folder_moved()) return;
    const std::string to = base::path_text(config::data_dir());
    std::string reached = to;
    HistoryLock lock;
    const Entries records = known_records(lock);
    if (auto place = earlier_place(records); place && *place != config::data_dir()) {
        const auto [from, now] = widest_move(*place, config::data_dir());
        size_t seen = 0;
        bool all_written = true;
        const auto count = std::ranges::count_if(*records, [&](const Entry& entry) {
            if (progress && seen++ % 100 == 0)
                progress(static_cast<double>(seen) / static_cast<double>(records->size()));
            return follow_record(lock, records, entry, from, now, all_written);
        });
        hand_over_copies(from, now);
        all_written &= follow_settings(from, now);
        base::log_info("история: данные переехали из {}, записей исправлено: {}", from, count);
        if (!all_written)
            reached = base::path_text(*place);  // the disk is full, say: the next start does the rest
    }
    if (auto written = base::write_atomic(place_file(), reached); !written)
        base::log_warn("папка данных не записана: {}", written.error().text);
}

std::vector<Json> take_in_copied_records() {
    std::vector<std::string> taken;
    std::set<std::pair<std::string, std::string>> moves;
    const Entries records = known_records(HistoryLock());
    std::unordered_map<std::string_view, const Entry*> by_key;
    for (const Entry& entry : *records) {
        if (const auto place = place_of_recording(entry); place && !base::is_regular_file(entry.key))
            moves.insert(widest_move(*place, config::data_dir()));
        const Entry*& holder = by_key.emplace(entry.key, &entry).first->second;
        const Entry* other = &entry;
        if (other->source.empty() || holder->source.empty() || other->source == holder->source) continue;
        if (may_be_source(*other) && !may_be_source(*holder)) std::swap(holder, other);
        if (leave_path(*other)) taken.push_back(other->file);
    }
    for (const auto& [from, to] : moves)
        for (const Entry& entry : *records)
            if (bool written = true; entry.key.starts_with(from + '/') &&
                                     follow_record(HistoryLock(), records, entry, from, to, written))
                taken.push_back(entry.file);
    if (!taken.empty()) base::log_info("история: из другой папки данных принято записей: {}", taken.size());
    std::vector<Json> newest;
    for (const std::string& id : taken)
        if (auto record = newest.size() < kShownAtStart ? load_transcript(id) : std::nullopt)
            newest.push_back(std::move(*record));
    return newest;
}

}  // namespace record_files
