#include "record_files/remains.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "base/disk.h"
#include "base/files.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"
#include "record_files/working_files.h"

namespace record_files {

std::vector<fs::path> notes_of(const fs::path& anchor) {
    const std::string prefix = companion_path(anchor, "").filename();
    std::vector<fs::path> files = base::entries_of(anchor.parent_path());
    std::erase_if(files, [&](const fs::path& file) {
        const std::string name = file.filename();
        return !name.starts_with(prefix) || std::ranges::none_of(kNotes, [&](std::string_view note) {
            return std::string_view(name).substr(prefix.size()).starts_with(note);
        });
    });
    return files;
}

bool is_being_made(const Json& record) {
    return base::json_bool(record, "in_progress") ||
           (base::json_bool(record, "video_pending") && !record.contains("video_error"));
}

Remains remains_of(const Json& record) {
    const std::string key = base::json_string(record, "key");
    if (key.empty() || base::json_bool(record, "in_progress")) return {};
    // A transcript or a compressed copy that was saved beside a file of the user's is the user's.
    if (base::json_string(record, "kind") != "call" || !in_calls_folder(key))
        return {.recorded = {}, .notes = notes_of(imported_anchor(key))};
    Remains remains{.recorded = sound_files(key), .notes = notes_of(key)};
    std::ranges::move(working_files(key), std::back_inserter(remains.recorded));
    std::erase_if(remains.recorded, std::not_fn(base::is_regular_file));
    return remains;
}

}  // namespace record_files
