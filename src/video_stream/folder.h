#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"

// The folder of the copies: "<name>.mp4", "<name>.part.mp4" while it is made, "<name>.<height>p.hls" of a
// stream.
namespace video_stream {

namespace fs = std::filesystem;

inline constexpr const char* kPlaylist = "index.m3u8";  // in a stream's folder; its age is the folder's
inline constexpr std::string_view kStemOtherwise = "preview";  // in the name of a copy

fs::path copies_dir();
base::Result<std::string> preview_copy_name(const fs::path& file);
fs::path copy_path(const std::string& name);
fs::path part_path(const fs::path& copy);

void prune_copies(uint64_t most_bytes);

}  // namespace video_stream
