#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace base {

inline constexpr uint32_t kSpeechRate = 16'000;  // Hz; what recognition takes

// Where speech without a pause is best cut: the middle of the quietest 0.1 s in its last third.
size_t quietest_place(std::span<const float> samples);

}  // namespace base
