#include "dictation/level_meter.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "audio_in/audio_in.h"

namespace dictation {

namespace {

using fbank::Spectrum;

constexpr size_t kReportEvery = 1'440;  // samples
constexpr int kWarmUp = 10;             // reports in which the noise is found and the bands fade in
constexpr size_t kWavePoints = 48, kWaveStep = 10;

constexpr float kLowest = 80, kBandRatio = 1.2048057f;  // Hz; the last band ends at 7,000
constexpr float kBinWidth = static_cast<float>(base::kSpeechRate) / Spectrum::kSize;

// The orb's stand is there to find these.
constexpr float kGateDb = -65, kDenoise = 0.6f, kTiltDb = 25, kRangeDb = 34, kShapeGain = 1.85f;

// The share of the way that the noise goes towards a band's level in one report.
constexpr float kFirstFall = 0.5934303f, kFall = 0.3023237f, kRise = 0.0029955f;

double rounded(float value) {
    return std::round(static_cast<double>(value) * 100) / 100;
}

base::Json wave(std::span<const float> frame) {
    base::Json points = base::Json::array();
    for (size_t i = 0; i < kWavePoints; ++i)
        points.push_back(rounded(std::ranges::max(frame.subspan(i * kWaveStep, kWaveStep), {},
                                                  [](float x) { return std::abs(x); })));
    return points;
}

}  // namespace

std::optional<base::Json> LevelMeter::push_block(std::span<const float> block) {
    level_ = std::max(level_ * 0.75f, audio_in::peak(block));
    for (float sample : block) {
        ring_[next_] = std::isfinite(sample) ? sample : 0;
        next_ = (next_ + 1) % ring_.size();
    }
    if ((since_report_ += block.size()) < kReportEvery) return std::nullopt;
    since_report_ = 0;
    Frame frame;
    std::ranges::rotate_copy(ring_, ring_.begin() + next_, frame.begin());
    return base::Json{{"level", level_}, {"wave", wave(frame)}, {"bands", bands(frame)}};
}

// Speech is quieter in the upper bands: they are lifted.
LevelMeter::Bands LevelMeter::decibels(const Frame& frame) {
    static const Spectrum spectrum;
    static const Frame hann = [] {
        Frame window;
        for (size_t i = 0; i < window.size(); ++i)
            window[i] = 0.5f - 0.5f * std::cos(2 * std::numbers::pi_v<float> * static_cast<float>(i) /
                                               Spectrum::kSize);
        return window;
    }();
    Frame windowed;
    std::ranges::transform(frame, hann, windowed.begin(), std::multiplies());
    std::array<float, Spectrum::kBins> powers;
    spectrum.powers(windowed, powers);

    Bands levels;
    for (size_t band = 0; band < kBands; ++band) {
        float start = kLowest * std::pow(kBandRatio, static_cast<float>(band)) / kBinWidth;
        long first = std::lround(start), end = std::max(std::lround(start * kBandRatio), first + 1);
        float power = std::accumulate(powers.begin() + first, powers.begin() + end, 0.0f);
        float rms = std::sqrt(power / static_cast<float>(end - first)) / 128;
        levels[band] =
            20 * std::log10(std::max(rms, 1e-7f)) + kTiltDb * static_cast<float>(band) / (kBands - 1);
    }
    return levels;
}

// Falls at once, and rises slowly and only while nobody speaks.
void LevelMeter::follow_noise(const Bands& levels) {
    float excess = 0;
    for (size_t band = 0; band < kBands; ++band) excess += std::max(levels[band] - floor_[band], 0.0f);
    bool quiet = excess / kBands <= 4;
    for (size_t band = 0; band < kBands; ++band) {
        float above = levels[band] - floor_[band];
        if (above < 0)
            floor_[band] += (reports_ < kWarmUp ? kFirstFall : kFall) * above;
        else if (quiet && above < 8)
            floor_[band] += kRise * above;
    }
}

base::Json LevelMeter::bands(const Frame& frame) {
    const Bands levels = decibels(frame);
    reports_ = std::min(reports_ + 1, kWarmUp);
    follow_noise(levels);
    base::Json values = base::Json::array();
    for (size_t band = 0; band < kBands; ++band) {
        float gate = std::max(kGateDb + kDenoise * (floor_[band] + 6 - kGateDb), kGateDb);
        float value = std::clamp((levels[band] - gate) / kRangeDb * kShapeGain, 0.0f, 1.0f);
        shown_[band] = 0.5f * shown_[band] + 0.5f * value * static_cast<float>(reports_) / kWarmUp;
        values.push_back(rounded(shown_[band]));
    }
    return values;
}

}  // namespace dictation
