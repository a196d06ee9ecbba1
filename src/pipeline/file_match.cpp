#include "pipeline/file_match.h"

#include <algorithm>
#include <cmath>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "ffmpeg/ffmpeg.h"
#include "record_files/record_files.h"

namespace pipeline {

namespace {

using record_files::digest_of;

bool has_other_length(const base::Json& record, const fs::path& file) {
    const double seconds = base::json_double(record, "duration_sec");
    const auto promised = seconds > 0 ? ffmpeg::find_sound_tracks(file, {}).promised_seconds : std::nullopt;
    return promised && std::abs(*promised - seconds) > 1;
}

// Tags, pictures and another head change the file, not its sound. Most others are told by their head: a
// recorder's new files, which may come by the hundred, needn't be read as a whole.
bool has_same_sound(const base::Json& record, const fs::path& file) {
    const std::string known = base::json_string(record, "source_sound");
    return !known.empty() && !has_other_length(record, file) && ffmpeg::sound_digest(file, {}) == known;
}

// How many bytes of the file are those that were read; nothing when it begins otherwise now.
std::optional<uint64_t> known_beginning(const base::Json& source, const fs::path& file) {
    const std::string stamp = base::json_string(source, "source_stamp");
    const auto size = base::parse_int<uint64_t>(std::string_view(stamp).substr(0, stamp.find(':')));
    const std::string digest = base::json_string(source, "source_digest");
    if (digest.empty() || !size || digest_of(file, *size) != digest) return std::nullopt;
    return *size;
}

// mark_of its file, as it was read.
std::string known_mark(const base::Json& record) {
    return record_files::source_mark(base::json_string(record, "source_stamp"),
                                     base::json_string(record, "source_digest"));
}

// Of a compressed video the smaller copy stands in for a file that has gone, and gives way when it comes
// back.
bool takes_twin(const base::Json& record, const fs::path& twin) {
    const std::string file = base::json_string(record, "file");
    return base::json_string(record, "compressed") == file ||
           (!base::is_regular_file(file) && record_files::is_its_copy(record, twin));
}

// What else the record gets when it goes on with the other one of the two.
base::Json members_with_twin(const base::Json& record, const std::string& path, const base::FileStamp& now) {
    const std::string copy = base::json_string(record, "compressed");
    const bool was_copy = copy == base::json_string(record, "file");
    base::Json members = source_members(path, now);
    members.update({{"source_sound", ""},
                    {"twin", known_mark(record)},
                    {"compressed", was_copy ? copy : path},
                    {"source_deleted", true}});  // whoever did that: nothing of the two is to go now
    if (record_files::is_corrected(record)) members["corrected"] = true;  // by what the first versions noted
    return members;
}

// A record that has lost the file with these bytes. Nobody works on it. Of a recording that lay there under
// several names, each finds its own.
std::optional<base::Json> find_lost_record(AppState& state, const fs::path& file, uint64_t size) {
    const std::string mark = mark_of(file, size);
    if (mark.empty()) return std::nullopt;
    const record_files::Entries records = record_files::known_records(record_files::HistoryLock());
    std::optional<base::Json> found;
    for (const record_files::Entry& entry : *records) {
        const bool has_its_name = fs::path(entry.key).filename() == file.filename();
        const bool is_twin = entry.source != mark && (entry.twin == mark || entry.twin == file.native());
        if ((entry.source != mark && !is_twin) || (found && !has_its_name) || state.queue.holds(entry.key) ||
            !base::disk_answers(entry.key) || mark_of(entry.key, size) == mark)
            continue;
        auto record = record_files::load_transcript(entry.file);
        if (!record || base::json_string(*record, "kind", "file") != "file") continue;
        if (is_twin && !takes_twin(*record, file)) continue;
        if (has_its_name) return record;
        found = std::move(record);
    }
    return found;
}

// What the program remembers of the recording goes with its record.
base::Result<> report(AppState& state, const std::string& from,
                      base::Result<std::optional<base::Json>> moved) {
    if (!moved) return base::pass(moved);
    if (!*moved) return {};
    state.move_memories(from, base::json_string(**moved, "key"));
    state.emit("history:added", std::move(**moved));
    return {};
}

// So that its next look at the file is a short one.
void note_state(const base::Json& record, const fs::path& file, const base::FileStamp& now) {
    const base::Json members = source_members(file, now);
    auto noted = record_files::modify_history_entry(base::json_string(record, record_files::kRecordId),
                                                    [&](base::Json& stored) {
                                                        stored.update(members);
                                                        return true;
                                                    });
    if (!noted) base::log_warn("история: {}", noted.error().text);
}

// Whether the record is of all that the file holds now; nothing when that is another recording.
std::optional<bool> is_of(const base::Json& record, const fs::path& file, const base::FileStamp& now) {
    const std::string known = base::json_string(record, "source_stamp");
    if (known == stamp_text(now)) return true;
    // When the record doesn't know its file there is only the time.
    if (known.empty() && now.modified_ns / 1'000'000'000 <= base::json_int(record, "created_at"))
        return false;
    const auto beginning = known_beginning(record, file);
    if (beginning != now.size && !has_same_sound(record, file))
        return beginning ? std::optional(false) : std::nullopt;
    note_state(record, file, now);
    return true;
}

}  // namespace

base::Result<bool> find_own_record(AppState& state, const std::string& path) {
    const auto now = base::file_stamp(path);
    if (!now || youtube::is_download(path)) return false;
    if (auto record = record_files::load_transcript(path)) {
        if (base::json_string(*record, "kind", "file") != "file") return false;
        if (auto fits = is_of(*record, path, *now)) return *fits;
        if (auto apart = report(state, path, record_files::set_apart(*record)); !apart)
            return base::pass(apart);
    }
    auto lost = find_lost_record(state, path, now->size);
    if (!lost) return false;
    const std::string from = base::json_string(*lost, "key");
    const bool is_same = known_mark(*lost) == mark_of(path, now->size);
    auto moved = record_files::follow_recording(
        *lost, path, is_same ? base::Json::object() : members_with_twin(*lost, path, *now));
    const bool is_found = moved && *moved;
    if (auto told = report(state, from, std::move(moved)); !told) return base::pass(told);
    return is_found;
}

std::string present_file(const std::string& key) {
    if (!base::disk_answers(key) || base::is_regular_file(key)) return key;
    const base::Json record = record_files::load_transcript(key).value_or(base::Json());
    const std::string copy = base::json_string(record, "compressed");
    return base::disk_answers(copy) && record_files::is_its_copy(record, copy) ? copy : key;
}

std::string mark_of(const fs::path& file, uint64_t size) {
    const std::string digest = digest_of(file, size);
    return digest.empty() ? "" : fmt::format("{}:{}", size, digest);
}

std::string stamp_text(const base::FileStamp& stamp) {
    return fmt::format("{}:{}", stamp.size, stamp.modified_ns);
}

bool is_source_replaced(const base::Json& record) {
    const fs::path file = base::json_string(record, "file");
    return !base::json_string(record, "source_digest").empty() && base::is_regular_file(file) &&
           !known_beginning(record, file) && has_other_length(record, file);
}

base::Json source_members(const fs::path& file, const base::FileStamp& source) {
    return {{"source_stamp", stamp_text(source)},
            {"source_digest", base::file_stamp(file) == source ? digest_of(file, source.size) : ""}};
}

void check_source(base::Json& source, const fs::path& file) {
    const auto now = base::file_stamp(file);
    if (!now) return;  // it has another name by now
    if (!known_beginning(source, file)) source["source_digest"] = "";
    // What has come meanwhile may be in the digest and not in the text.
    if (base::json_string(source, "source_stamp") != stamp_text(*now)) source["source_sound"] = "";
}

}  // namespace pipeline
