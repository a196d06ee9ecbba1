#pragma once

#include <optional>
#include <span>
#include <vector>

#include "asr/session.h"
#include "base/threads.h"

namespace asr {

// Where somebody speaks in a recording, in samples.
struct Stretch {
    size_t begin, end;
    size_t size() const { return end - begin; }
    bool operator==(const Stretch&) const = default;
};

// A small model that tells speech from all other sound. Without it any sound counts as speech, and the log
// says so.
class VoiceDetector {
public:
    static constexpr size_t kBlock = 512;  // samples

    VoiceDetector();

    // The chance of speech in each of so many blocks of the recording, from the given one on.
    std::vector<float> chances(std::span<const float> samples, size_t first, size_t count) const;

    // What it remembers of sounds that it hears side by side.
    struct Past {
        explicit Past(size_t rows = 1);
        std::vector<float> sound, memory, loudest;
    };
    float chance(std::span<const float> block, Past& past);  // of live sound, in the next block

private:
    base::Result<std::vector<float>> ask(std::span<const float> samples, size_t first, size_t count) const;
    base::Result<std::vector<float>> hear(std::span<const std::span<const float>> blocks, Past& past) const;
    std::optional<Session> graph_;
};

// Tells speech in live sound as it comes. The first block waits for the model.
class LiveVoice {
public:
    bool speaks(std::span<const float> block);  // at most VoiceDetector::kBlock samples

private:
    std::optional<VoiceDetector> detector_;
    VoiceDetector::Past past_;
    size_t silent_blocks_ = 0;
    bool speaks_ = false;
};

// Finds the stretches of speech one after another, with a little of the sound around them. It looks no
// further ahead than it must.
class SpeechFinder {
public:
    SpeechFinder(std::span<const float> samples, const VoiceDetector& detector,
                 const base::CancelFlag& cancel)
        : samples_(samples),
          detector_(detector),
          cancel_(cancel),
          blocks_((samples.size() + VoiceDetector::kBlock - 1) / VoiceDetector::kBlock) {}

    std::optional<Stretch> next();  // nothing: nobody speaks any more, or it was cancelled

private:
    float chance(size_t block);

    const std::span<const float> samples_;
    const VoiceDetector& detector_;
    const base::CancelFlag cancel_;
    const size_t blocks_;
    size_t block_ = 0, section_ = 0;
    std::vector<float> chances_;  // of the section that was looked at last, which begins at section_
};

}  // namespace asr
