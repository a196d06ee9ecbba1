#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "asr/asr.h"

namespace whisper_onnx {

// The Whisper engine from the files of one model folder. It writes down windows of 30 s, asks the model when
// each sentence ended, and spreads the words over their sentence.
base::Result<std::unique_ptr<asr::AsrEngine>> load(const std::filesystem::path& folder,
                                                   std::string_view language, bool accelerate);

}  // namespace whisper_onnx
