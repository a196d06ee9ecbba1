#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace video_export {

// The probe can't read an animated WebP. 0 for a still picture, nothing for a file that isn't whole.
std::optional<uint64_t> webp_duration_ms(const std::filesystem::path& file);

}  // namespace video_export
