// bench_recognise [ROUNDS]: our recognition against the bare model runs, with a model of realistic size.

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "asr/asr.h"
#include "asr/session.h"
#include "asr/windows.h"
#include "asr_load/asr_load.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/sound.h"
#include "bench/bench.h"
#include "measure.h"
#include "models/models.h"

namespace {

namespace fs = std::filesystem;
using measure::need, measure::own_figure, measure::seconds;

constexpr size_t kWindow = 448000;  // samples
const size_t kWindows = measure::sized(8, 1);

// The best of all rounds: what the neighbours on this machine do only ever adds.
double best(const std::vector<double>& values) {
    return std::ranges::min(values);
}

// The models folder of a home of its own holds the generated model; it is made once.
fs::path prepare_model() {
    const fs::path home = base::own_program().parent_path() / "recognise-home";
    ::setenv("HOME", home.c_str(), 1);
    const fs::path folder = models::asr_dir(models::kGigaamV3Id);
    if (!models::is_model_installed(models::kGigaamV3Id))
        need(base::run_process({.program = SPEECH_MODEL_GENERATOR, .arguments = {folder.string()}}));
    return folder / "v3_e2e_ctc.int8.onnx";
}

// The check before a load reads a verified model no second time.
void measure_check(const fs::path& model) {
    fs::remove(model.string() + ".sha256");
    models::BuildPins pins = models::build_pins();
    for (models::ModelManifestRow& row : pins.manifest)
        if (model.string().ends_with(row.local_path)) row.digest = need(base::sha256_file(model));
    models::set_build_pins(pins);
    for (const char* which : {"first", "second"}) {
        const int64_t before = own_figure("io", "rchar: ");
        if (!models::verify_model_file(model)) std::exit(1);
        const double read = static_cast<double>(own_figure("io", "rchar: ") - before) / 1e6;
        measure::value(fmt::format("{} check of a model, read", which), read, "MB",
                       std::string_view(which) == "second" ? std::optional(0.1) : std::nullopt);
    }
}

std::vector<float> repeated_clip(size_t times) {
    const std::vector<float>& clip = bench::test_clip();
    if (clip.empty()) std::exit(1);
    std::vector<float> samples;
    for (size_t i = 0; i < times; ++i) samples.insert(samples.end(), clip.begin(), clip.end());
    return samples;
}

// Speech without pauses, so that ours hears all that the bare runs hear.
std::vector<float> plain_speech(size_t length) {
    const std::vector<float> clips = repeated_clip(length / bench::test_clip().size() * 2 + 1);
    asr::WindowCutter cutter(clips, kWindow, asr::VoiceDetector(), {});
    std::vector<float> speech;
    while (auto window = cutter.next())
        speech.insert(speech.end(), window->samples.begin(), window->samples.end());
    if (speech.size() < length) std::exit(1);
    speech.resize(length);
    return speech;
}

double processor_seconds(const std::function<void()>& work) {
    const std::clock_t start = std::clock();
    work();
    return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// People pause: what the search for speech costs, and what comes of it.
void measure_pauses(asr::AsrEngine& engine) {
    const size_t kClips = measure::sized(12, 1);  // six minutes
    const std::vector<float> samples = repeated_clip(kClips);
    double wall = 0;
    const double all = processor_seconds([&] { wall = seconds([&] { need(engine.transcribe(samples)); }); });
    const asr::VoiceDetector detector;
    const double finding =
        processor_seconds([&] { detector.chances(samples, 0, samples.size() / asr::VoiceDetector::kBlock); });
    const double hours = static_cast<double>(samples.size()) / base::kSpeechRate / 3600;
    measure::value("an hour of speech with pauses", wall / hours, "s");
    measure::value("the search for speech, of its processor time", 100 * finding / all, "%", 5);
}

}  // namespace

int main(int count, char** arguments) {
    const size_t rounds = count > 1 ? std::max(std::atoi(arguments[1]), 1) : measure::sized(3, 1);
    const fs::path model = prepare_model();
    measure_check(model);

    const std::vector<float> samples = plain_speech(kWindow * kWindows);
    const std::span<const float> all = samples;

    const asr::Session preprocessor = need(asr::make_session(*asr::find_preprocessor("gigaam_v3.onnx")));
    const asr::Session graph = need(asr::make_session(model));
    const asr::VoiceDetector detector;
    auto bare = [&](std::span<const float> window) {
        detector.chances(window, 0, window.size() / asr::VoiceDetector::kBlock);
        const int64_t length[] = {std::ssize(window)};
        const auto waves = asr::Tensor::view(window, {1, length[0]}),
                   lengths = asr::Tensor::view(length, {1});
        auto features = need(preprocessor.run({{"waveforms", &waves}, {"waveforms_lens", &lengths}},
                                              {"features", "features_lens"}));
        need(graph.run({{"features", &features[0]}, {"feature_lengths", &features[1]}}, {"log_probs"}));
    };
    auto engine = need(asr_load::load_engine(models::kGigaamV3Id, "ru", false));
    const int usual = engine->pieces_at_once;
    bare(all.first(kWindow));
    need(engine->transcribe(all.first(kWindow)));

    // Window by window in turns, so that both see the same machine.
    std::vector<double> theirs, ours;
    for (size_t i = 0; i < rounds * kWindows; ++i) {
        const auto window = all.subspan(i % kWindows * kWindow, kWindow);
        for (size_t turn : {i, i + 1}) {
            if (turn % 2 == 0)
                theirs.push_back(seconds([&] { bare(window); }));
            else
                ours.push_back(seconds([&] { need(engine->transcribe(window)); }));
        }
    }
    measure::compare("28 s of speech become words", best(ours), best(theirs), "s", 1.03);

    std::vector<double> one, several;
    int64_t peak_of_one = 0;
    for (size_t round = 0; round < rounds; ++round) {
        engine->pieces_at_once = 1;
        one.push_back(seconds([&] { need(engine->transcribe(all)); }));
        if (round == 0) peak_of_one = own_figure("status", "VmHWM:");
        engine->pieces_at_once = usual;
        several.push_back(seconds([&] { need(engine->transcribe(all)); }));
    }
    measure::value("224 s of speech, one window at a time", best(one), "s");
    measure::value(fmt::format("224 s of speech, {} windows at once", usual), best(several), "s");
    measure::value("memory with one window", static_cast<double>(peak_of_one) / 1000, "MB");
    measure::value(fmt::format("memory with {} windows", usual),
                   static_cast<double>(own_figure("status", "VmHWM:")) / 1000, "MB");
    measure_pauses(*engine);
    return measure::all_met ? 0 : 1;
}
