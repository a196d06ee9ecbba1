#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "screenrec/screenrec.h"
#include "video_defaults/video_defaults.h"
#include "video_edit/video_edit.h"

namespace video_edit {

namespace {

// File managers hide their folder: who moves his videos leaves them behind.
void bring_companions(const fs::path& from, const fs::path& to) {
    for (const fs::path& old : record_files::companion_files(from)) {
        const fs::path now = screenrec::companion_dir(to) / old.filename();
        if (!base::is_regular_file(old) || base::is_regular_file(now)) continue;
        auto folder = screenrec::ensure_companion_dir(to);
        auto copied = folder ? video_defaults::copy_via_part(old, now) : base::pass(folder);
        if (copied)
            base::remove_quietly(old);
        else
            base::log_warn("спутники ролика: {} не переехал: {}", base::path_text(old), copied.error().text);
    }
}

}  // namespace

Result<std::string> find_moved_video(const std::string& key) {
    const auto record = record_files::load_transcript(key);
    const std::string before = base::json_string(record.value_or(Json()), "video");
    const fs::path moved = screenrec::recordings_dir(config::load()) / fs::path(before).filename();
    if (before.empty() || base::is_regular_file(before) || !base::is_regular_file(moved)) return "";
    bring_companions(before, moved);
    auto followed = record_files::modify_history_entry(key, [&](Json& stored) {
        const bool is_same = base::json_string(stored, "video") == before;
        if (is_same) stored["video"] = base::path_text(moved);
        return is_same;
    });
    if (!followed) return base::pass(followed);
    base::log_info("история: ролик {} нашёлся в папке записей", base::path_text(moved));
    return base::path_text(moved);
}

}  // namespace video_edit
