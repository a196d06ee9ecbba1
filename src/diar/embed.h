#pragma once

#include <span>

#include "diar/diar.h"
#include "fbank/fbank.h"

namespace diar {

base::Result<asr::Session> open_model(const std::filesystem::path& file, bool accelerate);

// Empty for less than a quarter of a second; of long sound the middle five seconds count.
base::Result<Embedding> embed(const asr::Session& model, std::span<const float> samples,
                              fbank::Window window);

// Each embedding model was trained with a window of its own.
inline constexpr fbank::Window kClWindow = fbank::Window::hamming;
inline constexpr fbank::Window kXvWindow = fbank::Window::hann85;

}  // namespace diar
