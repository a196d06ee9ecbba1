#include "audio_in/phrase_cutter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio_in/audio_in.h"
#include "base/sound.h"

namespace audio_in {

namespace {

static_assert(kBlockFrames == asr::VoiceDetector::kBlock);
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
    const bool speaks = voice_.speaks(block);
    if (collecting()) {
        quiet_blocks_ = speaks ? 0 : quiet_blocks_ + 1;
    } else if (!speaks) {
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

}  // namespace audio_in
