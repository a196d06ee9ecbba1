#include <algorithm>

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

// The data folder that the records speak of; "" before the first start. Every path could lie below a cut one,
// as a crash of the computer leaves it.
std::string known_place() {
    const fs::path place = base::read_file(place_file()).value_or("");
    return place.filename() == config::data_dir().filename() ? place.native() : "";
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
            written = base::write_atomic(note, to + place.substr(from.size()));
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
    if (key != entry.key && find_entry(records, key)) return false;
    for (const char* member : {"app_md", "saved_md"})
        if (const std::string copy = base::json_string(*record, member); !copy.empty())
            follow_copy(copy, base::json_string(moved, member));
    if (key != entry.key) {
        keep_copies(moved, entry.key);
        move_notes(imported_anchor(entry.key), imported_anchor(key));
        move_words(entry.key, key);
    }
    const fs::path anchor = entry.kinds.starts_with("call") ? fs::path(key) : imported_anchor(key);
    base::Result<> written;
    for (std::string_view list : {kExports, kProject})
        if (written) written = follow_file(companion_path(anchor, list), from, to);
    if (written && moved != *record) written = write_history_file(lock, file, moved);
    if (!written) base::log_warn("история: {}", written.error().text);
    all_written &= written.has_value();
    return written && moved != *record;
}

}  // namespace

bool data_folder_moved() {
    return known_place() != base::path_text(config::data_dir());
}

void follow_data_folder(const std::function<void(double)>& progress) {
    if (!data_folder_moved()) return;
    const std::string to = base::path_text(config::data_dir());
    std::string reached = to;
    if (const std::string place = known_place(); !place.empty()) {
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
    if (auto written = base::write_atomic(place_file(), reached); !written)
        base::log_warn("папка данных не записана: {}", written.error().text);
}

}  // namespace record_files
