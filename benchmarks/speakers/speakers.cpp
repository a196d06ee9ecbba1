// bench_speakers [MINUTES]: how long the speaker separation takes, with models of realistic size.

#include <cstdio>
#include <cstdlib>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "diar/diar.h"

namespace {

template <class T>
T need(base::Result<T> result) {
    if (result) return std::move(*result);
    std::fprintf(stderr, "%s\n", result.error().text.c_str());
    std::exit(1);
}

int64_t peak_memory_mb() {
    const std::string text = base::read_file("/proc/self/status").value_or("");
    const size_t place = text.find("VmHWM:");
    return place == std::string::npos ? 0 : std::atoll(text.c_str() + place + 6) / 1000;
}

}  // namespace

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
    const int64_t before = peak_memory_mb(), start = base::steady_millis();
    const auto voices = need(diar::find_voices(models, samples));
    const int64_t found = base::steady_millis();
    diar::diarize_phrases(voices.voices, std::nullopt, 0.3f);
    const int64_t end = base::steady_millis();
    std::printf(
        "%d min of sound, %zu voices: %.1f s, %.3f of its length (limit 0.1); clustering %.2f s; %lld MB "
        "more "
        "memory\n",
        minutes, voices.voices.size(), static_cast<double>(end - start) / 1000,
        static_cast<double>(end - start) / 60'000 / minutes, static_cast<double>(end - found) / 1000,
        static_cast<long long>(peak_memory_mb() - before));
}
