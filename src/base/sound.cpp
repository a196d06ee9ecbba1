#include "base/sound.h"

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

}  // namespace base
