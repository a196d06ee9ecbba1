// bench_speakers [MINUTES]: how long the speaker separation takes, with models of realistic size.

#include <cmath>
#include <cstdlib>
#include <random>

#include "base/files.h"
#include "base/process.h"
#include "diar/diar.h"
#include "measure.h"

using measure::need;

// Of 300 speakers, so that much is left to compare to the end.
static std::vector<diar::DiarPhrase> crowd(size_t phrases) {
    std::mt19937 random(1);
    auto around = [&](diar::Embedding voice, float deviation) {
        std::normal_distribution<float> normal(0, deviation / 16);
        float squares = 0;
        for (float& value : voice) {
            value += normal(random);
            squares += value * value;
        }
        for (float& value : voice) value /= std::sqrt(squares);
        return voice;
    };
    std::vector<diar::Embedding> speakers(300);
    for (auto& speaker : speakers) speaker = around(diar::Embedding(256), 1);
    std::vector<diar::DiarPhrase> all(phrases);
    float clock = 0;
    for (auto& phrase : all) {
        phrase.xv = phrase.cl = around(speakers[random() % speakers.size()], 0.6f);
        phrase.start = clock;
        phrase.end = clock += static_cast<float>(1 + random() % 5);
    }
    return all;
}

int main(int count, char** arguments) {
    const int minutes = count > 1 ? std::max(std::atoi(arguments[1]), 1) : measure::sized(10, 1);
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

    const auto phrases = crowd(measure::sized(2500, 100));
    measure::value("2,500 phrases clustered",
                   measure::seconds([&] { diar::diarize_phrases(phrases, std::nullopt, 0.3f); }), "s", 3);
    measure::value("the same into four speakers",
                   measure::seconds([&] { diar::diarize_phrases(phrases, 4, 0.3f); }), "s", 3);
    return measure::all_met ? 0 : 1;
}
