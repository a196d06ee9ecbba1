#pragma once

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "models/models.h"

namespace models {

fs::path tools_dir();                           // "bin" in the data folder
std::vector<fs::path> folders_above_program();  // its own first, the root last

// Converter and probe into "bin", unless both are there. Without pins the packaged ones must do.
base::Result<> download_tool(const PieceCallback& on_ffmpeg = {}, const PieceCallback& on_ffprobe = {});

}  // namespace models
