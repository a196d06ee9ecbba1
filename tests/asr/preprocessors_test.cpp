#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "asr/asr.h"
#include "asr/session.h"

// The feature graphs against the same formulas written plainly, in 64 bits.
namespace {

using Rows = std::vector<std::vector<double>>;

struct Formula {
    const char* graph;
    size_t bands, fft, window;
    bool periodic;   // the Hann window
    bool slaney;     // the mel scale; else HTK
    size_t padding;  // samples before and after
};

double to_mel(double hertz, bool slaney) {
    if (!slaney) return 2595 * std::log10(1 + hertz / 700);
    return hertz < 1000 ? hertz * 3 / 200 : 15 + 27 * std::log(hertz / 1000) / std::log(6.4);
}
double to_hertz(double mel, bool slaney) {
    if (!slaney) return 700 * (std::pow(10, mel / 2595) - 1);
    return mel < 15 ? mel * 200 / 3 : 1000 * std::pow(6.4, (mel - 15) / 27);
}

// Mel energies [band][frame].
Rows mel_energies(const Formula& f, const std::vector<double>& padded) {
    std::vector<double> edges;
    for (size_t i = 0; i < f.bands + 2; ++i)
        edges.push_back(to_hertz(
            to_mel(8000, f.slaney) * static_cast<double>(i) / static_cast<double>(f.bands + 1), f.slaney));
    Rows mel(f.bands);
    for (size_t start = 0; start + f.window <= padded.size(); start += 160) {
        for (auto& band : mel) band.push_back(0);
        for (size_t k = 0; k <= f.fft / 2; ++k) {
            std::complex<double> sum = 0;
            for (size_t i = 0; i < f.window; ++i) {
                const double turn = 2 * std::numbers::pi * static_cast<double>(i) /
                                    static_cast<double>(f.window - !f.periodic);
                sum += padded[start + i] * (0.5 - 0.5 * std::cos(turn)) *
                       std::polar(1.0, -2 * std::numbers::pi * static_cast<double>(k * i % f.fft) /
                                           static_cast<double>(f.fft));
            }
            const double hertz = 16000.0 * static_cast<double>(k) / static_cast<double>(f.fft);
            for (size_t band = 0; band < f.bands; ++band) {
                const double low = edges[band], middle = edges[band + 1], high = edges[band + 2];
                const double height =
                    std::min((hertz - low) / (middle - low), (high - hertz) / (high - middle));
                if (height > 0)
                    mel[band].back() += height * std::norm(sum) * (f.slaney ? 2 / (high - low) : 1);
            }
        }
    }
    return mel;
}

Rows whisper(const Formula& f, std::vector<double> x) {
    x.resize(std::max<size_t>(x.size(), 201));
    std::vector<double> padded(x.rend() - 201, x.rend() - 1);
    padded.insert(padded.end(), x.begin(), x.end());
    padded.insert(padded.end(), x.rbegin() + 1, x.rbegin() + 201);
    Rows mel = mel_energies(f, padded);
    double top = -100;
    for (auto& band : mel) {
        band.pop_back();
        for (double& value : band) top = std::max(top, value = std::log10(std::max(value, 1e-10)));
    }
    for (auto& band : mel)
        for (double& value : band) value = (std::max(value, top - 8) + 4) / 4;
    return mel;
}

Rows nemo(const Formula& f, std::vector<double> x) {
    const size_t valid = std::max<size_t>(x.size() / 160, 1);
    for (size_t i = x.size() - 1; i > 0; --i) x[i] -= 0.97 * x[i - 1];
    x.insert(x.begin(), f.padding, 0);
    x.resize(x.size() + f.padding);
    Rows mel = mel_energies(f, x);
    for (auto& band : mel) {
        for (double& value : band) value = std::log(value + std::exp2(-24));
        double mean = 0, squares = 0;
        for (size_t i = 0; i < valid; ++i) mean += band[i] / static_cast<double>(valid);
        for (size_t i = 0; i < valid; ++i) squares += (band[i] - mean) * (band[i] - mean);
        const double deviation = std::sqrt(squares / static_cast<double>(std::max<size_t>(valid - 1, 1)));
        for (size_t i = 0; i < band.size(); ++i)
            band[i] = i < valid ? (band[i] - mean) / (deviation + 1e-5) : 0;
    }
    return mel;
}

Rows gigaam(const Formula& f, std::vector<double> x) {
    x.resize(std::max<size_t>(x.size(), 320));
    Rows mel = mel_energies(f, x);
    for (auto& band : mel)
        for (double& value : band) value = std::log(std::clamp(value, 1e-9, 1e9));
    return mel;
}

int64_t frames_of(const char* graph, int64_t n) {
    return std::max<int64_t>(std::string(graph).starts_with("gigaam") ? (n - 320) / 160 + 1 : n / 160, 1);
}

TEST(Preprocessors, GraphsDoWhatTheFormulasSay) {
    const std::pair<Formula, Rows (*)(const Formula&, std::vector<double>)> graphs[] = {
        {{"whisper80.onnx", 80, 400, 400, true, true, 200}, whisper},
        {{"whisper128.onnx", 128, 400, 400, true, true, 200}, whisper},
        {{"nemo128.onnx", 128, 512, 400, false, true, 200}, nemo},
        {{"gigaam_v3.onnx", 64, 320, 320, true, false, 0}, gigaam},
        {{"gigaam_v4.onnx", 64, 320, 320, true, false, 0}, gigaam},
    };
    for (const auto& [formula, plain] : graphs) {
        auto path = asr::find_preprocessor(formula.graph);
        ASSERT_TRUE(path) << formula.graph;
        auto session = asr::make_session(*path);
        ASSERT_TRUE(session) << session.error().text;
        for (size_t n : {size_t{1}, size_t{150}, size_t{319}, size_t{5003}}) {
            std::vector<float> samples;
            uint32_t noise = 1;
            for (size_t i = 0; i < n; ++i) {
                noise = noise * 1664525 + 1013904223;
                const double t = static_cast<double>(i) / 16000;
                samples.push_back(
                    static_cast<float>(0.4 * std::sin(2 * std::numbers::pi * (300 + 4000 * t) * t) +
                                       0.01 * (noise / 4294967296.0 - 0.5)));
            }
            const int64_t length[] = {static_cast<int64_t>(n)};
            const auto waves = asr::Tensor::view(samples, {1, length[0]}),
                       lengths = asr::Tensor::view(length, {1});
            auto outputs = session->run({{"waveforms", &waves}, {"waveforms_lens", &lengths}},
                                        {"features", "features_lens"});
            ASSERT_TRUE(outputs) << formula.graph << " " << n << ": " << outputs.error().text;
            EXPECT_EQ((*outputs)[1].integers()->front(), frames_of(formula.graph, length[0]))
                << formula.graph << " " << n;

            const Rows expected = plain(formula, {samples.begin(), samples.end()});
            const std::vector<int64_t> shape = {1, std::ssize(expected), std::ssize(expected.front())};
            ASSERT_EQ(outputs->front().shape(), shape) << formula.graph << " " << n;
            auto values = *outputs->front().floats();
            double worst = 0;
            for (size_t band = 0; band < expected.size(); ++band)
                for (size_t frame = 0; frame < expected[band].size(); ++frame)
                    worst = std::max(worst, std::abs(expected[band][frame] -
                                                     values[band * expected[band].size() + frame]));
            EXPECT_LT(worst, 2e-3) << formula.graph << " " << n;
        }
    }
}

}  // namespace
