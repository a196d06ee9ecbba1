#include "audio_in/phrase_cutter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/sound.h"

namespace audio_in {

namespace {

constexpr uint32_t kWindowBlocks = 156;                  // 5 s: the quietest block of them is the noise
constexpr uint32_t kQuietBlocks = 18;                    // 0.58 s end a phrase
constexpr size_t kShortest = 5'600, kLongest = 320'000;  // samples: 0.35 s, 20 s
constexpr size_t kLeadIn = 3'072;                        // 0.19 s

void append(PhraseCutter::Phrase& phrase, std::span<const float> block) {
    for (float sample : block) phrase.push_back(std::isfinite(sample) ? sample : 0);
}

PhraseCutter::Phrase end_of(const PhraseCutter::Phrase& phrase) {
    return {phrase.end() - static_cast<ptrdiff_t>(std::min(phrase.size(), kLeadIn)), phrase.end()};
}

}  // namespace

std::optional<PhraseCutter::Phrase> PhraseCutter::split_phrase(std::span<const float> block) {
    float level = level_of(block);
    follow_noise(level);
    if (collecting()) {
        quiet_blocks_ = level < std::max(2 * floor_, 0.005f) ? quiet_blocks_ + 1 : 0;
    } else if (level < std::max(4 * floor_, 0.012f)) {
        append(lead_in_, block);
        lead_in_ = end_of(lead_in_);
        return std::nullopt;
    } else {
        phrase_ = std::exchange(lead_in_, {});
        led_in_ = phrase_.size();
    }
    append(phrase_, block);
    if (quiet_blocks_ >= kQuietBlocks) {
        Phrase end = end_of(phrase_);  // the next word may begin in it
        auto phrase = flush();
        lead_in_ = std::move(end);
        return phrase;
    }
    if (phrase_.size() < kLongest) return std::nullopt;
    const auto cut = phrase_.begin() + static_cast<ptrdiff_t>(base::quietest_place(phrase_));
    Phrase rest(cut, phrase_.end());
    phrase_.erase(cut, phrase_.end());
    led_in_ = 0;
    return std::exchange(phrase_, std::move(rest));
}

std::optional<PhraseCutter::Phrase> PhraseCutter::flush() {
    quiet_blocks_ = 0;
    lead_in_.clear();
    Phrase phrase = std::exchange(phrase_, {});
    if (phrase.size() < kShortest + std::exchange(led_in_, 0)) return std::nullopt;
    return phrase;
}

float PhraseCutter::level_of(std::span<const float> block) {
    double sum = 0;
    for (float sample : block) {
        if (!std::isfinite(sample)) sample = 0;  // it would stay in the filter for ever
        prev_out_ = (prev_out_ + sample - prev_in_) * 0.955f;
        prev_in_ = sample;
        sum += prev_out_ * prev_out_;
    }
    // In digital silence it would settle on a subnormal number, which processors are slow with.
    if (std::abs(prev_out_) < 1e-15f) prev_out_ = 0;
    return static_cast<float>(std::sqrt(sum / static_cast<double>(std::max<size_t>(block.size(), 1))));
}

void PhraseCutter::follow_noise(float level) {
    window_min_ = std::min(window_min_, level);
    if (++blocks_in_window_ < kWindowBlocks) return;
    floor_ = std::max(window_min_, 0.00001f);
    window_min_ = std::numeric_limits<float>::max();
    blocks_in_window_ = 0;
}

}  // namespace audio_in
