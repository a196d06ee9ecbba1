#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "asr/voice.h"

namespace audio_in {

// Finds phrases in live sound: stretches of speech that end with a short silence. Who speaks for 20 s without
// one is cut at the quietest place of the last seconds. However soft, a voice counts; noise and music don't.
// Takes blocks of 512 samples, mono, 16,000 a second. Words begin before it notices, so a phrase has what
// came just before, even if that was the silence at the end of the last one.
class PhraseCutter {
public:
    using Phrase = std::vector<float>;

    // The phrase that this block ends. It goes up to what is collected then: nothing after a silence.
    std::optional<Phrase> split_phrase(std::span<const float> block);
    // Ends the phrase in work, at a pause or at the end. Nothing when there is none or it is under 0.35 s.
    std::optional<Phrase> flush();

    bool collecting() const { return !phrase_.empty(); }
    const Phrase& collected() const { return phrase_; }

private:
    asr::LiveVoice voice_;
    Phrase phrase_, lead_in_;  // of the next phrase
    size_t led_in_ = 0;        // samples of the present one that came before it
    uint32_t quiet_blocks_ = 0;
};

}  // namespace audio_in
