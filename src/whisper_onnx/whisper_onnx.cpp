#include "whisper_onnx/whisper_onnx.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "asr/graphs.h"
#include "asr/pieces.h"
#include "asr/words.h"
#include "base/files.h"
#include "base/sound.h"
#include "base/text.h"
#include "whisper_onnx/tokens.h"

namespace whisper_onnx {

namespace {

using asr::Segments;
using asr::Session;
using asr::Tensor;
using Samples = std::span<const float>;

constexpr size_t kWindow = 480000;    // samples
constexpr size_t kWindowsAtOnce = 4;  // in one run
constexpr size_t kPromptLength = 4;   // tokens
constexpr size_t kLongestList = 448;  // tokens, with the prompt

struct Graphs {
    Session preprocessor, encoder, decoder, decoder_with_past;
};

struct Special {
    int64_t start, end, transcribe, no_timestamps;
    std::vector<int64_t> languages;  // to choose from; one when the user named it
};

// What one decoder run leaves for the next.
struct Step {
    std::map<std::string, Tensor> cache;  // keys and values of all positions so far, by the input's name
    std::vector<int64_t> best;            // next token of each window
    int64_t position = 0;                 // how many tokens of each window the cache holds
    std::span<const int64_t> choice{};    // the only tokens that may follow; empty: any
};
base::Result<> read_step_outputs(const std::vector<std::string>& names, std::vector<Tensor>& outputs,
                                 size_t windows, Step& step);

class WhisperEngine final : public asr::AsrEngine {
public:
    WhisperEngine(Graphs graphs, Tokens tokens, Special special)
        : graphs_(std::move(graphs)),
          tokens_(std::move(tokens)),
          special_(special),
          past_takes_encoder_states_(graphs_.decoder_with_past.input("encoder_hidden_states") != nullptr) {}

    base::Result<Segments> transcribe_with_progress(Samples samples, const asr::AsrProgress& progress,
                                                    const base::CancelFlag& cancel) override;

private:
    base::Result<std::vector<std::string>> decode_batch(const std::vector<Samples>& windows,
                                                        const asr::RunStopper& stopper) const;
    base::Result<std::vector<int64_t>> languages_of(const Tensor& states, size_t windows,
                                                    const asr::RunStopper& stopper) const;
    base::Result<Tensor> encode(const std::vector<Samples>& windows, const asr::RunStopper& stopper) const;
    base::Result<std::vector<Tensor>> features(Samples window, const asr::RunStopper& stopper) const;
    base::Result<> run_decoder(const Session& decoder, std::span<const int64_t> ids,
                               const Tensor* encoder_states, size_t windows, Step& step,
                               const asr::RunStopper& stopper) const;

    const Graphs graphs_;
    const Tokens tokens_;
    const Special special_;
    const bool past_takes_encoder_states_;
};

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

// The model doesn't tell times: the words share the window evenly.
void add_words(Segments& segments, std::string_view text, size_t begin, size_t length) {
    const std::vector<std::string> words = split_words(text);
    const float start = static_cast<float>(begin) / base::kSpeechRate;
    const float duration = static_cast<float>(length) / base::kSpeechRate;
    const float count = static_cast<float>(words.size());
    for (size_t i = 0; i < words.size(); ++i) {
        const float from = static_cast<float>(i), to = static_cast<float>(i + 1);
        segments.push_back({words[i], start + duration * from / count, start + duration * to / count});
    }
}

// The model makes words up for a window without any sound.
bool is_silent(Samples window) {
    constexpr float kLastBit = 1.0f / 32768;
    return std::ranges::all_of(window, [](float sample) { return std::abs(sample) <= kLastBit; });
}

base::Result<Segments> WhisperEngine::transcribe_with_progress(Samples samples,
                                                               const asr::AsrProgress& progress,
                                                               const base::CancelFlag& cancel) {
    auto recognise = [this](Samples piece, size_t begin,
                            const asr::RunStopper& stopper) -> base::Result<Segments> {
        std::vector<Samples> windows;
        for (size_t at = 0; at < piece.size(); at += kWindow)
            windows.push_back(piece.subspan(at, std::min(kWindow, piece.size() - at)));
        std::erase_if(windows, is_silent);
        if (windows.empty()) return Segments();
        auto texts = decode_batch(windows, stopper);
        if (!texts) return base::pass(texts);
        Segments segments;
        for (size_t i = 0; i < windows.size(); ++i)
            add_words(segments, (*texts)[i], begin + static_cast<size_t>(windows[i].data() - piece.data()),
                      windows[i].size());
        return segments;
    };
    return asr::recognise_pieces(samples, kWindow * kWindowsAtOnce, pieces_at_once, recognise, progress,
                                 cancel);
}

// What is spoken in each window: the model names it itself, after the token that begins every text.
base::Result<std::vector<int64_t>> WhisperEngine::languages_of(const Tensor& states, size_t windows,
                                                               const asr::RunStopper& stopper) const {
    if (special_.languages.empty()) return std::vector(windows, special_.start);
    if (special_.languages.size() == 1) return std::vector(windows, special_.languages.front());
    const std::vector<int64_t> ids(windows, special_.start);
    Step step{.choice = special_.languages};
    if (auto done = run_decoder(graphs_.decoder, ids, &states, windows, step, stopper); !done)
        return base::pass(done);
    return std::move(step.best);
}

base::Result<std::vector<std::string>> WhisperEngine::decode_batch(const std::vector<Samples>& windows,
                                                                   const asr::RunStopper& stopper) const {
    auto states = encode(windows, stopper);
    if (!states) return base::pass(states);
    auto languages = languages_of(*states, windows.size(), stopper);
    if (!languages) return base::pass(languages);

    std::vector<std::vector<int64_t>> lists;
    for (int64_t language : *languages)
        lists.push_back({special_.start, language, special_.transcribe, special_.no_timestamps});
    std::vector<int64_t> ids;
    for (const auto& list : lists) ids.insert(ids.end(), list.begin(), list.end());
    Step step;
    if (auto done = run_decoder(graphs_.decoder, ids, &*states, windows.size(), step, stopper); !done)
        return base::pass(done);

    std::vector<bool> finished(windows.size());
    const Tensor* again = past_takes_encoder_states_ ? &*states : nullptr;
    for (size_t length = kPromptLength; length < kLongestList; ++length) {
        ids.assign(windows.size(), special_.end);
        for (size_t i = 0; i < windows.size(); ++i) {
            if (step.best[i] == special_.end) finished[i] = true;
            if (!finished[i]) lists[i].push_back(ids[i] = step.best[i]);
        }
        if (std::ranges::all_of(finished, std::identity())) break;
        if (length + 1 == kLongestList) break;  // the next tokens would not be used
        if (auto done = run_decoder(graphs_.decoder_with_past, ids, again, windows.size(), step, stopper);
            !done)
            return base::pass(done);
    }

    std::vector<std::string> texts;
    for (const auto& list : lists) texts.push_back(tokens_.text(list));
    return texts;
}

base::Result<std::vector<Tensor>> WhisperEngine::features(Samples window,
                                                          const asr::RunStopper& stopper) const {
    std::vector<float> padded(window.begin(), window.end());
    padded.resize(kWindow);
    const int64_t length[] = {kWindow};
    const Tensor waves = Tensor::view(padded, {1, kWindow}), lengths = Tensor::view(length, {1});
    const std::vector<asr::Port>& ports = graphs_.preprocessor.inputs();
    std::vector<Session::Input> inputs = {{ports.empty() ? "waveforms" : ports[0].name, &waves}};
    if (ports.size() > 1) inputs.push_back({ports[1].name, &lengths});
    if (graphs_.preprocessor.outputs().empty()) return base::fail("препроцессор не вернул выход");
    return graphs_.preprocessor.run(inputs, {graphs_.preprocessor.outputs()[0].name}, &stopper);
}

base::Result<Tensor> WhisperEngine::encode(const std::vector<Samples>& windows,
                                           const asr::RunStopper& stopper) const {
    std::vector<float> all;
    std::vector<int64_t> shape;
    for (Samples window : windows) {
        auto made = features(window, stopper);
        if (!made) return base::pass(made);
        auto values = made->front().floats();
        if (!values) return base::pass(values);
        shape = made->front().shape();
        if (shape.size() != 3) return base::fail("препроцессор вернул не три измерения");
        all.insert(all.end(), values->begin(), values->end());
    }
    shape[0] = static_cast<int64_t>(windows.size());
    const Tensor input = Tensor::view(all, shape);
    if (graphs_.encoder.outputs().empty()) return base::fail("энкодер не вернул выход");
    auto outputs =
        graphs_.encoder.run({{"input_features", &input}}, {graphs_.encoder.outputs()[0].name}, &stopper);
    if (!outputs) return base::pass(outputs);
    return std::move(outputs->front());
}

base::Result<> WhisperEngine::run_decoder(const Session& decoder, std::span<const int64_t> ids,
                                          const Tensor* encoder_states, size_t windows, Step& step,
                                          const asr::RunStopper& stopper) const {
    const int64_t rows = static_cast<int64_t>(windows);
    const Tensor id_tensor = Tensor::view(ids, {rows, std::ssize(ids) / rows});
    std::vector<Session::Input> inputs = {{"input_ids", &id_tensor}};
    if (encoder_states) inputs.push_back({"encoder_hidden_states", encoder_states});
    std::vector<int64_t> positions(ids.size() / windows);
    for (int64_t& position : positions) position = step.position++;
    const Tensor position_tensor = Tensor::view(std::span<const int64_t>(positions), {std::ssize(positions)});
    if (decoder.input("cache_position")) inputs.push_back({"cache_position", &position_tensor});
    for (const auto& [name, tensor] : step.cache) inputs.push_back({name, &tensor});
    std::vector<std::string> names;
    for (const asr::Port& port : decoder.outputs()) names.push_back(port.name);
    auto outputs = decoder.run(inputs, names, &stopper);
    if (!outputs) return base::pass(outputs);
    return read_step_outputs(names, *outputs, windows, step);
}

int64_t next_token(std::span<const float> scores, std::span<const int64_t> choice) {
    if (choice.empty()) return asr::best_of(scores);
    return std::ranges::max(choice, {}, [&](int64_t token) {
        return token >= 0 && token < std::ssize(scores) ? scores[static_cast<size_t>(token)] : -INFINITY;
    });
}

base::Result<> read_step_outputs(const std::vector<std::string>& names, std::vector<Tensor>& outputs,
                                 size_t windows, Step& step) {
    constexpr std::string_view kPresent = "present.", kPast = "past_key_values.";
    for (size_t i = 0; i < names.size(); ++i) {
        if (names[i] == "logits") {
            std::vector<float> widened;
            auto scores = outputs[i].floats(widened);
            if (!scores) return base::pass(scores);
            const std::vector<int64_t>& shape = outputs[i].shape();
            const size_t row = scores->size() / windows;
            const size_t width = shape.size() < 2 ? 0 : static_cast<size_t>(shape.back());
            if (width == 0 || row < width || scores->size() % windows != 0)
                return base::fail("неожиданная форма выхода logits");
            step.best.clear();
            for (size_t window = 0; window < windows; ++window)  // only the last position counts
                step.best.push_back(
                    next_token(scores->subspan((window + 1) * row - width, width), step.choice));
        } else if (names[i].starts_with(kPresent)) {
            std::string key = std::string(kPast) + names[i].substr(kPresent.size());
            step.cache.insert_or_assign(std::move(key), std::move(outputs[i]));
        }
    }
    if (step.best.size() != windows) return base::fail("модель не вернула logits");
    return {};
}

// ---- Loading

std::string preprocessor_name(const fs::path& folder) {
    auto config = read_json(folder / "config.json");
    const base::Json bins = config ? base::json_member(*config, "num_mel_bins") : base::Json();
    return bins.is_number_integer() && bins.get<int64_t>() > 127 ? "whisper128.onnx" : "whisper80.onnx";
}

constexpr const char* kGraphNames[] = {"encoder_model", "decoder_model", "decoder_with_past_model"};

// Half precision only when all three graphs have it; else each graph's 8-bit file before the full one.
std::vector<fs::path> graph_files(const fs::path& folder) {
    auto file = [&](const char* graph, const char* suffix) {
        return folder / "onnx" / (std::string(graph) + suffix + ".onnx");
    };
    auto exists = [&](const char* graph, const char* suffix) {
        return base::is_regular_file(file(graph, suffix));
    };
    const bool half = std::ranges::all_of(kGraphNames, [&](auto graph) { return exists(graph, "_fp16"); });
    std::vector<fs::path> files;
    for (const char* graph : kGraphNames)
        files.push_back(file(graph, half ? "_fp16" : exists(graph, "_int8") ? "_int8" : ""));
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
    std::vector<fs::path> files = graph_files(folder);
    files.insert(files.begin(), *preprocessor);
    auto opened = asr::open_graphs(files, accelerate);
    if (!opened) return base::pass(opened);
    std::vector<Session>& graphs = *opened;
    auto tokens = Tokens::read(folder);
    if (!tokens) return base::pass(tokens);
    auto special = find_special(*tokens, language);
    if (!special) return base::pass(special);
    return std::make_unique<WhisperEngine>(
        Graphs{std::move(graphs[0]), std::move(graphs[1]), std::move(graphs[2]), std::move(graphs[3])},
        std::move(*tokens), *special);
}

}  // namespace whisper_onnx
