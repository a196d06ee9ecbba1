#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

#include "models/models.h"

namespace models {

fs::path tools_dir();  // "bin" in the data folder

inline constexpr int kExecutable = 0755;
bool is_program(const fs::path& path);

// The programs of these names, out of the pin's archive into "bin". Without a digest of the archive that of
// the program must be known: resolve_pinned checks it, and removes a copy that doesn't fit.
base::Result<> fetch_programs(const ToolPin& pin, std::span<const char* const> names,
                              const PieceCallback& on_piece, const base::CancelFlag& cancel = {});
base::Result<fs::path> resolve_pinned(const ToolPin& pin);

// Converter and probe into "bin", unless both are there. Without pins the packaged ones must do.
base::Result<> download_tool(const PieceCallback& on_ffmpeg = {}, const PieceCallback& on_ffprobe = {});

}  // namespace models
