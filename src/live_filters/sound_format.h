#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The sound between the steps of a chain.
namespace live_filters {

inline constexpr size_t kSampleRate = 48000;
inline constexpr size_t kFrameBytes = 2 * sizeof(float);

// The converter's arguments for reading it.
inline std::vector<std::string> raw_input(std::string address) {
    return {"-f", "f32le", "-ar", "48000", "-ac", "2", "-i", std::move(address)};
}

}  // namespace live_filters
