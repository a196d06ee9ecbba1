#pragma once

#include <cstdint>

namespace base {

inline constexpr uint32_t kSpeechRate = 16'000;  // Hz; what recognition takes

}  // namespace base
