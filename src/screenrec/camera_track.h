#pragma once

#include <optional>
#include <string>
#include <vector>

#include "audio_in/pauses.h"
#include "base/time.h"
#include "screenrec/assembly.h"
#include "screenrec/filming.h"

namespace screenrec {

// The camera of a recording: a chain of segments, one between two pauses. Whatever becomes of it, the screen
// goes on. For the recorder's thread.
class CameraTrack {
public:
    struct Failure {
        base::Error reason;
        bool kept = false;  // there is footage from before
    };

    CameraTrack(fs::path base, std::string name, int quality, const base::Clock& clock);  // starts
    ~CameraTrack();

    std::optional<Failure> watch();  // on each turn; tells of a failure once
    void pause(Instant at);
    void resume();
    void finish(Instant end);  // waits for its files

    std::optional<CameraTake> take(const audio_in::PauseList& pauses, Instant first_picture) const;
    bool take_change() { return std::exchange(changed_, false); }  // of the segments
    uint64_t bytes() const;

private:
    struct Segment {
        uint32_t n = 1;
        Instant start;
        std::optional<int64_t> video_ms{};
    };

    void start_segment();
    void collect_start();
    std::optional<base::Error> trouble();
    void close_segment(Instant at);
    void fail(base::Error reason);

    const fs::path base_;
    const base::Clock& clock_;
    CameraJob job_;  // of the next segment
    FrameSize size_;
    std::vector<Segment> segments_;
    std::optional<base::Worker<FilmingStart>> starter_;
    std::shared_ptr<Filming> running_;
    base::Thread stopper_;
    std::optional<Instant> pending_stop_;  // a pause that came while it was starting
    bool restart_ = false;                 // and has ended since
    bool failed_ = false, changed_ = false;
    std::optional<Failure> failure_;
    Progress frames_, file_;
    uint64_t finished_bytes_ = 0;
};

}  // namespace screenrec
