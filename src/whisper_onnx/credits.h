#pragma once

#include <string_view>

namespace whisper_onnx {

// Whether this is what stands under films and videos. The model learned it from subtitles and writes it for
// noise.
bool is_credit(std::string_view text);

}  // namespace whisper_onnx
