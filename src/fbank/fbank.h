#pragma once

#include <cstddef>
#include <span>
#include <vector>

// What the voice models hear: how loud each of 80 pitch bands is, every 10 ms.
namespace fbank {

inline constexpr size_t kBins = 80;

enum class Window { hamming, hann85 };

// Rows of 80 values from sound with 16,000 samples a second; none for less than 25 ms.
// The samples are multiplied by the scale first; it decides where quiet bands meet the floor of the
// logarithm.
std::vector<float> log_mel(std::span<const float> samples, Window window, float scale);

// Takes the mean of its column from every value: what microphone and room add all the time goes.
void remove_mean(std::vector<float>& rows);

}  // namespace fbank
