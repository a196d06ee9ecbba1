#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "live_filters/live_filters.h"
#include "record_files/record_files.h"
#include "screenrec/screenrec.h"

namespace screenrec {

namespace {

fs::path beside(const fs::path& base, std::string_view ending) {
    return base.parent_path() / (record_files::display_stem(base, "rec") + std::string(ending));
}

bool is_segment_file_suffix(std::string_view rest) {
    if (rest == "mp4" || rest == "ffmpeg.log" || rest == "concat.txt") return true;
    const size_t digits = rest.find_first_not_of("0123456789");
    if (digits == 0 || digits == std::string_view::npos) return false;
    return rest.substr(digits) == ".mp4" || rest.substr(digits) == ".ffmpeg.log";
}

std::vector<fs::path> list_segments(const fs::path& base, std::string_view kind) {
    const std::string prefix = beside(base, kind).filename();
    std::vector<fs::path> files;
    std::error_code failure;
    for (fs::directory_iterator entry(base.parent_path(), failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();
        if (name.starts_with(prefix) &&
            is_segment_file_suffix(std::string_view(name).substr(prefix.size())) &&
            base::is_regular_file(entry->path()))
            files.push_back(entry->path());
    }
    return files;
}

}  // namespace

TrackPaths track_paths(const fs::path& base) {
    return {beside(base, ".video.mp4"), beside(base, ".mic48.pcm"), beside(base, ".sys48.pcm")};
}

fs::path video_segment_path(const fs::path& base, uint32_t n) {
    return n < 2 ? track_paths(base).video : beside(base, fmt::format(".video.{}.mp4", n));
}

fs::path camera_segment_path(const fs::path& base, uint32_t n) {
    return beside(base, fmt::format(".camera.{}.mp4", std::max(n, 1u)));
}

fs::path converter_log_path(const fs::path& output) {
    return fs::path(output).replace_extension("ffmpeg.log");
}

fs::path cursor_trail_path(const fs::path& base) {
    return beside(base, ".cursor.jsonl");
}

std::vector<fs::path> list_video_segments(const fs::path& base) {
    return list_segments(base, ".video.");
}

std::vector<fs::path> list_camera_segments(const fs::path& base) {
    auto files = list_segments(base, ".camera.");
    std::erase(files, beside(base, ".camera.mp4"));  // a finished one of the old layout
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
