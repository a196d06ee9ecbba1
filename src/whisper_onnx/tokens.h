#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace whisper_onnx {

namespace fs = std::filesystem;

base::Result<base::Json> read_json(const fs::path& file);

// The vocabulary of a model: pieces of UTF-8 written with one visible character for each byte.
class Tokens {
public:
    static base::Result<Tokens> read(const fs::path& folder);

    std::optional<int64_t> find(std::string_view text) const;
    std::vector<int64_t> languages() const;     // tokens like "<|ru|>"
    std::string language(int64_t token) const;  // "ru"
    // Text of a token list. Special tokens ("<|…|>") and unknown ones leave no trace.
    std::string text(std::span<const int64_t> tokens) const;

private:
    std::unordered_map<std::string, int64_t> ids_;
    std::unordered_map<int64_t, std::string> texts_;
};

}  // namespace whisper_onnx
