#pragma once

#include <functional>

#include "ffmpeg/graph.h"
#include "video_export/job.h"

namespace video_export {

// Hears how much of some work is done, from 0 to 1.
using Report = std::function<void(double fraction)>;
Report share_of(Report whole, double from, double share);

// Where the conversions of one export run. Each can be cancelled and gives way to recordings.
struct Workshop {
    fs::path converter, folder;
    ffmpeg::FfmpegControl control;

    // The answer is the frames that the converter has counted. What it said goes to the log, after the
    // complaint.
    Result<uint64_t> convert(const ffmpeg::Graph& graph, const std::string& script,
                             const ffmpeg::Arguments& output, std::string_view complaint,
                             const ffmpeg::ProgressCallback& on_progress = {}) const;
};

}  // namespace video_export
