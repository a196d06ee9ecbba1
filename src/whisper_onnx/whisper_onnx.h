#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "asr/asr.h"

namespace whisper_onnx {

// The Whisper engine from the files of one model folder. It writes down windows of 30 s with the times of
// their sentences, hears again what the model left out, and spreads the words over their sentence.
base::Result<std::unique_ptr<asr::AsrEngine>> load(const std::filesystem::path& folder,
                                                   std::string_view language, bool accelerate);

}  // namespace whisper_onnx
