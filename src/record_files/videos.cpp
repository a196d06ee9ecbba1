#include "record_files/videos.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <utility>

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
        if (!has_companion(old) || base::is_regular_file(now)) continue;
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
    const bool is_new = ::mkdir(folder.c_str(), 0700) == 0;
    const base::Fd opened(is_new || errno == EEXIST
                              ? ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)
                              : -1);
    if (!opened) {
        const base::Error problem = base::system_failure().error();
        return base::fail_because(problem, "служебная папка ролика не создалась: {}", problem.text);
    }
    // Several accounts may record into one folder: whoever may write there may write here. But one of them
    // may have moved another folder of the user's to this name meanwhile.
    struct stat beside {};
    std::error_code unknown;
    if (is_new && fs::is_empty(fmt::format("/proc/self/fd/{}", opened.get()), unknown) &&
        ::stat(folder.parent_path().c_str(), &beside) == 0)
        ::fchmod(opened.get(), beside.st_mode & 07777);
    return folder;
}

bool has_companion(const fs::path& file) {
    struct stat status {};
    return ::lstat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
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

bool has_size_of_video(const Json& record, const fs::path& file) {
    const uint64_t size = base::size_of(file);
    return size > 0 && std::cmp_equal(size, base::json_int(base::json_member(record, kMadeVideo), "size"));
}

void follow_moved_video(Json& record) {
    static std::mutex one_at_a_time;  // player, menu and editor ask side by side
    const std::string before = base::json_string(record, "video");
    if (before.empty() || base::is_regular_file(before)) return;
    const fs::path moved = recordings_dir(config::load()) / fs::path(before).filename();
    if (record.contains(kMadeVideo) ? !has_size_of_video(record, moved) : !base::is_regular_file(moved))
        return;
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
