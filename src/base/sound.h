#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace base {

inline constexpr uint32_t kSpeechRate = 16'000;  // Hz; what recognition takes

// The middle of the quietest 0.1 s that begins there or later.
size_t quietest_place(std::span<const float> samples, size_t from);
// Where speech without a pause is best cut: the quietest place in its last third.
inline size_t quietest_place(std::span<const float> samples) {
    return quietest_place(samples, samples.size() * 2 / 3);
}

}  // namespace base
