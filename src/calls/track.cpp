#include "calls/track.h"

#include <algorithm>

namespace calls {

using audio_in::kBlockFrames;
using base::kSpeechRate;

// While nobody speaks, the voice detector gets half a second at once: woken for each block, it would take
// three times as long. Shorter than the silence that ends a phrase, so none ends within.
constexpr size_t kHeardAtOnce = 16 * kBlockFrames;

Track::Track(Side side, audio_in::WavWriter writer, const Recording& recording, Transcriber& transcriber)
    : side_(side), recording_(recording), transcriber_(transcriber), writer_(std::move(writer)) {}

audio_in::CaptureSink Track::sink_from(Instant origin) {
    return [this, first = frame_at(origin)](std::span<const float> block) mutable {
        std::lock_guard lock(mutex_);
        fill(first);
        take(block.subspan(
            std::min<uint64_t>(next_frame_ - first, block.size())));  // the capture before had these
        first += block.size();
    };
}

void Track::fill_up_to(Instant instant) {
    std::lock_guard lock(mutex_);
    fill(frame_at(instant));
}

base::Result<> Track::checkpoint() {
    std::lock_guard lock(mutex_);
    return writer_.checkpoint();
}

void Track::close() {
    std::lock_guard lock(mutex_);
    end_phrase();
    note(writer_.finalize());
}

Track::State Track::state() const {
    std::lock_guard lock(mutex_);
    return state_;
}

uint64_t Track::frame_at(Instant instant) const {
    auto time = std::chrono::duration_cast<std::chrono::microseconds>(instant - recording_.origin);
    return static_cast<uint64_t>(std::max<int64_t>(time.count(), 0)) * kSpeechRate / 1'000'000;
}

void Track::fill(uint64_t up_to) {
    static constexpr float kSilence[kBlockFrames] = {};
    while (next_frame_ < up_to) take({kSilence, std::min<uint64_t>(up_to - next_frame_, kBlockFrames)});
}

// Pauses and the stop are told by when a sample was heard, however late it comes.
void Track::take(std::span<const float> block) {
    uint64_t first = std::exchange(next_frame_, next_frame_ + block.size());
    if (auto stopped = recording_.stopped_at())
        block = block.first(std::clamp(frame_at(*stopped), first, next_frame_) - first);
    size_t written = 0;
    for (auto kept : recording_.pauses.kept_frames(recording_.origin, kSpeechRate, first, block.size())) {
        if (kept.first > written) end_phrase();
        write(block.subspan(kept.first, kept.last - kept.first));
        written = kept.last;
    }
    if (written < block.size()) end_phrase();
}

void Track::write(std::span<const float> samples) {
    if (state_.error) return;
    note(writer_.write(samples));
    float peak = audio_in::peak(samples);
    state_.level = peak > 0 || state_.level > 1e-4f ? std::max(state_.level * 0.75f, peak) : 0;
    state_.heard = state_.heard || peak > 0;
    state_.samples = writer_.samples();
    unheard_.insert(unheard_.end(), samples.begin(), samples.end());
    if (cutter_.collecting() || unheard_.size() >= kHeardAtOnce) hear();
}

void Track::hear() {
    for (std::span<const float> rest = unheard_; !rest.empty();) {
        const auto block = rest.first(std::min(rest.size(), kBlockFrames));
        rest = rest.subspan(block.size());
        hand_on(cutter_.split_phrase(block));
    }
    unheard_.clear();
}

void Track::end_phrase() {
    hear();
    hand_on(cutter_.flush());
}

void Track::hand_on(std::optional<audio_in::PhraseCutter::Phrase> phrase) {
    if (!phrase) return;
    note(writer_.flush());
    const uint64_t end = writer_.samples() - cutter_.collected().size();
    transcriber_.add({side_, end - phrase->size(), phrase->size()});
}

void Track::note(base::Result<> result) {
    if (!result && !state_.error) state_.error = std::move(result.error());
}

}  // namespace calls
