#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The sound between the steps of a chain.
namespace live_filters {

inline constexpr size_t kSampleRate = 48000;
inline constexpr size_t kFrameBytes = 2 * sizeof(float);

// What the converter must be told before an input of it, or of the same with other samples.
inline std::vector<std::string> raw_options(const char* samples = "f32le") {
    return {"-f", samples, "-ar", "48000", "-ac", "2"};
}

}  // namespace live_filters
