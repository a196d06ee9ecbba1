#include "audio_in/pauses.h"

#include <algorithm>

namespace audio_in {

namespace {

constexpr Instant::duration kNone{0};

// The first frame that isn't earlier than the instant.
uint64_t frame_at(Instant origin, uint32_t rate, Instant instant) {
    constexpr uint64_t kSecond = 1'000'000'000;
    auto time = static_cast<uint64_t>(std::chrono::nanoseconds(std::max(instant - origin, kNone)).count());
    return time / kSecond * rate + (time % kSecond * rate + kSecond - 1) / kSecond;
}

}  // namespace

bool PauseList::set_paused(bool paused, Instant now) {
    std::lock_guard lock(mutex_);
    if (paused == (!pauses_.empty() && !pauses_.back().end)) return false;
    if (paused)
        pauses_.push_back({now, std::nullopt});
    else
        pauses_.back().end = std::max(now, pauses_.back().start);
    return true;
}

void PauseList::add(const Pause& pause) {
    set_paused(true, pause.start);
    if (pause.end) set_paused(false, *pause.end);
}

std::vector<Pause> PauseList::all() const {
    std::lock_guard lock(mutex_);
    return pauses_;
}

bool PauseList::paused() const {
    std::lock_guard lock(mutex_);
    return !pauses_.empty() && !pauses_.back().end;
}

bool PauseList::is_paused_at(Instant instant) const {
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(pauses_, [&](const Pause& pause) {
        return pause.start <= instant && (!pause.end || instant < *pause.end);
    });
}

Instant::duration PauseList::paused_between(Instant from, Instant to) const {
    std::lock_guard lock(mutex_);
    Instant::duration sum{0};
    for (const Pause& pause : pauses_)
        sum += std::max(std::min(to, pause.end.value_or(to)) - std::max(from, pause.start), kNone);
    return sum;
}

Instant::duration PauseList::active_between(Instant from, Instant to) const {
    return std::max(to - from - paused_between(from, to), kNone);
}

std::vector<FrameRange> PauseList::kept_frames(Instant origin, uint32_t rate, uint64_t first,
                                               size_t frames) const {
    auto in_block = [&](Instant instant) -> size_t {
        return std::clamp(frame_at(origin, rate, instant), first, first + frames) - first;
    };
    std::vector<FrameRange> kept;
    size_t next = 0;
    std::lock_guard lock(mutex_);
    for (const Pause& pause : pauses_) {
        size_t start = in_block(pause.start), end = pause.end ? in_block(*pause.end) : frames;
        if (start >= end) continue;
        if (start > next) kept.push_back({next, start});
        next = std::max(next, end);
    }
    if (next < frames) kept.push_back({next, frames});
    return kept;
}

}  // namespace audio_in
