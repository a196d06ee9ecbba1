#include "asr/words.h"

#include <algorithm>
#include <limits>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "models/models.h"

namespace asr {

namespace {

constexpr std::string_view kBlank = "<blk>";
constexpr std::string_view kUnknown = "<unk>";

std::string_view without_leading_space(std::string_view text) {
    std::string_view trimmed = base::trim(text);
    return trimmed.empty() ? trimmed : text.substr(static_cast<size_t>(trimmed.data() - text.data()));
}

}  // namespace

base::Result<Vocab> read_vocab(const fs::path& file) {
    auto text = base::read_file(file);
    if (!text) return base::pass(text);
    auto damaged = [&](std::string_view why) {
        return std::unexpected(models::reject_model_file(file, why));
    };
    if (!base::is_utf8(*text)) return damaged("не текст");
    Vocab vocab;
    for (std::string_view line : base::split_lines(*text)) {
        const size_t space = line.rfind(' ');
        if (space == std::string_view::npos) continue;
        std::string_view number = line.substr(space + 1);
        if (number.starts_with('+')) number.remove_prefix(1);
        auto id = base::parse_int<int64_t>(number);
        if (!id) return damaged(fmt::format("«{}» — не номер", line.substr(space + 1)));
        vocab.texts[*id] = base::replace_all(std::string(line.substr(0, space)), "▁", " ");
    }
    auto blank = std::ranges::find(vocab.texts, kBlank, [](const auto& entry) { return entry.second; });
    vocab.blank = blank != vocab.texts.end() ? blank->first : static_cast<int64_t>(vocab.texts.size()) - 1;
    return vocab;
}

Segments tokens_to_words(const Vocab& vocab, const std::vector<int64_t>& tokens,
                         const std::vector<int64_t>& frames, float stride) {
    Segments words;
    for (size_t i = 0; i < std::min(tokens.size(), frames.size()); ++i) {
        auto found = vocab.texts.find(tokens[i]);
        if (found == vocab.texts.end() || found->second == kUnknown) continue;
        const std::string& text = found->second;
        const float start = stride * static_cast<float>(frames[i]), end = stride + start;
        if (words.empty() || text.starts_with(' ')) {
            words.push_back({std::string(without_leading_space(text)), start, end});
        } else {
            words.back().text += text;
            words.back().end = std::max(words.back().end, end);
        }
    }
    return words;
}

int64_t best_of(std::span<const float> values) {
    float best = -std::numeric_limits<float>::infinity();
    size_t index = 0;
    for (size_t i = 0; i < values.size(); ++i) {
        if (values[i] > best) {
            best = values[i];
            index = i;
        }
    }
    return static_cast<int64_t>(index);
}

}  // namespace asr
