#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace video_stream {

namespace fs = std::filesystem;

inline constexpr int kSegmentSec = 2;

// One opened stream; never changes.
struct StreamSession {
    std::string sid;
    fs::path source, folder;
    double duration_sec = 0;
    std::string picture;  // the filters that make it playable

    uint32_t segments() const;
    fs::path segment_file(uint32_t number) const;
    std::string playlist() const;  // of all segments, made or not, so that the player can seek anywhere
};

// Filters: 30 frames a second in a form that every player knows, with even sides, 8 bits, 4:2:0 and no HDR.
std::string playable_picture(const fs::path& video, int most_height);

}  // namespace video_stream
