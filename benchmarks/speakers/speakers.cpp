// bench_speakers [MINUTES]: how long the speaker separation takes, with models of realistic size.

#include <cstdlib>

#include "base/files.h"
#include "base/process.h"
#include "diar/diar.h"
#include "measure.h"

using measure::need;

int main(int count, char** arguments) {
    const int minutes = count > 1 ? std::max(std::atoi(arguments[1]), 1) : 10;
    const auto folder = base::own_program().parent_path() / "speaker-models";  // made once
    const models::DiarizationFiles files{folder / "segmentation-3.0.onnx",
                                         folder / "3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx",
                                         folder / "wespeaker_en_voxceleb_resnet34_LM.onnx"};
    if (!base::is_regular_file(files.embedder_3dspeaker))
        need(base::run_process({.program = SPEAKER_MODEL_GENERATOR, .arguments = {folder.string()}}));

    std::vector<float> samples(static_cast<size_t>(minutes) * 60 * 16000);
    uint32_t noise = 1;
    for (float& sample : samples)
        sample = static_cast<float>((noise = noise * 1664525 + 1013904223) >> 8) / (1 << 26);
    const auto models = need(diar::load_models(files, false));
    auto peak = [] { return static_cast<double>(measure::own_figure("status", "VmHWM:")) / 1000; };
    const double before = peak();
    diar::FileVoices voices;
    const double finding = measure::seconds([&] { voices = need(diar::find_voices(models, samples)); });
    const double clustering =
        measure::seconds([&] { diar::diarize_phrases(voices.voices, std::nullopt, 0.3f); });
    measure::value(fmt::format("speakers of {} min told apart", minutes), finding + clustering, "s",
                   minutes * 6);
    measure::value("of that, clustering", clustering, "s");
    measure::value("memory beside the models", peak() - before, "MB");
}
