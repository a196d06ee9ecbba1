#include "fbank/fbank.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/sound.h"
#include "fbank/spectrum.h"

namespace fbank {

namespace {

constexpr size_t kFrame = 400, kStep = 160, kFft = Spectrum::kSize, kHalf = Spectrum::kBins;
constexpr double kLowest = 20, kHighest = base::kSpeechRate / 2;
constexpr float kPreemphasis = 0.97f;
constexpr float kQuietest = 1.1920929e-7f;

using Shape = std::array<float, kFrame>;

Shape make_window(Window window) {
    Shape shape;
    for (size_t i = 0; i < kFrame; ++i) {
        double wave = std::cos(2 * std::numbers::pi * static_cast<double>(i) / (kFrame - 1));
        double value = window == Window::hamming ? 0.54 - 0.46 * wave : std::pow(0.5 - 0.5 * wave, 0.85);
        shape[i] = static_cast<float>(value);
    }
    return shape;
}

const Shape& shape_of(Window window) {
    static const Shape hamming = make_window(Window::hamming), hann85 = make_window(Window::hann85);
    return window == Window::hamming ? hamming : hann85;
}

// A band rises and falls linearly between three neighbouring points of the mel scale.
struct Band {
    size_t first = 0;  // number of the first frequency
    std::vector<float> weights;
};

std::array<Band, kBins> make_bands() {
    auto mel = [](double frequency) { return 1127 * std::log(1 + frequency / 700); };
    const double lowest = mel(kLowest), step = (mel(kHighest) - lowest) / (kBins + 1);
    std::array<Band, kBins> bands;
    for (size_t b = 0; b < kBins; ++b) {
        for (size_t k = 0; k < kHalf; ++k) {
            double place = (mel(static_cast<double>(k) * base::kSpeechRate / kFft) - lowest) / step -
                           static_cast<double>(b);
            double weight = std::min(place, 2 - place);
            if (weight <= 0) continue;
            if (bands[b].weights.empty()) bands[b].first = k;
            bands[b].weights.push_back(static_cast<float>(weight));
        }
    }
    return bands;
}

void prepare(std::span<const float> samples, const Shape& shape, float scale,
             std::array<float, kFft>& frame) {
    float mean = 0;
    for (size_t i = 0; i < kFrame; ++i) mean += frame[i] = samples[i] * scale;
    mean /= kFrame;
    for (size_t i = 0; i < kFrame; ++i) frame[i] -= mean;
    for (size_t i = kFrame - 1; i > 0; --i) frame[i] = (frame[i] - kPreemphasis * frame[i - 1]) * shape[i];
    frame[0] *= (1 - kPreemphasis) * shape[0];
}

}  // namespace

std::vector<float> log_mel(std::span<const float> samples, Window window, float scale) {
    static const Spectrum spectrum;
    static const auto bands = make_bands();
    const size_t frames = samples.size() < kFrame ? 0 : 1 + (samples.size() - kFrame) / kStep;
    const Shape& shape = shape_of(window);
    std::array<float, kFft> frame{};
    std::array<float, kHalf> powers;
    std::vector<float> rows;
    rows.reserve(frames * kBins);
    for (size_t t = 0; t < frames; ++t) {
        prepare(samples.subspan(t * kStep, kFrame), shape, scale, frame);
        spectrum.powers(frame, powers);
        for (const Band& band : bands) {
            float sum = 0;
            for (size_t i = 0; i < band.weights.size(); ++i) sum += band.weights[i] * powers[band.first + i];
            rows.push_back(std::log(std::max(sum, kQuietest)));
        }
    }
    return rows;
}

void remove_mean(std::vector<float>& rows) {
    if (rows.empty()) return;
    std::array<double, kBins> sums{};
    for (size_t i = 0; i < rows.size(); ++i) sums[i % kBins] += rows[i];
    const double count = static_cast<double>(rows.size() / kBins);
    for (size_t i = 0; i < rows.size(); ++i) rows[i] -= static_cast<float>(sums[i % kBins] / count);
}

}  // namespace fbank
