#include "whisper_onnx/whisper_onnx.h"

#include <algorithm>

#include "asr/graphs.h"
#include "base/files.h"
#include "models/file_names.h"
#include "whisper_onnx/listener.h"

namespace whisper_onnx {

namespace {

class WhisperEngine final : public asr::AsrEngine {
public:
    WhisperEngine(Model::Graphs graphs, Tokens tokens, Special special)
        : parts_(std::move(graphs), std::move(tokens), std::move(special)) {
        pieces_at_once = 2;  // the next one is heard while this one is written down
    }

    base::Result<asr::Segments> transcribe_with_progress(std::span<const float> samples,
                                                         const asr::AsrProgress& progress,
                                                         const base::CancelFlag& cancel,
                                                         asr::Speaker* speaker) override {
        return Listener(parts_, speaker).transcribe(samples, pieces_at_once, progress, cancel);
    }

private:
    const Parts parts_;
};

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
