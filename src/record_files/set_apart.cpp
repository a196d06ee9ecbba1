#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"
#include "record_files/side_files.h"

namespace record_files {

namespace {

// The name that the record had, with the day of its transcript: "REC001 (2026-05-04).wav". Not under the
// lock, the disk may take its time.
fs::path path_apart(const fs::path& file, int64_t created_at) {
    const Entries records = known_records(HistoryLock());
    const std::string day = base::format_time(base::local_time(created_at), "%Y-%m-%d");
    fs::path apart;
    std::error_code unknown;
    for (int n = 1; n == 1 || find_entry(records, apart.native()) || fs::exists(apart, unknown); ++n)
        apart =
            file.parent_path() / fmt::format("{} ({}{}){}", file.stem().native(), day,
                                             n > 1 ? fmt::format(", {}", n) : "", file.extension().native());
    return apart;
}

std::string json_inside(const std::string& text) {
    const std::string quoted = base::json_text(Json(text));
    return quoted.substr(1, quoted.size() - 2);
}

// Nothing when somebody else was quicker: several may look at the same file at once, and two records can be
// of the same recording.
Result<std::optional<Json>> move_to(const Json& record, const std::string& path, bool must_be_free,
                                    const Json& changes = Json::object()) {
    const std::string id = base::json_string(record, kRecordId), before = base::json_string(record, "key");
    const fs::path file = history_dir() / id;
    const std::string copy = bring_copy_beside(record, path);
    std::optional<Json> moved;
    {
        const HistoryLock lock;
        moved = read_json_or_none(file);
        if (!moved || base::json_string(*moved, "key") != before) return std::nullopt;
        if (must_be_free && find_entry(known_records(lock), path)) return std::nullopt;
        keep_copies(*moved, before);
        (*moved)["key"] = (*moved)["file"] = path;
        if (base::json_string(*moved, "compressed") == before) (*moved)["compressed"] = path;
        moved->update(changes);
        if (!copy.empty()) (*moved)["saved_md"] = copy;
        if (auto written = write_history_file(lock, file, *moved); !written) return base::pass(written);
    }
    (*moved)[kRecordId] = id;
    move_notes(imported_anchor(before), imported_anchor(path));
    move_words(before, path);
    return moved;
}

}  // namespace

void move_words(const std::string& from, const std::string& to) {
    auto words = read_json_or_none(words_path(from));
    if (!words || !words->is_object()) return;
    (*words)["key"] = to;
    if (base::write_atomic(words_path(to), base::json_text(*words))) base::remove_quietly(words_path(from));
}

// The project names its music by the files' names.
void move_notes(const fs::path& from, const fs::path& to) {
    const std::string old_stem = from.stem(), new_stem = to.stem();
    for (const fs::path& note : notes_of(from)) {
        const fs::path moved =
            note.parent_path() / (new_stem + note.filename().native().substr(old_stem.size()));
        std::error_code failure;
        fs::rename(note, moved, failure);
        if (failure)
            base::log_warn("история: {} не переименован: {}", base::path_text(note), failure.message());
    }
    const fs::path project = companion_path(to, kProject);
    if (auto text = base::read_file(project))
        (void)base::write_atomic(
            project, base::replace_all(std::move(*text), json_inside(old_stem), json_inside(new_stem)));
}

Result<std::optional<Json>> set_apart(const Json& record) {
    const std::string key = base::json_string(record, "key");
    const std::string apart = base::path_text(path_apart(key, base::json_int(record, "created_at")));
    base::log_info("история: под именем {} другая запись, прежняя теперь {}", key, apart);
    return move_to(record, apart, false);
}

Result<std::optional<Json>> follow_recording(const Json& record, const std::string& path,
                                             const Json& changes) {
    base::log_info("история: запись {} нашлась под именем {}", base::json_string(record, "key"), path);
    return move_to(record, path, true, changes);
}

}  // namespace record_files
