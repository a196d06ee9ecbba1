#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

namespace platform::native {

// Lays the sound of several inputs, which arrives in bursts and by the clocks of their devices, on one line
// without gaps that keeps step with ours. Times are counts of frames since the start of the line.
class SoundTimeline {
public:
    SoundTimeline(uint32_t rate, size_t channels) : rate_(rate), channels_(channels) {}

    // All that has come from the input since the last call; its end was captured before now.
    void add(uint64_t input, std::span<const float> samples, int64_t now);
    void end(uint64_t input);  // nobody waits for it any more
    // For so long nobody could deliver: what comes late isn't given up.
    void excuse(int64_t frames);

    // The mix from position() on, as far as it is certain, at most a second. Valid until the next call.
    std::span<const float> take(int64_t now);
    std::span<const float> take_rest(int64_t end);  // waits for nothing: all that came, silence up to end
    int64_t position() const { return position_; }

private:
    struct Input {
        std::vector<float> waiting;  // from position_ on
        bool flows = false;          // what comes next continues what came before
        int64_t heard = 0;
        // Sound is often late and never early: the least delay of a while tells where the input stands.
        int64_t least_delay = 0, measured_since = 0;
        int64_t correction = 0;  // frames still to add, or to drop when negative
        int64_t quiet = 0;       // frames since something was heard
    };
    int64_t frames_in(int64_t milliseconds) const { return milliseconds * rate_ / 1000; }
    int64_t frames_of(size_t samples) const { return static_cast<int64_t>(samples / channels_); }
    size_t samples_of(int64_t frames) const { return static_cast<size_t>(frames) * channels_; }
    int64_t end_of(const Input& input) const { return position_ + frames_of(input.waiting.size()); }
    void add_silence(Input& input, int64_t frames) const;
    std::vector<float> shortened(std::span<const float> samples, int64_t frames) const;
    void add_corrected(Input& input, std::span<const float> samples) const;
    void measure(Input& input, int64_t now) const;
    std::span<const float> mix_until(int64_t end);

    int64_t rate_;
    size_t channels_;
    int64_t position_ = 0;
    std::map<uint64_t, Input> inputs_;
    std::vector<float> mix_;
};

}  // namespace platform::native
