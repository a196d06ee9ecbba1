#include "video_export/pieces.h"

#include <set>

#include "video_export/motion.h"

namespace video_export {

namespace {

constexpr int64_t kLongestPieceSec = 60;
constexpr size_t kMostStretches = 8;
constexpr int kMostCommands = 3000;

// Takes the clip frame by frame.
class Cutter {
public:
    explicit Cutter(const ExportJob& job) : job_(job), commands_at_(job.frames) {
        track_commands(job, {0, job.frames},
                       [&](const auto&, int64_t frame, const auto&) { ++commands_at_[frame]; });
        for (const WebcamRun& run : job.webcam_runs) view_changes_.insert({run.frames.first, run.frames.end});
    }

    void take(const Segment& segment, int64_t clip_ms) {
        const Frames frames{job_.first_frame_from(clip_ms), job_.first_frame_from(clip_ms + segment.out_ms)};
        const double speed = static_cast<double>(segment.source_ms()) / segment.out_ms;
        for (int64_t frame = frames.first; frame < frames.end; ++frame) {
            const bool begins_segment = frame == frames.first;
            if (needs_new_piece(frame, begins_segment)) {
                pieces.push_back({{frame, frame}});
                commands_ = 0;
            }
            Piece& piece = pieces.back();
            if (begins_segment || piece.stretches.empty()) {
                const double into_ms = frame * 1000.0 / job_.fps - clip_ms;
                piece.stretches.push_back({0, (segment.from_ms + into_ms * speed) / 1000, speed});
            }
            ++piece.stretches.back().frames;
            ++piece.frames.end;
            commands_ += commands_at_[frame];
        }
    }

    std::vector<Piece> pieces;

private:
    bool needs_new_piece(int64_t frame, bool begins_segment) const {
        return pieces.empty() || pieces.back().length() == kLongestPieceSec * job_.fps ||
               commands_ + commands_at_[frame] > kMostCommands || view_changes_.contains(frame) ||
               (begins_segment && pieces.back().stretches.size() == kMostStretches);
    }

    const ExportJob& job_;
    std::vector<uint8_t> commands_at_;
    std::set<int64_t> view_changes_;
    int commands_ = 0;  // of the last piece
};

}  // namespace

std::vector<Piece> plan_pieces(const ExportJob& job) {
    Cutter cutter(job);
    int64_t clip_ms = 0;
    for (const Segment& segment : job.segments) {
        cutter.take(segment, clip_ms);
        clip_ms += segment.out_ms;
    }
    return std::move(cutter.pieces);
}

}  // namespace video_export
