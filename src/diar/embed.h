#pragma once

#include <span>

#include "diar/diar.h"
#include "fbank/fbank.h"

namespace diar {

base::Result<asr::Session> open_model(const std::filesystem::path& file, bool accelerate);

// How an embedding model heard its sound when it was trained.
struct Hearing {
    fbank::Window window;
    float scale;  // of samples from -1 to 1
};
inline constexpr Hearing kClHearing{fbank::Window::hamming, 32768};
inline constexpr Hearing kXvHearing{fbank::Window::hann85, 1};

// Empty for less than a quarter of a second; of long sound the middle five seconds count.
base::Result<Embedding> embed(const asr::Session& model, std::span<const float> samples, Hearing hearing);

}  // namespace diar
