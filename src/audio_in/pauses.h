#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "audio_in/audio_in.h"

namespace audio_in {

struct Pause {
    Instant start;
    std::optional<Instant> end;  // missing while it lasts
};

// Frames of a block, the last one not included.
struct FrameRange {
    size_t first = 0, last = 0;
    bool operator==(const FrameRange&) const = default;
};

// The pauses of a recording, which all its tracks leave out. From any thread.
class PauseList {
public:
    bool set_paused(bool paused, Instant now);  // false: it was so already
    void add(const Pause& pause);               // the last one, which may go on

    std::vector<Pause> all() const;  // in their order
    bool paused() const;
    bool is_paused_at(Instant instant) const;
    Instant::duration paused_between(Instant from, Instant to) const;
    Instant::duration active_between(Instant from, Instant to) const;  // the rest; never negative

    // What lies outside the pauses of a block that begins with frame `first` of a capture.
    std::vector<FrameRange> kept_frames(Instant origin, uint32_t rate, uint64_t first, size_t frames) const;

private:
    mutable std::mutex mutex_;
    std::vector<Pause> pauses_;
};

}  // namespace audio_in
