#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "asr/asr.h"

namespace asr {

struct Vocab {
    std::unordered_map<int64_t, std::string> texts;  // a text that begins a word begins with a blank
    int64_t blank = 0;                               // the token that stands for nothing
};
base::Result<Vocab> read_vocab(const fs::path& file);

// Tokens with their frame numbers become words; each frame lasts stride seconds.
Segments tokens_to_words(const Vocab& vocab, const std::vector<int64_t>& tokens,
                         const std::vector<int64_t>& frames, float stride);

// Index of the largest value, the first of equals; 0 when there is none.
int64_t best_of(std::span<const float> values);

}  // namespace asr
