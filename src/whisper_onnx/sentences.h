#pragma once

#include "asr/windows.h"
#include "whisper_onnx/writer.h"

namespace whisper_onnx {

// Some tokens of a text, and when they are said: seconds of the window.
struct Sentence {
    std::span<const int64_t> tokens;
    float start, end;
    float chance;  // of its first token
};

// The sentences that stand between the times of a text, moved to the pauses close to them.
std::vector<Sentence> sentences_of(const Text& text, const Special& special, const asr::Window& window);

// Whether one lasts so much longer than anyone takes to say it that the model has passed over others.
bool passes_over(std::span<const Sentence> sentences, const Tokens& tokens);

// The times of its clauses follow from their letters and from the pauses, those of the words from their
// letters.
asr::Segments words_of(const Sentence& sentence, const Tokens& tokens, const asr::Window& window);

}  // namespace whisper_onnx
