#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/time.h"
#include "screenrec/assembly.h"
#include "screenrec/cursor_trail.h"
#include "screenrec/filming.h"

namespace screenrec {

// The screen of a recording: a chain of segments, a new one after each pause, move and failure, and the
// cursor trail over all of them. For the recorder's thread.
class ScreenTrack {
public:
    // The job's output is set for each segment.
    ScreenTrack(fs::path base, ScreenJob job, std::shared_ptr<const audio_in::PauseList> pauses,
                const base::Clock& clock);
    ~ScreenTrack();

    void start_segment();  // in the background
    bool starting() const { return starter_.has_value(); }
    bool start_done() const { return starter_ && (!*starter_ || (*starter_)->ended()); }
    Result<> collect_start();  // waits for it
    void cancel_start() { job_.cancel.set(); }

    bool running() const { return running_ != nullptr; }
    std::optional<base::Error> trouble();  // why the running segment is of no more use
    void close_segment(Instant at);        // its file is finished in the background
    void finish();                         // waits for that, and ends the trail

    const ScreenSource& source() const { return job_.source; }
    void lift_area();
    void put_area(const Area& area);

    std::optional<Instant> first_picture() const { return first_picture_; }
    const std::vector<VideoSegment>& segments() const { return segments_; }
    bool take_change() { return std::exchange(changed_, false); }  // of the segments
    uint64_t bytes() const;

private:
    void start_trail();

    const fs::path base_;
    ScreenJob job_;  // of the next segment
    const std::shared_ptr<const audio_in::PauseList> pauses_;
    const base::Clock& clock_;
    uint32_t n_ = 0;  // of the last start; one that fails leaves a gap
    std::optional<Result<base::Worker<FilmingStart>>> starter_;
    std::shared_ptr<Filming> running_;
    base::Thread stopper_;
    std::optional<Instant> first_picture_;
    std::vector<VideoSegment> segments_;
    std::unique_ptr<CursorTrail> trail_;
    bool changed_ = false;
    Progress file_;
    uint64_t finished_bytes_ = 0;
};

}  // namespace screenrec
