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

// The name that the record had, with the day of its transcript: "REC001 (2026-05-04).wav".
fs::path path_apart(const Entries& records, const fs::path& file, int64_t created_at) {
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

}  // namespace

Result<std::optional<Json>> set_apart(const std::string& key,
                                      const std::function<bool(const Json& record)>& is_other) {
    HistoryLock lock;
    const Entries records = known_records(lock);
    const Entry* known = find_entry(records, key);
    auto record = known ? read_json_or_none(history_dir() / known->file) : std::nullopt;
    if (!record || !record->is_object() || !is_other(*record)) return std::nullopt;

    const fs::path apart = path_apart(records, key, static_cast<int64_t>(known->created_at));
    (*record)["key"] = (*record)["file"] = base::path_text(apart);
    if (auto written = write_history_file(lock, history_dir() / known->file, *record); !written)
        return base::pass(written);
    hand_over_copies(key, apart);
    move_notes(imported_anchor(key), imported_anchor(apart));
    base::remove_quietly(words_path(key));  // of no use without their sound
    base::log_info("история: под именем {} другая запись, прежняя теперь {}", key, base::path_text(apart));
    return record;
}

}  // namespace record_files
