#include "record_files/working_files.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "base/disk.h"
#include "base/files.h"
#include "record_files/side_files.h"

namespace record_files {

namespace fs = std::filesystem;

namespace {

bool is_segment_file_suffix(std::string_view rest) {
    if (rest == "mp4" || rest == "ffmpeg.log" || rest == "concat.txt") return true;
    const size_t digits = rest.find_first_not_of("0123456789");
    if (digits == 0 || digits == std::string_view::npos) return false;
    return rest.substr(digits) == ".mp4" || rest.substr(digits) == ".ffmpeg.log";
}

std::vector<fs::path> list_segments(const fs::path& base, std::string_view kind) {
    const std::string prefix = companion_path(base, kind).filename();
    std::vector<fs::path> files = base::entries_of(base.parent_path());
    std::erase_if(files, [&](const fs::path& file) {
        const std::string name = file.filename();
        return !name.starts_with(prefix) ||
               !is_segment_file_suffix(std::string_view(name).substr(prefix.size())) ||
               !base::is_regular_file(file);
    });
    return files;
}

}  // namespace

TrackPaths track_paths(const fs::path& base) {
    return {companion_path(base, "video.mp4"), companion_path(base, "mic48.pcm"),
            companion_path(base, "sys48.pcm")};
}

fs::path clean_copy_path(const fs::path& track) {
    return fs::path(track).replace_extension("clean.pcm");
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

fs::path encoded_sound_path(const fs::path& base, size_t stream) {
    return companion_path(base, fmt::format("sound.{}.m4a", stream));
}

fs::path cursor_trail_path(const fs::path& base) {
    return companion_path(base, kCursorTrail);
}

std::vector<fs::path> list_video_segments(const fs::path& base) {
    return list_segments(base, "video.");
}

std::vector<fs::path> list_camera_segments(const fs::path& base) {
    auto files = list_segments(base, "camera.");
    std::erase(files, companion_path(base, "camera.mp4"));  // a finished one of the old layout
    return files;
}

std::vector<fs::path> working_files(const fs::path& base) {
    std::vector<fs::path> files = list_video_segments(base);
    std::ranges::move(list_camera_segments(base), std::back_inserter(files));
    for (const fs::path& track : {track_paths(base).mic48, track_paths(base).sys48})
        files.insert(files.end(), {track, clean_copy_path(track)});
    for (size_t stream : {0, 1, 2}) files.push_back(encoded_sound_path(base, stream));
    std::erase_if(files, std::not_fn(base::is_regular_file));
    return files;
}

void remove_recording_files(const fs::path& base) {
    std::ranges::for_each(working_files(base), base::remove_quietly);
    base::remove_quietly(cursor_trail_path(base));
}

std::vector<fs::path> sound_files(const fs::path& base) {
    return {base, companion_path(base, "mic.wav"), companion_path(base, "sys.wav"),
            companion_path(base, "mic.clean.wav")};
}

}  // namespace record_files
