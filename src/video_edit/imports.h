#pragma once

#include <filesystem>
#include <vector>

namespace video_edit {

std::vector<std::filesystem::path> music_copies(const std::filesystem::path& anchor);  // sorted by name

}  // namespace video_edit
