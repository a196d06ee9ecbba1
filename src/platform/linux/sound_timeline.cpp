#include "platform/linux/sound_timeline.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace platform::native {

namespace {

// All in milliseconds.
constexpr int kOnItsWay = 60;   // silence is certain only this long after: sound may have begun meanwhile
constexpr int kPatience = 500;  // with an input that stalls; a busy server sends its sound late, but whole
constexpr int kMeasured = 2000, kSettled = 300;
constexpr int kInStep = 5;
constexpr int kCanWait = 15, kBetweenPhrases = 600;
constexpr int kJump = 40;        // more than a clock drifts: sound was lost, or silence put in its place
constexpr int kFarAhead = 1000;  // no pause to shorten has come for too long
constexpr int kPause = 100;      // the shortest that is left out of what came too late
constexpr float kQuiet = 0.005f;

bool is_quiet(std::span<const float> samples) {
    return std::ranges::all_of(samples, [](float sample) { return std::abs(sample) < kQuiet; });
}

}  // namespace

void SoundTimeline::add(uint64_t id, std::span<const float> samples, int64_t now) {
    if (samples.empty()) return;
    Input& input = inputs_[id];
    if (!input.flows) {
        add_silence(input, now - frames_of(samples.size()) - end_of(input));
        input = {std::move(input.waiting), true, now, INT64_MAX, now, 0};
    } else if (now - input.heard > frames_in(kPatience)) {
        // We were the ones who stalled, and the server keeps only so much: what is missing is made good at
        // once, or it would tear the next sentence.
        input.least_delay = INT64_MAX;
        input.measured_since = now - frames_in(kMeasured - kSettled);
    }
    input.heard = now;
    // Nothing can have been captured later than now: silence was put where some of this belongs. A server
    // that had stalled, too, sends silence for all that time, which would cost as much of the speech that
    // follows.
    const int64_t early = end_of(input) + frames_of(samples.size()) + input.correction - now;
    std::vector<float> kept;
    if (early > frames_in(kJump)) samples = kept = shortened(samples, early);
    if (!samples.empty()) add_corrected(input, samples);
    measure(input, now);
}

// Without so many frames of its pauses, or with none.
std::vector<float> SoundTimeline::shortened(std::span<const float> samples, int64_t frames) const {
    std::vector<float> kept;
    while (!samples.empty()) {
        auto piece = samples.first(std::min(samples.size(), samples_of(frames_in(kPause))));
        samples = samples.subspan(piece.size());
        if (is_quiet(piece)) {
            const int64_t left_out = std::min(frames, frames_of(piece.size()));
            frames -= left_out;
            piece = piece.subspan(samples_of(left_out));
        }
        kept.insert(kept.end(), piece.begin(), piece.end());
    }
    return kept;
}

void SoundTimeline::end(uint64_t id) {
    if (auto found = inputs_.find(id); found != inputs_.end()) found->second.flows = false;
}

void SoundTimeline::excuse(int64_t frames) {
    for (auto& [id, input] : inputs_) {
        input.heard += frames;
        input.measured_since += frames;
    }
}

void SoundTimeline::add_silence(Input& input, int64_t frames) const {
    if (frames > 0) input.waiting.resize(input.waiting.size() + samples_of(frames));
}

// Drift is made good between phrases: in one of the microphone's, the least shift hides that it only heard
// the loudspeakers. When no pause comes, by a frame at a time, which nobody hears; a jump by silence, added
// or left out.
void SoundTimeline::add_corrected(Input& input, std::span<const float> samples) const {
    input.quiet = is_quiet(samples) ? input.quiet + frames_of(samples.size()) : 0;
    const bool in_phrase = input.quiet < frames_in(kBetweenPhrases);
    int64_t change = std::clamp<int64_t>(input.correction, -1, 1);
    if (in_phrase && std::abs(input.correction) <= frames_in(kCanWait)) {
        change = 0;
    } else if (input.correction > (in_phrase ? frames_in(kJump) : 0)) {
        change = input.correction;
        add_silence(input, change);
    } else if (input.correction > 0) {
        auto first = samples.first(channels_);
        input.waiting.insert(input.waiting.end(), first.begin(), first.end());
    } else if (input.correction < 0) {
        if (input.correction < -frames_in(kFarAhead) || input.quiet > 0)
            change = std::max(input.correction, -frames_of(samples.size()));
        samples = samples.subspan(samples_of(-change));
    }
    input.waiting.insert(input.waiting.end(), samples.begin(), samples.end());
    input.correction -= change;
}

void SoundTimeline::measure(Input& input, int64_t now) const {
    input.least_delay = std::min(input.least_delay, now - end_of(input) - input.correction);
    if (now - input.measured_since < frames_in(kMeasured)) return;
    if (std::abs(input.least_delay) > frames_in(kInStep)) input.correction += input.least_delay;
    input.least_delay = INT64_MAX;
    input.measured_since = now;
}

std::span<const float> SoundTimeline::take(int64_t now) {
    std::optional<int64_t> certain;
    for (auto& [id, input] : inputs_) {
        if (now - input.heard > frames_in(kPatience)) input.flows = false;
        if (input.flows) certain = std::min(certain.value_or(INT64_MAX), end_of(input));
    }
    return mix_until(certain.value_or(now - frames_in(kOnItsWay)));
}

std::span<const float> SoundTimeline::take_rest(int64_t end) {
    for (const auto& [id, input] : inputs_) end = std::max(end, end_of(input));
    return mix_until(end);
}

std::span<const float> SoundTimeline::mix_until(int64_t end) {
    int64_t frames = std::clamp<int64_t>(end - position_, 0, rate_);
    mix_.assign(samples_of(frames), 0);
    for (auto& [id, input] : inputs_) {
        size_t count = std::min(mix_.size(), input.waiting.size());
        for (size_t i = 0; i < count; ++i) mix_[i] += input.waiting[i];
        input.waiting.erase(input.waiting.begin(), input.waiting.begin() + static_cast<ptrdiff_t>(count));
    }
    if (inputs_.size() > 1)
        for (float& sample : mix_) sample = std::clamp(sample, -1.0f, 1.0f);
    std::erase_if(inputs_, [](const auto& one) { return !one.second.flows && one.second.waiting.empty(); });
    position_ += frames;
    return mix_;
}

}  // namespace platform::native
