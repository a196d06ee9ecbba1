#include "asr/windows.h"

#include <algorithm>
#include <limits>

#include "base/sound.h"

namespace asr {

namespace {

// The middle of the quietest 0.1 s in the last third.
size_t quietest_place(std::span<const float> samples) {
    constexpr size_t kMoment = base::kSpeechRate / 10, kStep = kMoment / 4;
    size_t best = samples.size();
    float least = std::numeric_limits<float>::infinity();
    for (size_t at = samples.size() * 2 / 3; at + kMoment <= samples.size(); at += kStep) {
        float sum = 0;
        for (float sample : samples.subspan(at, kMoment)) sum += sample * sample;
        if (sum >= least) continue;
        least = sum;
        best = at + kMoment / 2;
    }
    return best;
}

}  // namespace

void Window::add(std::span<const float> recording, Stretch stretch) {
    parts.push_back({samples.size(), stretch.begin});
    auto added = recording.subspan(stretch.begin, stretch.size());
    samples.insert(samples.end(), added.begin(), added.end());
}

Segments Window::in_recording(Segments words) const {
    constexpr double kRate = base::kSpeechRate;
    float earliest = 0;
    for (AsrSegment& word : words) {
        const double middle = (word.start + word.end) / 2 * kRate;
        auto after = std::ranges::upper_bound(parts, std::max(middle, 0.0), {}, &Part::at);
        const Part& part = *(after - 1);
        const size_t last = after == parts.end() ? samples.size() : after->at;
        auto moved = [&](double seconds) {
            const double at = std::clamp(seconds * kRate, double(part.at), double(last));
            return static_cast<float>((at - double(part.at) + double(part.begin)) / kRate);
        };
        word.start = std::max(moved(word.start), earliest);
        word.end = std::max(moved(word.end), word.start);
        earliest = word.start;
    }
    return words;
}

std::optional<Window> WindowCutter::next() {
    Window window;
    while (ahead_ && window.samples.size() + ahead_->size() <= longest_) {
        window.add(samples_, *ahead_);
        ahead_ = speech_.next();
    }
    if (!window.parts.empty()) return window;
    if (!ahead_) return std::nullopt;
    const size_t length = quietest_place(samples_.subspan(ahead_->begin, longest_));
    window.add(samples_, {ahead_->begin, ahead_->begin + length});
    ahead_->begin += length;
    return window;
}

}  // namespace asr
