#include "whisper_onnx/tokens.h"

#include <algorithm>
#include <array>

#include "base/files.h"
#include "base/text.h"
#include "models/file_names.h"
#include "models/models.h"

namespace whisper_onnx {

namespace {

constexpr bool is_visible(int byte) {
    return (byte >= 33 && byte <= 126) || (byte >= 161 && byte <= 172) || byte >= 174;
}

// Visible bytes stand for themselves, the other 68 for the characters from 256 on. -1: no byte.
constexpr std::array<int, 324> kByteOfCharacter = [] {
    std::array<int, 324> bytes{};
    bytes.fill(-1);
    int next = 256;
    for (int byte = 0; byte < 256; ++byte) bytes[is_visible(byte) ? byte : next++] = byte;
    return bytes;
}();

// "<|ru|>", "<|yue|>"; the other special tokens have longer names or digits.
bool names_language(std::string_view text) {
    if (!text.starts_with("<|") || !text.ends_with("|>") || text.size() < 6 || text.size() > 7) return false;
    return std::ranges::all_of(text.substr(2, text.size() - 4), [](char c) { return c >= 'a' && c <= 'z'; });
}

}  // namespace

base::Result<base::Json> read_json(const fs::path& file) {
    auto text = base::read_file(file);
    if (!text) return base::pass(text);
    return base::parse_json(*text);
}

base::Result<Tokens> Tokens::read(const fs::path& folder) {
    const fs::path file = folder / models::whisper::kVocab;
    auto text = base::read_file(file);
    if (!text) return base::pass(text);
    auto vocabulary = base::parse_json(*text);
    if (!vocabulary) return std::unexpected(models::reject_model_file(file, vocabulary.error().text));
    const fs::path extra = folder / models::whisper::kAddedTokens;
    auto added = read_json(extra);
    if (!added && base::is_regular_file(extra))
        return std::unexpected(models::reject_model_file(extra, added.error().text));

    Tokens tokens;
    for (const auto* part : {&vocabulary, &added}) {
        if (!*part || !(*part)->is_object()) continue;
        for (const auto& [text, id] : (*part)->items())
            if (id.is_number_integer()) tokens.ids_[text] = id.template get<int64_t>();
    }
    for (const auto& [text, id] : tokens.ids_) tokens.texts_[id] = text;
    return tokens;
}

std::optional<int64_t> Tokens::find(std::string_view text) const {
    auto found = ids_.find(std::string(text));
    return found == ids_.end() ? std::nullopt : std::optional(found->second);
}

std::vector<int64_t> Tokens::languages() const {
    std::vector<int64_t> found;
    for (const auto& [text, id] : ids_)
        if (names_language(text)) found.push_back(id);
    return found;
}

std::string Tokens::language(int64_t token) const {
    const std::string& name = texts_.at(token);
    return name.substr(2, name.size() - 4);
}

std::string Tokens::text(std::span<const int64_t> tokens) const {
    std::string bytes;
    for (int64_t token : tokens) {
        auto found = texts_.find(token);
        if (found == texts_.end() || found->second.starts_with("<|")) continue;
        for (char32_t character : base::to_utf32(found->second))
            if (character < kByteOfCharacter.size() && kByteOfCharacter[character] >= 0)
                bytes += static_cast<char>(kByteOfCharacter[character]);
    }
    return base::repair_utf8(bytes);
}

}  // namespace whisper_onnx
