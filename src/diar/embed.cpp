#include "diar/embed.h"

#include <algorithm>
#include <cmath>

#include "asr/graphs.h"

namespace diar {

namespace {

constexpr size_t kLeastSamples = 4'000, kMostSamples = 80'000;

std::span<const float> middle(std::span<const float> samples) {
    if (samples.size() <= kMostSamples) return samples;
    return samples.subspan(samples.size() / 2 - kMostSamples / 2, kMostSamples);
}

// Of length 1, so that no loud phrase rules a sum.
Embedding unit(std::span<const float> values) {
    double squares = 0;
    for (float value : values) squares += static_cast<double>(value) * value;
    if (!std::isfinite(squares) || squares <= 0) return {};
    Embedding vector(values.begin(), values.end());
    for (float& value : vector) value = static_cast<float>(value / std::sqrt(squares));
    return vector;
}

}  // namespace

base::Result<asr::Session> open_model(const std::filesystem::path& file, bool accelerate) {
    constexpr int kThreads = 1;  // several pieces of sound run side by side instead
    return asr::open_graph(file, accelerate, kThreads, asr::Scratch::freed);
}

base::Result<SpeakerModels> load_models(const models::DiarizationFiles& files, bool accelerate) {
    auto load = [&](const std::filesystem::path& file) -> base::Result<asr::Session> {
        if (auto whole = models::verify_model_file(file); !whole) return base::pass(whole);
        return open_model(file, accelerate);
    };
    auto segmentation = load(files.segmentation);
    if (!segmentation) return base::pass(segmentation);
    auto cl = load(files.embedder_wespeaker);
    if (!cl) return base::pass(cl);
    auto xv = load(files.embedder_3dspeaker);
    if (!xv) return base::pass(xv);
    return SpeakerModels{std::move(*segmentation), std::move(*cl), std::move(*xv)};
}

base::Result<Embedding> embed(const asr::Session& model, std::span<const float> samples, Hearing hearing) {
    if (samples.size() < kLeastSamples) return Embedding{};
    std::vector<float> rows = fbank::log_mel(middle(samples), hearing.window, hearing.scale);
    fbank::remove_mean(rows);
    const auto frames = static_cast<int64_t>(rows.size() / fbank::kBins);
    asr::Tensor features = asr::Tensor::view(std::span<const float>(rows), {1, frames, fbank::kBins});
    auto outputs = model.run({{model.inputs().front().name, &features}}, {model.outputs().front().name});
    if (!outputs) return base::pass(outputs);
    std::vector<float> widened;
    auto values = outputs->front().floats(widened);
    if (!values) return base::pass(values);
    return unit(*values);
}

Embedding sum_vectors(const std::vector<const Embedding*>& vectors) {
    Embedding sum;
    for (const Embedding* vector : vectors) {
        if (sum.empty()) sum.resize(vector->size());
        for (size_t i = 0; i < std::min(sum.size(), vector->size()); ++i) sum[i] += (*vector)[i];
    }
    float squares = 0;
    for (float value : sum) squares += value * value;
    const float length = std::sqrt(squares) + 1e-9f;
    for (float& value : sum) value /= length;
    return sum;
}

}  // namespace diar
