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

// At the seam close to this time, or else where it is quietest.
float at_pause(const Window& window, float seconds) {
    constexpr float kClose = 0.5f;
    for (const Window::Part& part : window.parts)
        if (std::abs(seconds_of(part.at) - seconds) < kClose) return seconds_of(part.at);
    auto place = [](float second) { return static_cast<size_t>(std::max(second, 0.0f) * base::kSpeechRate); };
    const size_t until = std::min(place(seconds + kClose), window.samples.size());
    return seconds_of(base::quietest_place(std::span(window.samples).first(until), place(seconds - kClose)));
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

// When these clauses end. Each seam within the sentence is the end of the clause closest to it.
std::vector<float> times_of(std::span<const size_t> clauses, const Sentence& sentence, const Tokens& tokens,
                            const Window& window) {
    constexpr float kClose = 1;  // seconds
    auto letters = [&](size_t count) {
        return static_cast<float>(base::to_utf32(tokens.text(sentence.tokens.first(count))).size());
    };
    const float length = sentence.end - sentence.start;
    std::vector<float> guessed, times;
    for (size_t count : clauses) {
        guessed.push_back(sentence.start + length * letters(count) / letters(sentence.tokens.size()));
        times.push_back(at_pause(window, guessed.back()));
    }
    for (const Window::Part& part : window.parts) {
        const float seam = seconds_of(part.at);
        if (clauses.empty() || seam <= sentence.start || seam >= sentence.end) continue;
        auto distance = [&](float time) { return std::abs(time - seam); };
        auto closest = std::ranges::min_element(guessed, {}, distance);
        if (distance(*closest) < kClose) times[static_cast<size_t>(closest - guessed.begin())] = seam;
    }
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
    float time = 0, before = 0;  // as the model said it, and moved to a pause
    for (auto at = tokens.begin(); at != tokens.end();) {
        if (is_time(*at)) {
            time = kStep * static_cast<float>(*at++ - special.zero()) - seconds_of(text.lead);
            before = std::clamp(at_pause(window, time), before, length);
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
