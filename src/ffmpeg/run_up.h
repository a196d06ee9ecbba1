#pragma once

#include <filesystem>

namespace ffmpeg {

// How much earlier a video must be sought than the picture that is wanted. Broadcast and disc streams have no
// index of key frames: a seek lands anywhere, and pictures come only from the next key frame on.
int run_up_sec(const std::filesystem::path& video);

}  // namespace ffmpeg
