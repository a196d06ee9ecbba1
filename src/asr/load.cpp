#include "asr/load.h"

#include <algorithm>

#include "asr/engines.h"
#include "asr/graphs.h"
#include "base/files.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/resources.h"

namespace asr {

namespace {

constexpr int64_t kLargestState = 1 << 20;

int64_t fixed_size(const Port& port, size_t index) {
    return index < port.shape.size() ? std::clamp<int64_t>(port.shape[index], 1, kLargestState) : 1;
}

base::Result<NemoTdtEngine::StateShape> state_dims(const Session& session, std::string_view name) {
    const Port* port = session.input(name);
    if (!port) return base::fail("нет входа {} у decoder_joint", name);
    if (!port->is_tensor) return base::fail("{}: не тензор", name);
    return NemoTdtEngine::StateShape{fixed_size(*port, 0), fixed_size(*port, 2)};
}

}  // namespace

base::Result<> verify(const std::vector<fs::path>& files) {
    for (const fs::path& file : files)
        if (auto whole = models::verify_model_file(file); !whole) return whole;
    return {};
}

Loaded load_gigaam_rnnt(std::string_view repo, bool accelerate) {
    auto files = models::gigaam_v4_files(models::asr_dir(repo));
    if (!files) return base::fail("GigaAM-модель не скачана — скачайте её в настройках");
    if (auto whole = verify({files->encoder, files->decoder, files->joint, files->vocab}); !whole)
        return base::pass(whole);
    auto preprocessor = find_preprocessor("gigaam_v4.onnx");
    if (!preprocessor) return base::fail("препроцессор gigaam_v4.onnx не найден рядом с приложением");
    auto heavy = open_graphs({*preprocessor, files->encoder}, accelerate);
    if (!heavy) return base::pass(heavy);
    auto steps = open_graphs({files->decoder, files->joint}, false, kStepThreads);
    if (!steps) return base::pass(steps);
    auto vocab = read_vocab(files->vocab);
    if (!vocab) return base::pass(vocab);
    const Port* memory = (*steps)[0].input("h");
    if (!memory || !memory->is_tensor) return base::fail("нет входа h у декодера GigaAM v4");
    return std::make_unique<GigaamRnntEngine>(std::move((*heavy)[0]), std::move((*heavy)[1]),
                                              std::move((*steps)[0]), std::move((*steps)[1]),
                                              std::move(*vocab), fixed_size(*memory, 2));
}

Loaded load_gigaam_ctc(std::string_view repo, bool accelerate) {
    auto files = models::gigaam_v3_files(models::asr_dir(repo));
    if (!files) return base::fail("GigaAM-модель не скачана — скачайте её в настройках");
    if (auto whole = verify({files->model, files->vocab}); !whole) return base::pass(whole);
    auto preprocessor = find_preprocessor("gigaam_v3.onnx");
    if (!preprocessor) return base::fail("препроцессор gigaam_v3.onnx не найден рядом с приложением");
    auto graphs = open_graphs({*preprocessor, files->model}, accelerate);
    if (!graphs) return base::pass(graphs);
    auto vocab = read_vocab(files->vocab);
    if (!vocab) return base::pass(vocab);
    return std::make_unique<GigaamCtcEngine>(std::move((*graphs)[0]), std::move((*graphs)[1]),
                                             std::move(*vocab));
}

Loaded load_nemo_tdt(std::string_view repo, bool accelerate) {
    auto files = models::nemo_files(repo);
    if (!files) return base::fail("ASR-модель не найдена — скачайте её в настройках");
    if (auto whole = verify({files->encoder, files->decoder_joint, files->vocab, files->weights}); !whole)
        return base::pass(whole);
    auto preprocessor = find_preprocessor("nemo128.onnx");
    if (!preprocessor) return base::fail("nemo128.onnx не найден рядом с приложением");
    auto graphs = open_graphs({*preprocessor, files->encoder}, accelerate);
    if (!graphs) return base::pass(graphs);
    auto steps = open_graphs({files->decoder_joint}, accelerate, kStepThreads);
    if (!steps) return base::pass(steps);
    const Session& decoder_joint = steps->front();
    auto vocab = read_vocab(files->vocab);
    if (!vocab) return base::pass(vocab);
    auto first = state_dims(decoder_joint, "input_states_1"),
         second = state_dims(decoder_joint, "input_states_2");
    if (!first) return base::pass(first);
    if (!second) return base::pass(second);
    return std::make_unique<NemoTdtEngine>(std::move((*graphs)[0]), std::move((*graphs)[1]),
                                           std::move(steps->front()), std::move(*vocab),
                                           std::array{*first, *second});
}

ModelChoice current_model_choice() {
    const base::Json settings = config::load();
    const base::Json& model = base::json_member(settings, "model");
    ModelChoice choice{models::active_asr_repo(), base::json_string(settings, "language", "auto")};
    const base::Json& measured =
        base::json_member(base::json_member(model, "auto_benchmarks"), choice.repo.c_str());

    const std::string device = base::json_string(model, "device");
    const base::Json& fastest = base::json_member(measured, "choice");
    if (device == "cpu" || device == "gpu")
        choice.accelerate = device == "gpu";
    else if (fastest.is_string())
        choice.accelerate = fastest != "cpu";
    else
        choice.accelerate = accelerator_allowed();
    return choice;
}

std::optional<fs::path> find_preprocessor(std::string_view name) {
    fs::path file = platform::resource(name);
    return base::is_regular_file(file) ? std::optional(std::move(file)) : std::nullopt;
}

}  // namespace asr
