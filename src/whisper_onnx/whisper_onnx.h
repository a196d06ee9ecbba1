#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "asr/asr.h"

namespace whisper_onnx {

// The Whisper engine from the files of one model folder. It recognises windows of 30 s without timestamps and
// spreads the words of a window evenly over it.
base::Result<std::unique_ptr<asr::AsrEngine>> load(const std::filesystem::path& folder,
                                                   std::string_view language, bool accelerate);

}  // namespace whisper_onnx
