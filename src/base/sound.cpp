#include "base/sound.h"

#include <algorithm>
#include <limits>

namespace base {

size_t quietest_place(std::span<const float> samples, size_t from) {
    constexpr size_t kMoment = kSpeechRate / 10, kStep = kMoment / 4;
    size_t best = samples.size();
    float least = std::numeric_limits<float>::infinity();
    for (size_t at = from; at + kMoment <= samples.size(); at += kStep) {
        float sum = 0;
        for (float sample : samples.subspan(at, kMoment)) sum += sample * sample;
        if (sum >= least) continue;
        least = sum;
        best = at + kMoment / 2;
    }
    return best;
}

void Downmix::add(std::span<const Frame> piece, std::vector<float>& mono) {
    constexpr float kStep = 1.0f / 80;  // from sum to side in 5 ms at most, without a click
    float left = 0, right = 0, sum = 0;
    for (const Frame& frame : piece) {
        left += frame.left * frame.left;
        right += frame.right * frame.right;
        sum += (frame.left + frame.right) * (frame.left + frame.right);
    }
    // Of two that are about as loud the one taken before stays.
    if (std::max(left, right) > 2 * std::min(left, right)) prefers_right_ = right > left;
    Frame wanted = both_;
    if (sum < (left + right) / 2) wanted = prefers_right_ ? Frame{0, 1} : Frame{1, 0};
    for (const Frame& frame : piece) {
        gains_.left += std::clamp(wanted.left - gains_.left, -kStep, kStep);
        gains_.right += std::clamp(wanted.right - gains_.right, -kStep, kStep);
        mono.push_back(frame.left * gains_.left + frame.right * gains_.right);
    }
}

}  // namespace base
