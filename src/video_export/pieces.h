#pragma once

#include "video_export/job.h"

// A clip is encoded in pieces, so that each run of the converter has few inputs, a short script and one view
// of the webcam.
namespace video_export {

// What a piece holds of one segment.
struct Stretch {
    int64_t frames = 0;
    double start_sec = 0;  // in the source
    double speed = 1;
};

struct Piece {
    Frames frames;
    std::vector<Stretch> stretches;
    int64_t length() const { return frames.end - frames.first; }
};

std::vector<Piece> plan_pieces(const ExportJob& job);

}  // namespace video_export
