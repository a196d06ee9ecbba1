#pragma once

#include <array>
#include <optional>
#include <span>

#include "base/json.h"
#include "fbank/spectrum.h"

namespace dictation {

// What moves the orb: the level of the voice and its 24 bands, above the steady noise of the room.
class LevelMeter {
public:
    LevelMeter() { floor_.fill(-20); }

    // Takes mono sound, 16,000 samples a second. Every 90 ms of it: the payload of "dictation:level".
    std::optional<base::Json> push_block(std::span<const float> block);

private:
    static constexpr size_t kBands = 24;
    using Frame = std::array<float, fbank::Spectrum::kSize>;
    using Bands = std::array<float, kBands>;

    static Bands decibels(const Frame& frame);
    void follow_noise(const Bands& levels);
    base::Json bands(const Frame& frame);

    float level_ = 0;
    Frame ring_{};
    size_t next_ = 0, since_report_ = 0;
    Bands floor_, shown_{};
    int reports_ = 0;  // up to the end of the warm-up
};

}  // namespace dictation
