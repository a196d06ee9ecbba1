#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace whisper_onnx {

// Tokens that stand for no text.
struct Special {
    int64_t start, end, transcribe, no_timestamps;  // the next one is the time 0.00
    std::optional<int64_t> silence;
    std::vector<int64_t> languages;  // to choose from; one when the user named it

    int64_t zero() const { return no_timestamps + 1; }
    bool is_time(int64_t token) const { return token > no_timestamps; }
};

}  // namespace whisper_onnx
