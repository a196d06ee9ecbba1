#include "whisper_onnx/whisper_onnx.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "asr/graphs.h"
#include "asr/pieces.h"
#include "asr/words.h"
#include "base/files.h"
#include "base/sound.h"
#include "base/text.h"
#include "models/file_names.h"
#include "whisper_onnx/model.h"
#include "whisper_onnx/tokens.h"

namespace whisper_onnx {

namespace {

using asr::RunStopper;
using asr::Segments;
using asr::Tensor;
using asr::Window;

constexpr size_t kWindowsAtOnce = 4;      // their texts are written side by side
constexpr size_t kLongestText = 444;      // tokens
constexpr float kSure = 0.8f;             // of a language
constexpr int kLost = 3;                  // circles after which a text doesn't come back to what is said
constexpr float kSecondsOfState = 0.02f;  // and from one time token to the next

struct Special {
    int64_t start, end, transcribe, no_timestamps;  // the next one is the time 0.00
    std::optional<int64_t> silence;
    std::vector<int64_t> languages;  // to choose from; one when the user named it
};

// What is said in a window.
struct Text {
    int64_t language = 0;
    std::vector<int64_t> tokens{};
    float silence = 0;  // the chance that nobody speaks
    float doubt = 0;    // of all tokens together; followed only where there may be silence
    int circles = 0;    // how often it would have said the same once more
    bool finished = false;
};

class WhisperEngine final : public asr::AsrEngine {
public:
    WhisperEngine(Model::Graphs graphs, Tokens tokens, Special special);

    base::Result<Segments> transcribe_with_progress(std::span<const float> samples,
                                                    const asr::AsrProgress& progress,
                                                    const base::CancelFlag& cancel) override;

private:
    // A window, or a part of it in which one language is spoken.
    struct Share {
        Window window;
        int64_t language;
    };

    // Words of each window. Without a language the model names that of each.
    base::Result<std::vector<Segments>> hear(std::span<const Window> windows, std::optional<int64_t> language,
                                             const RunStopper& stopper);
    base::Result<std::vector<Share>> shares_of(const Window& window, const Tensor& states, size_t likeliest,
                                               const RunStopper& stopper) const;
    base::Result<> write_down(std::vector<Text>& texts, const Tensor& states, Memory& memory,
                              const RunStopper& stopper) const;
    int64_t next_token(std::span<const float> scores, Text& text) const;
    std::vector<float> language_chances(std::span<const float> scores) const;  // in the order of special_

    base::Result<Segments> timed_words(const Text& text, const Window& window, const Tensor& states,
                                       const RunStopper& stopper) const;
    base::Result<std::vector<float>> times_after(const Text& text, std::span<const size_t> places,
                                                 float length, const Tensor& states,
                                                 const RunStopper& stopper) const;
    std::vector<size_t> sentence_ends(std::span<const int64_t> tokens) const;

    const Model model_;
    const Tokens tokens_;
    const Special special_;
    const asr::VoiceDetector voices_;
    std::vector<char> barred_;         // by token: stands for a sound
    std::atomic<int64_t> spoken_ = 0;  // the speaker's language so far; 0: nobody asks for it
};

// Whether the token would say the same sequence once more than anybody does.
bool goes_in_circles(std::span<const int64_t> said, int64_t token) {
    constexpr size_t kTimes = 4, kLongest = 40;
    for (size_t length = 1; length <= kLongest && length * kTimes <= said.size(); ++length) {
        auto tail = said.last(length * kTimes);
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

bool has_words(std::string_view text) {
    return std::ranges::any_of(base::to_utf32(text),
                               [](char32_t c) { return base::is_alphabetic(c) || base::is_numeric(c); });
}

float chance_of(std::span<const float> scores, size_t token) {
    double sum = 0;
    for (float score : scores) sum += std::exp(score - scores[token]);
    return static_cast<float>(1 / sum);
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

// The words share the time of their sentence by their letters.
void add_words(Segments& segments, std::string_view text, float start, float end) {
    const std::vector<std::string> words = split_words(text);
    std::vector<float> until = {0};
    for (const std::string& word : words)
        until.push_back(until.back() + static_cast<float>(base::to_utf32(word).size()) + 1);
    for (size_t i = 0; i < words.size(); ++i)
        segments.push_back({words[i], start + (end - start) * until[i] / until.back(),
                            start + (end - start) * until[i + 1] / until.back()});
}

float seconds_of(size_t samples) {
    return static_cast<float>(samples) / base::kSpeechRate;
}

// Sentences end where the speech pauses: a time close to a seam of the window is the seam's.
float at_seam(const Window& window, float seconds) {
    constexpr float kClose = 0.5f;
    for (const Window::Part& part : window.parts)
        if (std::abs(seconds_of(part.at) - seconds) < kClose) return seconds_of(part.at);
    return seconds;
}

// One window's row of what the model heard in several.
Tensor row_of(const Tensor& states, size_t row) {
    const int64_t length = states.shape()[1], width = states.shape()[2];
    return states.part(static_cast<int64_t>(row) * length * width, {1, length, width});
}

WhisperEngine::WhisperEngine(Model::Graphs graphs, Tokens tokens, Special special)
    : model_(std::move(graphs)), tokens_(std::move(tokens)), special_(std::move(special)) {
    pieces_at_once = 2;  // the next one is heard while this one is written down
    for (int64_t token = 0; token < special_.end; ++token)
        barred_.push_back(marks_sound(tokens_.text({&token, 1})));
}

base::Result<Segments> WhisperEngine::transcribe_with_progress(std::span<const float> samples,
                                                               const asr::AsrProgress& progress,
                                                               const base::CancelFlag& cancel) {
    std::optional<int64_t> language;
    if (special_.languages.empty()) language = special_.start;
    if (special_.languages.size() == 1) language = special_.languages.front();
    spoken_ = 0;
    if (speaker && !language) spoken_ = tokens_.find(fmt::format("<|{}|>", speaker->language)).value_or(0);
    auto recognise = [&](std::span<const Window> windows, const RunStopper& stopper) {
        return hear(windows, language, stopper);
    };
    auto words = asr::recognise_speech(
        samples, voices_, {.longest = kWindow, .together = kWindowsAtOnce, .at_once = pieces_at_once},
        recognise, progress, cancel);
    if (spoken_ != 0) speaker->language = tokens_.language(spoken_);
    return words;
}

base::Result<std::vector<Segments>> WhisperEngine::hear(std::span<const Window> windows,
                                                        std::optional<int64_t> language,
                                                        const RunStopper& stopper) {
    std::vector<Tensor> heard;
    for (const Window& window : windows) {
        auto states = model_.encode(window.samples, speaker != nullptr, stopper);
        if (!states) return base::pass(states);
        heard.push_back(std::move(*states));
    }
    const Tensor states = heard.size() == 1 ? std::move(heard.front()) : Tensor::joined(heard);
    heard.clear();

    Memory memory;
    auto scores = model_.read(std::vector(windows.size(), special_.start), states, memory, stopper);
    if (!scores) return base::pass(scores);
    std::vector<Text> texts(windows.size());
    std::vector<std::vector<Share>> shares(windows.size());
    for (size_t i = 0; i < windows.size(); ++i) {
        constexpr float kClear = 0.93f;
        if (special_.silence) texts[i].silence = chance_of(scores->last(i), *special_.silence);
        if (language) {
            texts[i].language = *language;
            continue;
        }
        const std::vector<float> chances = language_chances(scores->last(i));
        auto likeliest = static_cast<size_t>(asr::best_of(chances));
        auto index_of = [&](int64_t language) {
            return static_cast<size_t>(std::ranges::find(special_.languages, language) -
                                       special_.languages.begin());
        };
        if (const int64_t before = spoken_; before != 0) {
            constexpr size_t kTelling = 2 * base::kSpeechRate;  // a shorter sound may be no word at all
            if (chances[likeliest] <= kSure)
                likeliest = index_of(before);
            else if (windows[i].samples.size() >= kTelling)
                spoken_ = special_.languages[likeliest];
        }
        texts[i].language = special_.languages[likeliest];
        if (chances[likeliest] > kClear || windows[i].parts.size() == 1) continue;
        auto found = shares_of(windows[i], row_of(states, i), likeliest, stopper);
        if (!found) return base::pass(found);
        texts[i].language = found->front().language;
        texts[i].finished = found->size() > 1;
        shares[i] = std::move(*found);
    }
    if (auto done = write_down(texts, states, memory, stopper); !done) return base::pass(done);
    memory = {};

    std::vector<Segments> words;
    for (size_t i = 0; i < windows.size(); ++i) {
        constexpr size_t kShortest = 6 * base::kSpeechRate;
        if (texts[i].circles == kLost && windows[i].samples.size() > kShortest) {
            shares[i].clear();
            for (Window& half : windows[i].halves())
                shares[i].push_back({std::move(half), texts[i].language});
        }
        if (shares[i].size() < 2) {
            auto timed = timed_words(texts[i], windows[i], row_of(states, i), stopper);
            if (!timed) return base::pass(timed);
            words.push_back(std::move(*timed));
            continue;
        }
        Segments& all = words.emplace_back();
        for (const Share& share : shares[i]) {
            auto part = hear({&share.window, 1}, share.language, stopper);
            if (!part) return base::pass(part);
            std::ranges::move(share.window.in_recording(std::move(part->front())), std::back_inserter(all));
        }
    }
    return words;
}

// ---- Languages

std::vector<float> WhisperEngine::language_chances(std::span<const float> scores) const {
    std::vector<float> chances;
    for (int64_t token : special_.languages)
        chances.push_back(token < std::ssize(scores) ? scores[static_cast<size_t>(token)] : -INFINITY);
    const float top = chances.empty() ? 0 : std::ranges::max(chances);
    float sum = 0;
    for (float& chance : chances) sum += chance = std::exp(chance - top);
    for (float& chance : chances) chance /= sum;
    return chances;
}

// Asks for the language of each stretch of speech in a window that may hold several. One that isn't sure
// follows the one before. Times of the shares are those of the window.
base::Result<std::vector<WhisperEngine::Share>> WhisperEngine::shares_of(const Window& window,
                                                                         const Tensor& states,
                                                                         size_t likeliest,
                                                                         const RunStopper& stopper) const {
    constexpr float kRuledOut = 0.05f;  // related languages are never ruled out
    const int64_t length = states.shape()[1], width = states.shape()[2];
    const int64_t samples_of_state = static_cast<int64_t>(kWindow) / length;
    std::vector<Share> shares;
    size_t language = likeliest;
    for (size_t i = 0; i < window.parts.size(); ++i) {
        const size_t end = i + 1 < window.parts.size() ? window.parts[i + 1].at : window.samples.size();
        const asr::Stretch stretch{window.parts[i].at, end};
        const int64_t first = static_cast<int64_t>(stretch.begin) / samples_of_state;
        const int64_t last = std::min(static_cast<int64_t>(end) / samples_of_state, length);
        if (stretch.size() >= base::kSpeechRate && last > first) {
            Memory memory;
            auto scores = model_.read({&special_.start, 1},
                                      states.part(first * width, {1, last - first, width}), memory, stopper);
            if (!scores) return base::pass(scores);
            const std::vector<float> chances = language_chances(scores->last(0));
            const auto best = static_cast<size_t>(asr::best_of(chances));
            if (chances[best] > kSure) language = chances[likeliest] < kRuledOut ? best : likeliest;
        }
        const int64_t token = special_.languages[language];
        if (shares.empty() || shares.back().language != token) shares.push_back({{}, token});
        shares.back().window.add(window.samples, stretch);
    }
    return shares;
}

// ---- Texts

base::Result<> WhisperEngine::write_down(std::vector<Text>& texts, const Tensor& states, Memory& memory,
                                         const RunStopper& stopper) const {
    constexpr float kMayBeSilent = 0.3f;
    std::vector<int64_t> next;
    for (const Text& text : texts) next.push_back(text.language);
    auto scores = model_.read_on(next, states, memory, stopper);
    for (int64_t token : {special_.transcribe, special_.no_timestamps})
        if (scores) scores = model_.read_on(std::vector(texts.size(), token), states, memory, stopper);

    for (size_t length = 0; scores; ++length) {
        for (size_t i = 0; i < texts.size(); ++i) {
            Text& text = texts[i];
            next[i] = text.finished ? special_.end : next_token(scores->last(i), text);
            if (text.finished) continue;
            if (text.silence > kMayBeSilent)
                text.doubt -= std::log(chance_of(scores->last(i), static_cast<size_t>(next[i])));
            text.finished = next[i] == special_.end || length == kLongestText || text.circles == kLost;
            if (!text.finished) text.tokens.push_back(next[i]);
        }
        if (std::ranges::all_of(texts, &Text::finished)) return {};
        scores = model_.read_on(next, states, memory, stopper);
    }
    return base::pass(scores);
}

int64_t WhisperEngine::next_token(std::span<const float> scores, Text& text) const {
    std::vector<size_t> passed_over;
    auto passed = [&](size_t token) { return std::ranges::find(passed_over, token) != passed_over.end(); };
    while (true) {
        int64_t best = special_.end;
        float top = scores[special_.end];
        for (size_t token = 0; token < barred_.size(); ++token) {
            if (scores[token] <= top || barred_[token] || passed(token)) continue;
            top = scores[token];
            best = static_cast<int64_t>(token);
        }
        if (best == special_.end || !goes_in_circles(text.tokens, best)) {
            text.circles += !passed_over.empty();
            return best;
        }
        passed_over.push_back(static_cast<size_t>(best));
    }
}

// ---- Times

base::Result<Segments> WhisperEngine::timed_words(const Text& text, const Window& window,
                                                  const Tensor& states, const RunStopper& stopper) const {
    Segments words;
    const std::span<const int64_t> tokens = text.tokens;
    const bool made_up = text.silence > 0.6f && text.doubt > static_cast<float>(tokens.size() + 1);
    if (made_up || !has_words(tokens_.text(tokens))) return words;
    constexpr float kShort =
        10;  // seconds; in such a phrase without a pause the letters tell the time well enough
    const float length = seconds_of(window.samples.size());
    std::vector<size_t> ends;
    if (window.parts.size() > 1 || length > kShort) ends = sentence_ends(tokens);
    auto times = times_after(text, ends, length, states, stopper);
    if (!times) return base::pass(times);
    ends.push_back(tokens.size());
    times->push_back(length);
    size_t begin = 0;
    float start = 0;
    for (size_t i = 0; i < ends.size(); ++i) {
        const float end = std::clamp(at_seam(window, (*times)[i]), start, length);
        add_words(words, tokens_.text(tokens.subspan(begin, ends[i] - begin)), start, end);
        begin = ends[i];
        start = end;
    }
    return words;
}

// Shows the model its own text once more, with the prompt for times, and asks what time it is at these
// places. Nobody speaks faster than the time that is left to each of them.
base::Result<std::vector<float>> WhisperEngine::times_after(const Text& text, std::span<const size_t> places,
                                                            float length, const Tensor& states,
                                                            const RunStopper& stopper) const {
    std::vector<float> times;
    if (places.empty()) return times;
    const int64_t zero = special_.no_timestamps + 1;
    std::vector<int64_t> all = {special_.start, text.language, special_.transcribe, zero};
    const size_t prompt = all.size();
    all.insert(all.end(), text.tokens.begin(), text.tokens.end());
    Memory memory;
    auto scores = model_.read(all, states, memory, stopper);
    if (!scores) return base::pass(scores);
    auto least_between = [&](size_t from, size_t to) {
        constexpr float kLetter = 0.03f;  // seconds
        const auto letters =
            base::to_utf32(tokens_.text(std::span(text.tokens).subspan(from, to - from))).size();
        return static_cast<int64_t>(kLetter * static_cast<float>(letters) / kSecondsOfState);
    };
    int64_t time = zero;
    size_t before = 0;
    for (size_t place : places) {
        auto row = scores->after(0, prompt + place - 1);
        const int64_t end =
            std::min(zero + static_cast<int64_t>(length / kSecondsOfState), std::ssize(row) - 1);
        const int64_t first = time + least_between(before, place);
        const int64_t last = end - least_between(place, text.tokens.size());
        time = first;
        if (first < last)
            time +=
                asr::best_of(row.subspan(static_cast<size_t>(first), static_cast<size_t>(last - first) + 1));
        before = place;
        times.push_back(kSecondsOfState * static_cast<float>(time - zero));
    }
    return times;
}

// How many tokens there are up to the end of each sentence or clause but the last.
std::vector<size_t> WhisperEngine::sentence_ends(std::span<const int64_t> tokens) const {
    std::vector<size_t> ends;
    for (size_t i = 0; i + 1 < tokens.size(); ++i) {
        const std::string text = tokens_.text(tokens.subspan(i, 1));
        if (text.empty() || !std::string_view(".,!?;:").contains(text.back())) continue;
        if (tokens_.text(tokens.subspan(i + 1, 1)).starts_with(' ')) ends.push_back(i + 1);
    }
    return ends;
}

// ---- Loading

std::string preprocessor_name(const fs::path& folder) {
    auto config = read_json(folder / models::whisper::kConfig);
    const base::Json bins = config ? base::json_member(*config, "num_mel_bins") : base::Json();
    return bins.is_number_integer() && bins.get<int64_t>() > 127 ? "whisper128.onnx" : "whisper80.onnx";
}

constexpr int kStepThreads = 2;

// Half precision only when all three graphs have it; else each graph's 8-bit file before the full one.
std::vector<fs::path> graph_files(const fs::path& folder) {
    using namespace models::whisper;
    auto exists = [&](const char* graph, const char* size) {
        return base::is_regular_file(graph_file(folder, graph, size));
    };
    const bool half = std::ranges::all_of(kGraphs, [&](auto graph) { return exists(graph, kHalf); });
    std::vector<fs::path> files;
    for (const char* graph : kGraphs)
        files.push_back(graph_file(folder, graph, half ? kHalf : exists(graph, kSmall) ? kSmall : ""));
    return files;
}

base::Result<Special> find_special(const Tokens& tokens, std::string_view language) {
    Special special{};
    const std::pair<const char*, int64_t*> wanted[] = {{"<|startoftranscript|>", &special.start},
                                                       {"<|endoftext|>", &special.end},
                                                       {"<|transcribe|>", &special.transcribe},
                                                       {"<|notimestamps|>", &special.no_timestamps}};
    for (auto [text, id] : wanted) {
        auto found = tokens.find(text);
        if (!found) return base::fail("нет токена {}", text);
        *id = *found;
    }
    for (const char* name : {"<|nospeech|>", "<|nocaptions|>"})
        if (!special.silence) special.silence = tokens.find(name);
    if (auto named = tokens.find(fmt::format("<|{}|>", language)))
        special.languages = {*named};
    else
        special.languages = tokens.languages();
    return special;
}

}  // namespace

base::Result<std::unique_ptr<asr::AsrEngine>> load(const fs::path& folder, std::string_view language,
                                                   bool accelerate) {
    auto preprocessor = asr::find_preprocessor(preprocessor_name(folder));
    if (!preprocessor) return base::fail("препроцессор whisper (whisper80/128.onnx) не найден");
    const std::vector<fs::path> files = graph_files(folder);
    auto encoder = Encoder::open(files[0], accelerate);
    if (!encoder) return base::pass(encoder);
    auto opened = asr::open_graphs({*preprocessor, files[1]}, accelerate);
    if (!opened) return base::pass(opened);
    // One token a run: more threads only wait for each other.
    auto decoder_with_past = asr::open_graph(files[2], accelerate, kStepThreads);
    if (!decoder_with_past) return base::pass(decoder_with_past);
    auto tokens = Tokens::read(folder);
    if (!tokens) return base::pass(tokens);
    auto special = find_special(*tokens, language);
    if (!special) return base::pass(special);
    return std::make_unique<WhisperEngine>(
        Model::Graphs{std::move((*opened)[0]), std::move(*encoder), std::move((*opened)[1]),
                      std::move(*decoder_with_past)},
        std::move(*tokens), std::move(*special));
}

}  // namespace whisper_onnx
