#include "whisper_onnx/writer.h"

#include <algorithm>
#include <cmath>

#include "asr/words.h"

namespace whisper_onnx {

namespace {

constexpr size_t kLongestText = 444;  // tokens
constexpr int kLost = 3;              // circles after which a text doesn't come back to what is said
constexpr size_t kTimes = 1501;       // tokens, from 0.00 to 30.00

// Whether the token would say the same sequence once more than anybody does without a pause.
bool goes_in_circles(std::span<const int64_t> said, int64_t token, size_t pauses) {
    constexpr size_t kOften = 4, kLongest = 40;
    const size_t most = std::max(kOften, pauses);
    for (size_t length = 1; length <= kLongest && length * most <= said.size(); ++length) {
        auto tail = said.last(length * most);
        if (tail.front() == token &&
            std::ranges::equal(tail.subspan(length), tail.first(tail.size() - length)))
            return true;
    }
    return false;
}

// "[BLANK_AUDIO]", "(laughter)", "*coughs*", "♪": what is in such marks was not said.
bool marks_sound(std::string_view text) {
    return text.find_first_of("[](){}<>*") != text.npos || text.contains("♪") || text.contains("♫");
}

}  // namespace

float chance_of(std::span<const float> scores, int64_t token) {
    const float score = scores[static_cast<size_t>(token)];
    double sum = 0;
    for (float other : scores) sum += std::exp(other - score);
    return static_cast<float>(1 / sum);
}

Writer::Writer(const Model& model, const Tokens& tokens, const Special& special)
    : model_(model), special_(special) {
    for (int64_t token = 0; token < special_.end; ++token)
        barred_.push_back(marks_sound(tokens.text({&token, 1})));
}

base::Result<> Writer::write_down(std::vector<Text>& texts, const asr::Tensor& states, Memory& memory,
                                  const asr::RunStopper& stopper) const {
    std::vector<int64_t> next;
    for (const Text& text : texts) next.push_back(text.language);
    auto scores = model_.read_on(next, states, memory, stopper);
    if (scores)
        scores = model_.read_on(std::vector(texts.size(), special_.transcribe), states, memory, stopper);

    for (size_t length = 0; scores; ++length) {
        for (size_t i = 0; i < texts.size(); ++i) {
            Text& text = texts[i];
            next[i] = text.finished ? special_.end : next_token(scores->last(i), text);
            if (text.finished) continue;
            text.chances.push_back(chance_of(scores->last(i), next[i]));
            text.finished = next[i] == special_.end || length == kLongestText || text.circles == kLost;
            if (!text.finished) text.tokens.push_back(next[i]);
        }
        if (std::ranges::all_of(texts, &Text::finished)) return {};
        scores = model_.read_on(next, states, memory, stopper);
    }
    return base::pass(scores);
}

int64_t Writer::next_token(std::span<const float> scores, Text& text) const {
    const std::vector<int64_t>& tokens = text.tokens;
    const asr::Stretch allowed = next_times(tokens);
    const std::span<const float> times = scores.subspan(allowed.begin, allowed.size());
    const bool words_may_follow = !tokens.empty() && (!special_.is_time(tokens.back()) || times.empty());
    std::vector<int64_t> said;
    std::ranges::copy_if(tokens, std::back_inserter(said),
                         [&](int64_t token) { return !special_.is_time(token); });
    std::vector<int64_t> passed_over;
    while (true) {
        int64_t best = special_.end;
        float top = scores[static_cast<size_t>(best)];
        for (size_t token = 0; words_may_follow && token < barred_.size(); ++token) {
            if (scores[token] <= top || barred_[token] || std::ranges::count(passed_over, token)) continue;
            top = scores[token];
            best = static_cast<int64_t>(token);
        }
        float any_time = 0;  // its chance, against that of the best word
        for (float score : times) any_time += std::exp(score - top);
        if (tokens.empty() || any_time > 1) best = static_cast<int64_t>(allowed.begin) + asr::best_of(times);
        if (best >= special_.end || !goes_in_circles(said, best, text.pauses)) {
            text.circles += !passed_over.empty();
            return best;
        }
        passed_over.push_back(best);
    }
}

// The time tokens that may come next. The model was taught texts in which a sentence stands between two
// times, none is earlier than the one before it, and the first lies in the first second.
asr::Stretch Writer::next_times(std::span<const int64_t> tokens) const {
    constexpr size_t kFirstSecond = 51;
    const auto zero = static_cast<size_t>(special_.zero()), end = zero + kTimes;
    if (tokens.empty()) return {zero, zero + kFirstSecond};
    const auto last = std::ranges::find_if(tokens.rbegin(), tokens.rend(),
                                           [&](int64_t token) { return special_.is_time(token); });
    if (last != tokens.rbegin()) return {static_cast<size_t>(*last) + 1, end};
    const bool begins = tokens.size() == 1 || special_.is_time(tokens[tokens.size() - 2]);
    return {begins ? end : static_cast<size_t>(*last), end};
}

}  // namespace whisper_onnx
