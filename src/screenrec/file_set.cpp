#include <algorithm>

#include "base/cache.h"
#include "base/disk.h"
#include "base/files.h"
#include "live_filters/live_filters.h"
#include "record_files/side_files.h"
#include "screenrec/screenrec.h"

namespace screenrec {

using record_files::companion_path;

namespace {

bool is_segment_file_suffix(std::string_view rest) {
    if (rest == "mp4" || rest == "ffmpeg.log" || rest == "concat.txt") return true;
    const size_t digits = rest.find_first_not_of("0123456789");
    if (digits == 0 || digits == std::string_view::npos) return false;
    return rest.substr(digits) == ".mp4" || rest.substr(digits) == ".ffmpeg.log";
}

std::vector<fs::path> list_segments(const fs::path& base, std::string_view kind) {
    const std::string prefix = companion_path(base, kind).filename();
    std::vector<fs::path> files;
    for (const fs::path& file : base::entries_of(base.parent_path())) {
        const std::string name = file.filename();
        if (name.starts_with(prefix) &&
            is_segment_file_suffix(std::string_view(name).substr(prefix.size())) &&
            base::is_regular_file(file))
            files.push_back(file);
    }
    return files;
}

}  // namespace

TrackPaths track_paths(const fs::path& base) {
    return {companion_path(base, "video.mp4"), companion_path(base, "mic48.pcm"),
            companion_path(base, "sys48.pcm")};
}

fs::path video_segment_path(const fs::path& base, uint32_t n) {
    return n < 2 ? track_paths(base).video : companion_path(base, fmt::format("video.{}.mp4", n));
}

fs::path camera_segment_path(const fs::path& base, uint32_t n) {
    return companion_path(base, fmt::format("camera.{}.mp4", std::max(n, 1u)));
}

fs::path converter_log_path(const fs::path& output) {
    return fs::path(output).replace_extension("ffmpeg.log");
}

fs::path cursor_trail_path(const fs::path& base) {
    return companion_path(base, "cursor.jsonl");
}

std::vector<fs::path> list_video_segments(const fs::path& base) {
    return list_segments(base, "video.");
}

std::vector<fs::path> list_camera_segments(const fs::path& base) {
    auto files = list_segments(base, "camera.");
    std::erase(files, companion_path(base, "camera.mp4"));  // a finished one of the old layout
    return files;
}

void remove_camera_segments(const fs::path& base) {
    std::ranges::for_each(list_camera_segments(base), base::remove_quietly);
}

void remove_recording_files(const fs::path& base) {
    std::ranges::for_each(list_video_segments(base), base::remove_quietly);
    remove_camera_segments(base);
    const TrackPaths paths = track_paths(base);
    for (const fs::path& file : {paths.mic48, paths.sys48, live_filters::clean_copy_path(paths.mic48),
                                 live_filters::clean_copy_path(paths.sys48), cursor_trail_path(base)})
        base::remove_quietly(file);
}

}  // namespace screenrec
