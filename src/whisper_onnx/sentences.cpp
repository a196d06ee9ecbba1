#include "whisper_onnx/sentences.h"

#include <algorithm>
#include <cmath>

#include "base/sound.h"
#include "base/text.h"
#include "whisper_onnx/model.h"

namespace whisper_onnx {

namespace {

using asr::Segments;
using asr::Window;

float seconds_of(size_t samples) {
    return static_cast<float>(samples) / base::kSpeechRate;
}

// At a seam close to this time, unless another one is closer to it; else where it is quietest.
float at_pause(const Window& window, float time, std::span<const float> times) {
    constexpr float kRounded = 1, kNear = 0.5f;  // seconds; the model often says whole ones
    std::optional<float> pause;
    for (const Window::Part& part : window.parts) {
        const float seam = seconds_of(part.at);
        auto distance = [&](float other) { return std::abs(other - seam); };
        const bool taken =
            std::ranges::any_of(times, [&](float other) { return distance(other) < distance(time); });
        if (!taken && distance(time) < (pause ? std::abs(*pause - time) : kRounded)) pause = seam;
    }
    if (pause) return *pause;
    auto place = [](float second) { return static_cast<size_t>(std::max(second, 0.0f) * base::kSpeechRate); };
    const size_t until = std::min(place(time + kNear), window.samples.size());
    return seconds_of(base::quietest_place(std::span(window.samples).first(until), place(time - kNear)));
}

std::vector<std::string> split_words(std::string_view text) {
    std::vector<std::string> words(1);
    for (char32_t character : base::to_utf32(text)) {
        if (!base::is_white_space(character))
            base::append_utf8(words.back(), character);
        else if (!words.back().empty())
            words.emplace_back();
    }
    if (words.back().empty()) words.pop_back();
    return words;
}

void add_words(Segments& segments, std::string_view text, float start, float end) {
    const std::vector<std::string> words = split_words(text);
    std::vector<float> until = {0};
    for (const std::string& word : words)
        until.push_back(until.back() + static_cast<float>(base::to_utf32(word).size()) + 1);
    for (size_t i = 0; i < words.size(); ++i)
        segments.push_back({words[i], start + (end - start) * until[i] / until.back(),
                            start + (end - start) * until[i + 1] / until.back()});
}

float letters_in(std::span<const int64_t> text, const Tokens& tokens) {
    return static_cast<float>(base::to_utf32(tokens.text(text)).size());
}

// How many tokens there are up to the end of each clause but the last.
std::vector<size_t> clause_ends(std::span<const int64_t> sentence, const Tokens& tokens) {
    std::vector<size_t> ends;
    for (size_t i = 0; i + 1 < sentence.size(); ++i) {
        const std::string text = tokens.text(sentence.subspan(i, 1));
        if (text.empty() || !std::string_view(".,!?;:").contains(text.back())) continue;
        if (tokens.text(sentence.subspan(i + 1, 1)).starts_with(' ')) ends.push_back(i + 1);
    }
    return ends;
}

// When these clauses end.
std::vector<float> times_of(std::span<const size_t> clauses, const Sentence& sentence, const Tokens& tokens,
                            const Window& window) {
    auto letters = [&](size_t count) { return letters_in(sentence.tokens.first(count), tokens); };
    const float length = sentence.end - sentence.start;
    std::vector<float> guessed = {sentence.start, sentence.end}, times;
    for (size_t count : clauses)
        guessed.push_back(sentence.start + length * letters(count) / letters(sentence.tokens.size()));
    for (float time : std::span(guessed).subspan(2)) times.push_back(at_pause(window, time, guessed));
    return times;
}

}  // namespace

std::vector<Sentence> sentences_of(const Text& text, const Special& special, const Window& window) {
    const std::span<const int64_t> tokens = text.tokens;
    constexpr float kStep = 0.02f;                     // seconds from one time token to the next
    constexpr float kShortest = 0.25f, kAtEnd = 0.5f;  // seconds
    const float length = seconds_of(window.samples.size());
    auto is_time = [&](int64_t token) { return special.is_time(token); };
    std::vector<Sentence> sentences;
    auto time_of = [&](int64_t token) {
        return kStep * static_cast<float>(token - special.zero()) - seconds_of(text.lead);
    };
    std::vector<float> times;
    for (int64_t token : tokens)
        if (is_time(token)) times.push_back(time_of(token));
    float time = 0, before = 0;  // as the model said it, and moved to a pause
    for (auto at = tokens.begin(); at != tokens.end();) {
        if (is_time(*at)) {
            time = time_of(*at++);
            before = std::clamp(at_pause(window, time, times), before, length);
            if (!sentences.empty() && time < length - kAtEnd)
                sentences.back().end = std::min(sentences.back().end, before);
            continue;
        }
        if (time > length - kShortest) break;  // what would begin after the sound is made up
        const auto end = std::find_if(at, tokens.end(), is_time);
        sentences.push_back(
            {{at, end}, before, length, text.chances[static_cast<size_t>(at - tokens.begin())]});
        at = end;
    }
    return sentences;
}

bool passes_over(std::span<const Sentence> sentences, const Tokens& tokens) {
    constexpr float kLong = 10, kSlowest = 3;  // seconds, letters a second
    return std::ranges::any_of(sentences, [&](const Sentence& sentence) {
        const float length = sentence.end - sentence.start;
        return length > kLong && letters_in(sentence.tokens, tokens) < kSlowest * length;
    });
}

Segments words_of(const Sentence& sentence, const Tokens& tokens, const Window& window) {
    std::vector<size_t> ends = clause_ends(sentence.tokens, tokens);
    std::vector<float> times = times_of(ends, sentence, tokens, window);
    ends.push_back(sentence.tokens.size());
    times.push_back(sentence.end);
    Segments words;
    size_t begin = 0;
    float from = sentence.start;
    for (size_t i = 0; i < ends.size(); ++i) {
        const float to = std::clamp(times[i], from, sentence.end);
        add_words(words, tokens.text(sentence.tokens.subspan(begin, ends[i] - begin)), from, to);
        begin = ends[i];
        from = to;
    }
    return words;
}

}  // namespace whisper_onnx
