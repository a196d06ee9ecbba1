#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace video_export {

// The probe can't read an animated WebP. Nothing for a file that isn't whole.
std::optional<uint64_t> count_webp_frames(const std::filesystem::path& file);

}  // namespace video_export
