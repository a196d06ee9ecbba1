#include "whisper_onnx/listener.h"

#include <algorithm>
#include <cmath>

#include "asr/pieces.h"
#include "asr/words.h"
#include "base/sound.h"
#include "base/text.h"
#include "whisper_onnx/credits.h"
#include "whisper_onnx/sentences.h"

namespace whisper_onnx {

namespace {

using asr::RunStopper;
using asr::Segments;
using asr::Tensor;
using asr::Window;

constexpr size_t kWindowsAtOnce = 4;  // their texts are written side by side

bool has_words(std::string_view text) {
    return std::ranges::any_of(base::to_utf32(text),
                               [](char32_t c) { return base::is_alphabetic(c) || base::is_numeric(c); });
}

// The window cut in its pauses, and also in the short ones of a longer speech.
std::vector<asr::Stretch> sentences_in(const Window& window) {
    constexpr size_t kLongest = 4 * base::kSpeechRate;
    std::vector<asr::Stretch> sentences;
    for (size_t i = 0; i < window.parts.size(); ++i) {
        size_t begin = window.parts[i].at;
        const size_t end = i + 1 < window.parts.size() ? window.parts[i + 1].at : window.samples.size();
        while (end - begin > kLongest) {
            const size_t next =
                begin + base::quietest_place(std::span(window.samples).subspan(begin, kLongest));
            sentences.push_back({begin, next});
            begin = next;
        }
        sentences.push_back({begin, end});
    }
    return sentences;
}

float doubt_of(const Text& text) {
    float doubt = 0;
    for (float chance : text.chances) doubt -= std::log(chance);
    return doubt / static_cast<float>(text.chances.size());
}

// How many more words are right than wrong, by their chances. Their mean wouldn't tell texts apart: one that
// passes over half of the speech may be sure of the rest.
float worth_of(const Text& text, const Special& special) {
    constexpr float kEven = 0.5f;
    float worth = 0;
    for (size_t i = 0; i < text.tokens.size(); ++i)
        if (!special.is_time(text.tokens[i])) worth += text.chances[i] - kEven;
    return worth;
}

bool guessed_first_word(const Text& text) {
    constexpr float kSure = 0.6f;
    return text.tokens.size() > 1 && text.chances[1] < kSure;
}

// Credits that the sound gives no reason for: then the model began them against all odds.
bool is_made_up(const Sentence& sentence, const Tokens& tokens) {
    constexpr float kTold = 0.2f;
    return sentence.chance < kTold && is_credit(tokens.text(sentence.tokens));
}

// One window's row of what the model heard in several.
Tensor row_of(const Tensor& states, size_t row) {
    const int64_t length = states.shape()[1], width = states.shape()[2];
    return states.part(static_cast<int64_t>(row) * length * width, {1, length, width});
}

}  // namespace

Listener::Listener(const Parts& parts, asr::Speaker* speaker)
    : model_(parts.model),
      tokens_(parts.tokens),
      special_(parts.special),
      writer_(parts.writer),
      voices_(parts.voices),
      speaker_(speaker) {
    if (speaker_ && !known().language)
        spoken_ = tokens_.find(fmt::format("<|{}|>", speaker_->language)).value_or(0);
}

base::Result<Segments> Listener::transcribe(std::span<const float> samples, int pieces_at_once,
                                            const asr::AsrProgress& progress,
                                            const base::CancelFlag& cancel) {
    const auto turn = model_.turn_of(speaker_);
    auto recognise = [&](std::span<const Window> windows, const RunStopper& stopper) {
        return hear(windows, known(), stopper);
    };
    auto words = asr::recognise_speech(
        samples, voices_, {.longest = kLongest, .together = kWindowsAtOnce, .at_once = pieces_at_once},
        recognise, progress, cancel);
    if (spoken_ != 0) speaker_->language = tokens_.language(spoken_);
    return words;
}

Listener::Known Listener::known() const {
    if (special_.languages.empty()) return {.language = special_.start};
    if (special_.languages.size() == 1) return {.language = special_.languages.front()};
    return {.around = spoken_};
}

base::Result<std::vector<Segments>> Listener::hear(std::span<const Window> windows, const Known& known,
                                                   const RunStopper& stopper) {
    constexpr size_t kShortest = 6 * base::kSpeechRate;
    auto heard = write_down(windows, known, stopper);
    if (!heard) return base::pass(heard);
    std::vector<Segments> words;
    for (size_t i = 0; i < windows.size(); ++i) {
        auto& [text, shares, unproven] = (*heard)[i];
        if ((text.circles > 0 ||
             (!unproven && passes_over(sentences_of(text, special_, windows[i]), tokens_))) &&
            windows[i].samples.size() > kShortest)
            for (Window& half : windows[i].halves()) shares.push_back({std::move(half), text.language});
        auto found =
            shares.empty() ? words_in((*heard)[i], windows[i], stopper) : hear_shares(shares, stopper);
        if (!found) return base::pass(found);
        words.push_back(std::move(*found));
    }
    return words;
}

base::Result<Tensor> Listener::encode(std::span<const Window> windows, const RunStopper& stopper) const {
    std::vector<Tensor> heard;
    for (const Window& window : windows) {
        auto states = model_.encode(window.samples, kLead, speaker_, stopper);
        if (!states) return base::pass(states);
        heard.push_back(std::move(*states));
    }
    return heard.size() == 1 ? std::move(heard.front()) : Tensor::joined(heard);
}

base::Result<std::vector<Listener::Heard>> Listener::write_down(std::span<const Window> windows,
                                                                const Known& known,
                                                                const RunStopper& stopper) {
    constexpr float kMayBeSilent = 0.6f;
    auto states = encode(windows, stopper);
    if (!states) return base::pass(states);
    Memory memory{.of_file = !speaker_};
    auto scores = model_.read(std::vector(windows.size(), special_.start), *states, memory, stopper);
    if (!scores) return base::pass(scores);
    std::vector<Heard> heard(windows.size());
    std::vector<Text> texts(windows.size());
    for (size_t i = 0; i < windows.size(); ++i) {
        const std::span<const float> first = scores->last(i);
        texts[i].pauses = windows[i].parts.size();
        heard[i].unproven =
            known.left_out || (special_.silence && chance_of(first, *special_.silence) > kMayBeSilent);
        auto shares = shares_of(windows[i], known, first, row_of(*states, i), stopper);
        if (!shares) return base::pass(shares);
        texts[i].language = shares->front().language;
        texts[i].finished = shares->size() > 1;
        if (texts[i].finished) heard[i].shares = std::move(*shares);
    }
    if (auto done = writer_.write_down(texts, *states, memory, stopper); !done) return base::pass(done);
    for (size_t i = 0; i < windows.size(); ++i) {
        heard[i].text = std::move(texts[i]);
        if (!begins_unsurely(heard[i], windows[i])) continue;
        if (auto done = write_again(heard[i].text, windows[i], stopper); !done) return base::pass(done);
    }
    return heard;
}

// Whether the model guessed the first word. Only a recording's own beginning may lie within a word; to hear
// the others again, too, would take a fifth longer.
bool Listener::begins_unsurely(const Heard& heard, const Window& window) const {
    if (heard.unproven || window.parts.front().begin >= kLongest || (speaker_ && speaker_->hurry))
        return false;
    return guessed_first_word(heard.text);
}

// After a shorter silence the model hears other beginnings well, but may pass over what follows. The text
// that tells more stays.
base::Result<> Listener::write_again(Text& text, const Window& window, const RunStopper& stopper) const {
    constexpr size_t kShortLead = kLead / 3;
    auto states = model_.encode(window.samples, kShortLead, speaker_, stopper);
    if (!states) return base::pass(states);
    Memory memory{.of_file = !speaker_};
    if (auto read = model_.read({&special_.start, 1}, *states, memory, stopper); !read)
        return base::pass(read);
    std::vector<Text> again = {{.language = text.language, .lead = kShortLead, .pauses = text.pauses}};
    if (auto done = writer_.write_down(again, *states, memory, stopper); !done) return base::pass(done);
    if (again.front().circles <= text.circles && worth_of(again.front(), special_) > worth_of(text, special_))
        text = std::move(again.front());
    return {};
}

base::Result<Segments> Listener::hear_shares(std::span<const Share> shares, const RunStopper& stopper) {
    Segments words;
    for (const Share& share : shares) {
        auto found = hear({&share.window, 1}, {.language = share.language}, stopper);
        if (!found) return base::pass(found);
        std::ranges::move(share.window.in_recording(std::move(found->front())), std::back_inserter(words));
    }
    return words;
}

base::Result<Segments> Listener::words_in(Heard& heard, const Window& window, const RunStopper& stopper) {
    constexpr float kLeftOut = 1;  // seconds
    Text& text = heard.text;
    // Of a "No." by itself the model doubts the time and the mark, which are most of the text.
    if (heard.unproven && doubt_of(text) > 1 && guessed_first_word(text)) return Segments();
    if (!has_words(tokens_.text(text.tokens))) return Segments();

    Segments words;
    const float length = static_cast<float>(window.samples.size()) / base::kSpeechRate;
    std::vector<Sentence> sentences = sentences_of(text, special_, window);
    std::erase_if(sentences, [&](const Sentence& sentence) { return is_made_up(sentence, tokens_); });
    sentences.push_back({{}, length, length, 1});
    float until = 0;
    for (const Sentence& sentence : sentences) {
        const float left_out = sentence.start - until;
        if (left_out >= kLeftOut && left_out <= length - kLeftOut) {
            auto more = hear_left_out(window, until, sentence.start, text.language, stopper);
            if (!more) return base::pass(more);
            std::ranges::move(*more, std::back_inserter(words));
        }
        std::ranges::move(words_of(sentence, tokens_, window), std::back_inserter(words));
        until = sentence.end;
    }
    return words;
}

// What the text passes over is heard once more by itself: it may be somebody else, in another language.
base::Result<Segments> Listener::hear_left_out(const Window& window, float start, float end, int64_t language,
                                               const RunStopper& stopper) {
    auto place = [](float seconds) { return static_cast<size_t>(seconds * base::kSpeechRate); };
    const Window part = window.part({place(start), place(end)});
    const Known rest = {.language = known().language, .around = language, .left_out = true};
    auto words = hear({&part, 1}, rest, stopper);
    if (!words) return base::pass(words);
    return part.in_recording(std::move(words->front()));
}

// ---- Languages

std::vector<float> Listener::language_chances(std::span<const float> scores) const {
    std::vector<float> chances;
    for (int64_t token : special_.languages)
        chances.push_back(token < std::ssize(scores) ? scores[static_cast<size_t>(token)] : -INFINITY);
    const float top = chances.empty() ? 0 : std::ranges::max(chances);
    float sum = 0;
    for (float& chance : chances) sum += chance = std::exp(chance - top);
    for (float& chance : chances) chance /= sum;
    return chances;
}

// The likeliest one, or that of the words before when the model isn't sure and doesn't rule it out.
size_t Listener::choose_language(std::span<const float> chances, const Window& window, const Known& known) {
    constexpr float kSure = 0.8f, kRuledOut = 0.01f;    // of the likeliest one's chance
    constexpr size_t kTelling = 2 * base::kSpeechRate;  // a shorter sound may be no word at all
    const auto likeliest = static_cast<size_t>(asr::best_of(chances));
    if (known.around != 0 && chances[likeliest] <= kSure) {
        const auto before = static_cast<size_t>(std::ranges::find(special_.languages, known.around) -
                                                special_.languages.begin());
        if (chances[before] >= kRuledOut * chances[likeliest]) return before;
    }
    if (spoken_ != 0 && window.samples.size() >= kTelling) spoken_ = special_.languages[likeliest];
    return likeliest;
}

// The whole window, or its parts when several languages are spoken. One that isn't sure follows the one
// before.
base::Result<std::vector<Listener::Share>> Listener::shares_of(const Window& window, const Known& known,
                                                               std::span<const float> scores,
                                                               const Tensor& states,
                                                               const RunStopper& stopper) {
    constexpr float kClear = 0.93f, kSure = 0.8f, kRuledOut = 0.05f;  // related languages never are
    if (known.language) return std::vector<Share>{{window, *known.language}};
    const std::vector<float> all = language_chances(scores);
    const size_t likeliest = choose_language(all, window, known);
    const std::vector<asr::Stretch> sentences = sentences_in(window);
    if (all[likeliest] > kClear || sentences.size() == 1)
        return std::vector<Share>{{window, special_.languages[likeliest]}};

    std::vector<Share> shares;
    size_t language = likeliest, begin = 0;
    auto end_share = [&](size_t end) {
        if (end > begin) shares.push_back({window.part({begin, end}), special_.languages[language]});
        begin = end;
    };
    for (const asr::Stretch& sentence : sentences) {
        if (sentence.size() < base::kSpeechRate) continue;
        auto chances = chances_in(sentence, states, stopper);
        if (!chances) return base::pass(chances);
        const auto best = static_cast<size_t>(asr::best_of(*chances));
        if ((*chances)[best] <= kSure) continue;
        const size_t spoken = (*chances)[likeliest] < kRuledOut ? best : likeliest;
        if (spoken != language) end_share(sentence.begin);
        language = spoken;
    }
    end_share(window.samples.size());
    return shares;
}

// The chances of the languages in a part of what the model heard.
base::Result<std::vector<float>> Listener::chances_in(asr::Stretch stretch, const Tensor& states,
                                                      const RunStopper& stopper) const {
    const int64_t length = states.shape()[1], width = states.shape()[2];
    const size_t samples_of_state = kWindow / static_cast<size_t>(length);
    auto state_at = [&](size_t sample) {
        return std::min(static_cast<int64_t>((kLead + sample) / samples_of_state), length);
    };
    const int64_t first = std::min(state_at(stretch.begin), length - 1);
    const int64_t count = std::max<int64_t>(state_at(stretch.end) - first, 1);
    Memory memory{.of_file = !speaker_};
    auto scores =
        model_.read({&special_.start, 1}, states.part(first * width, {1, count, width}), memory, stopper);
    if (!scores) return base::pass(scores);
    return language_chances(scores->last(0));
}

}  // namespace whisper_onnx
