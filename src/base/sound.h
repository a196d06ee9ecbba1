#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace base {

inline constexpr uint32_t kSpeechRate = 16'000;  // Hz; what recognition takes

// The middle of the quietest 0.1 s that begins there or later.
size_t quietest_place(std::span<const float> samples, size_t from);
// Where speech without a pause is best cut: the quietest place in its last third.
inline size_t quietest_place(std::span<const float> samples) {
    return quietest_place(samples, samples.size() * 2 / 3);
}

// Makes one channel of two, a piece at a time. Where one side is the other's inverse their sum is silence:
// there the louder side is taken alone.
class Downmix {
public:
    struct Frame {
        float left, right;
    };
    explicit Downmix(float share) : both_{share, share}, gains_(both_) {}  // of each side in the sum

    void add(std::span<const Frame> piece, std::vector<float>& mono);

private:
    Frame both_, gains_;
    bool prefers_right_ = false;
};

}  // namespace base
