#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

// What a recording writes until its video is made. All of it lies beside the recording's sound file, the
// base, and goes with the record when the user deletes both.
namespace record_files {

struct TrackPaths {
    std::filesystem::path video, mic48, sys48;
};
TrackPaths track_paths(const std::filesystem::path& base);
std::filesystem::path clean_copy_path(const std::filesystem::path& track);  // "….clean.pcm"
std::filesystem::path video_segment_path(const std::filesystem::path& base, uint32_t n);
std::filesystem::path camera_segment_path(const std::filesystem::path& base, uint32_t n);
std::filesystem::path converter_log_path(const std::filesystem::path& output);
std::filesystem::path encoded_sound_path(const std::filesystem::path& base, size_t stream);
std::filesystem::path cursor_trail_path(const std::filesystem::path& base);  // stays for the editor

// With their logs and lists, unsorted.
std::vector<std::filesystem::path> list_video_segments(const std::filesystem::path& base);
std::vector<std::filesystem::path> list_camera_segments(const std::filesystem::path& base);

// All of them that are there, but for the cursor trail.
std::vector<std::filesystem::path> working_files(const std::filesystem::path& base);
void remove_recording_files(const std::filesystem::path& base);  // and the trail
// The base and its sides, there or not.
std::vector<std::filesystem::path> sound_files(const std::filesystem::path& base);

}  // namespace record_files
