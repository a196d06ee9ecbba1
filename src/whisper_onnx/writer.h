#pragma once

#include "asr/voice.h"
#include "whisper_onnx/model.h"
#include "whisper_onnx/special.h"
#include "whisper_onnx/tokens.h"

namespace whisper_onnx {

// What is said in a window.
struct Text {
    int64_t language = 0;
    size_t lead = kLead;            // the silence that the model heard before the window
    std::vector<int64_t> tokens{};  // sentences, each between the times of its start and its end
    std::vector<float> chances{};   // of each token, and of the end
    size_t pauses = 0;              // of the speech, which may be repeated after each of them
    int circles = 0;                // how often it would have said the same once more
    bool finished = false;
};

// Writes down what the model hears, token by token.
class Writer {
public:
    Writer(const Model& model, const Tokens& tokens, const Special& special);

    // Goes on with all texts that aren't finished: the memory has read their start token.
    base::Result<> write_down(std::vector<Text>& texts, const asr::Tensor& states, Memory& memory,
                              const asr::RunStopper& stopper) const;

private:
    int64_t next_token(std::span<const float> scores, Text& text) const;
    asr::Stretch next_times(std::span<const int64_t> tokens) const;

    const Model& model_;
    const Special& special_;
    std::vector<char> barred_;  // by token: stands for a sound
};

float chance_of(std::span<const float> scores, int64_t token);

}  // namespace whisper_onnx
