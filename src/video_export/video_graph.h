#pragma once

#include <map>

#include "ffmpeg/graph.h"
#include "video_export/export.h"
#include "video_export/pieces.h"

namespace video_export {

// The job's pictures, by the names under which graphs look for them in the work folder.
std::map<std::string, std::string_view> picture_files(const ExportJob& job);

using ScriptFiles = std::map<std::string, std::string>;  // of the branches that have commands

// From the source to the finished picture of one piece, which is "[out]". Asks the probe about the source.
ffmpeg::Graph build_video_graph(const Export& work, const Piece& piece, const ScriptFiles& scripts,
                                const base::CancelFlag& cancel);

}  // namespace video_export
