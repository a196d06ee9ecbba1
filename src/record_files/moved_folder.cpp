#include <algorithm>
#include <map>
#include <unordered_map>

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

// The data folder has the same place in every home.
fs::path home_of(const fs::path& data) {
    return data.parent_path().parent_path().parent_path();
}

// Its sound lies in the data folder, under a name of its own.
bool is_call(const Entry& record) {
    return record.kinds.starts_with("call");
}

// From one folder to another, whole homes mostly. The old one may still be there: somebody else lives in it,
// or only a part of it was copied.
class Move {
public:
    Move(const fs::path& from, const fs::path& to) : from_(from), to_(to) {}

    bool concerns(const std::string& path) const { return path.starts_with(from_ + '/'); }

    // What only the old folder has stays, and so does what may lie on a disk that doesn't answer. What
    // neither has goes with the folder above.
    fs::path followed(const fs::path& path) {
        if (path == from_) return to_;
        const fs::path now = counterpart(path);
        if (base::lies_in(now, config::data_dir()) || is_there(now)) return now;
        return look_at(path) == Found::missing ? followed(path.parent_path()) / path.filename() : path;
    }

    void follow(Json& value) {
        if (value.is_structured())
            for (Json& member : value) follow(member);
        else if (value.is_string() && concerns(value.get_ref<const std::string&>()))
            value = followed(value.get_ref<const std::string&>()).native();
    }

    base::Result<> follow_file(const fs::path& file) {
        const Json before = read_json_or_none(file).value_or(Json());
        Json now = before;
        follow(now);
        return now == before ? base::Result<>() : base::write_atomic(file, base::json_text(now));
    }

    fs::path counterpart(const fs::path& path) const { return to_ + path.native().substr(from_.size()); }
    bool is_there(const fs::path& path) { return look_at(path) == Found::there; }

private:
    enum class Found { there, missing, silent };

    // From above: of a disk that doesn't answer only the first folder is waited for.
    Found look_at(const fs::path& path) {
        if (!path.has_relative_path()) return Found::there;
        if (const auto known = found_.find(path.native()); known != found_.end()) return known->second;
        Found found = look_at(path.parent_path());
        std::error_code closed;  // what we may not see is of no use to us
        if (found == Found::there && !base::disk_answers(path / "", base::kToWakeUp))
            found = Found::silent;
        else if (found == Found::there && !fs::exists(path, closed))
            found = Found::missing;
        return found_[path.native()] = found;
    }

    const std::string from_, to_;
    std::unordered_map<std::string, Found> found_;
};

// With another computer or user name the whole home folder has moved, if there was one.
Move widest_move(const fs::path& from, const fs::path& to) {
    const fs::path before = home_of(from);
    return before.has_relative_path() ? Move(before, home_of(to)) : Move(from, to);
}

// The chosen folders, what is settled in the watched one, as else all that lies there would be new, the sound
// effects of new recordings, and where a killed run has left unfinished work. False when something couldn't
// be written.
bool follow_settings(Move& move) {
    const Json before = config::load();
    Json settings = before;
    move.follow(settings);
    base::Result<> written = settings == before ? base::Result<>() : config::save(settings);
    const fs::path data = config::data_dir();
    for (const fs::path& file :
         {data / "watched.json", data / "queue.json", data / "compressing.json", defaults_file_path()})
        if (written) written = move.follow_file(file);
    for (const fs::path& note : base::entries_of(data / "unfinished"))
        if (auto place = base::read_file(note).value_or(""); written && move.concerns(place))
            written = base::write_atomic(note, move.followed(place).native());
    if (!written) base::log_warn("настройки не переехали: {}", written.error().text);
    return written.has_value();
}

bool follow_record(const HistoryLock& lock, const Entries& records, const Entry& entry, Move& move,
                   bool& all_written) {
    const fs::path file = history_dir() / entry.file;
    auto record = read_json_or_none(file);
    if (!record) return false;
    Json moved = *record;
    move.follow(moved);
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
    const bool is_ours = fs::path(key).parent_path() == calls_dir();
    const fs::path anchor = is_ours ? fs::path(key) : imported_anchor(key);
    base::Result<> written;
    for (std::string_view list : {kExports, kProject})
        if (written) written = move.follow_file(companion_path(anchor, list));
    if (written && moved != *record) written = write_history_file(lock, file, moved);
    if (!written) base::log_warn("история: {}", written.error().text);
    all_written &= written.has_value();
    return written && moved != *record;
}

// The whole data folder from the place that its note tells. False when something couldn't be written.
bool follow_from(const HistoryLock& lock, const fs::path& place,
                 const std::function<void(double)>& progress) {
    if (progress) progress(0);  // to read all records anew takes a while, too
    const Entries records = known_records(lock);
    Move move = widest_move(place, config::data_dir());
    size_t seen = 0;
    bool all_written = true;
    const auto count = std::ranges::count_if(*records, [&](const Entry& entry) {
        if (progress && seen++ % 100 == 0)
            progress(static_cast<double>(seen) / static_cast<double>(records->size()));
        return follow_record(lock, records, entry, move, all_written);
    });
    all_written &= follow_settings(move);
    base::log_info("история: данные переехали из {}, записей исправлено: {}", place.native(), count);
    return all_written;
}

// In whose home the path lies when that isn't ours: one beside it, or one that has a data folder.
std::string other_home(const std::string& path, const std::string& home, const std::string& data) {
    if (path.starts_with(home + '/')) return "";
    if (const size_t end = path.find(data + '/'); end != path.npos) return path.substr(0, end);
    const size_t name = home.rfind('/') + 1;
    return path.starts_with(home.substr(0, name)) ? path.substr(0, path.find('/', name)) : "";
}

bool has_bytes_of(const Entry& record, const fs::path& file) {
    const uint64_t size = base::size_of(file);
    return record.source == fmt::format("{}:{}", size, digest_of(file, size));
}

// The data folder that the records speak of when the note doesn't tell: it was put into ours after the
// program had been started here, as the sound of its calls shows, or the old home has gone only now, and the
// user's files lie in ours. "" when there is none.
std::string untold_place(const Entries& records) {
    const std::string home = home_of(config::data_dir()),
                      data = config::data_dir().native().substr(home.size());
    std::map<std::string, Move> moves;
    std::map<std::string, bool> known;
    const auto has_gone = [&](const std::string& other) {
        const auto [gone, is_new] = known.try_emplace(other);
        if (is_new)
            gone->second = base::disk_answers(fs::path(other) / "") && base::entries_of(other).empty();
        return gone->second;
    };
    for (const Entry& record : *records) {
        const std::string other = other_home(record.key, home, data);
        if (other.empty()) continue;
        Move& move = moves.try_emplace(other, other, home).first->second;
        const fs::path now = move.counterpart(record.key);
        if (move.is_there(now) && (is_call(record) || (has_gone(other) && has_bytes_of(record, now))) &&
            !find_entry(records, now.native()))
            return other + data;
    }
    return "";
}

}  // namespace

void follow_data_folder(const std::function<void(double)>& progress) {
    const HistoryLock lock;
    const std::string now = base::path_text(config::data_dir());
    const auto note = [](const std::string& place) {
        if (auto written = base::write_atomic(place_file(), place); !written)
            base::log_warn("папка данных не записана: {}", written.error().text);
    };
    std::string place = known_place();
    if (place == now) {
        place = untold_place(known_records(lock));
        if (place.empty()) return;
        note(place);
    }
    // When the disk is full, say, the next start does the rest.
    if (place.empty() || follow_from(lock, place, progress)) note(now);
}

}  // namespace record_files
