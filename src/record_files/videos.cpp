#include "record_files/videos.h"

#include <cstdlib>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "platform/volumes.h"
#include "record_files/record_files.h"

namespace record_files {

namespace {

// File managers hide their folder: who moves his videos leaves them behind.
void bring_companions(const fs::path& from, const fs::path& to) {
    for (const fs::path& old : companion_files(from)) {
        const fs::path now = companion_dir(to) / old.filename();
        if (!base::is_regular_file(old) || base::is_regular_file(now)) continue;
        auto folder = ensure_companion_dir(to);
        auto copied = folder ? base::copy_via_part(old, now) : base::pass(folder);
        if (copied)
            base::remove_quietly(old);
        else
            base::log_warn("спутники ролика: {} не переехал: {}", base::path_text(old), copied.error().text);
    }
}

}  // namespace

fs::path default_recordings_dir() {
    const char* home = std::getenv("HOME");
    return platform::videos_folder().value_or(fs::path(home ? home : "/") / "Movies") / "Korvel";
}

fs::path recordings_dir(const Json& settings) {
    std::string chosen = config::get_str(settings, "recording.dir");
    return chosen.empty() ? default_recordings_dir() : fs::path(chosen);
}

bool has_video_name(const fs::path& file) {
    const std::string extension = base::extension(file);
    return extension == "mp4" || extension == "mov" || extension == "mkv" || extension == "webm";
}

fs::path companion_dir(const fs::path& video) {
    return (video.has_parent_path() ? video.parent_path() : ".") / ".korvel";
}

Result<fs::path> ensure_companion_dir(const fs::path& video) {
    const fs::path folder = companion_dir(video);
    auto made = base::make_private_folder(folder);
    if (!made)
        return base::fail_because(made.error(), "служебная папка ролика не создалась: {}", made.error().text);
    // Several accounts may record into one folder: whoever may write there may write here.
    std::error_code ignored;
    const fs::perms rights = fs::status(folder.parent_path(), ignored).permissions();
    if (!ignored) fs::permissions(folder, rights, ignored);
    return folder;
}

std::vector<fs::path> companion_files(const fs::path& video) {
    const fs::path beside = video.parent_path(), hidden = companion_dir(video);
    const std::string stem = display_stem(video);
    std::vector<fs::path> files;
    for (const char* ending : {".sys.m4a", ".mic.m4a", ".camera.mp4", ".camera.json", ".mic.clean.m4a"})
        files.push_back(hidden / (stem + ending));
    for (const char* ending : {".sys.m4a", ".mic.m4a", ".camera.mp4", ".camera.json"})
        files.push_back(beside / (stem + ending));
    return files;
}

void follow_moved_video(Json& record) {
    static std::mutex one_at_a_time;  // player, menu and editor ask side by side
    const std::string before = base::json_string(record, "video");
    if (before.empty() || base::is_regular_file(before)) return;
    const fs::path moved = recordings_dir(config::load()) / fs::path(before).filename();
    if (!base::is_regular_file(moved)) return;
    std::lock_guard lock(one_at_a_time);
    bring_companions(before, moved);
    record["video"] = base::path_text(moved);
    auto followed = modify_history_entry(base::json_string(record, kRecordId), [&](Json& stored) {
        const bool is_same = base::json_string(stored, "video") == before;
        if (is_same) stored["video"] = record["video"];
        return is_same;
    });
    if (followed)
        base::log_info("история: ролик {} нашёлся в папке записей", base::path_text(moved));
    else
        base::log_warn("история: новое место ролика не записалось: {}", followed.error().text);
}

}  // namespace record_files
