#pragma once

#include "asr/asr.h"
#include "asr/voice.h"

namespace asr {

// What a model hears at once: stretches of a recording, joined without the pauses between them.
struct Window {
    struct Part {
        size_t at;     // where it begins in the window, in samples
        size_t begin;  // and in the recording
    };
    std::vector<float> samples;
    std::vector<Part> parts;

    void add(std::span<const float> recording, Stretch stretch);
    // A part of this window, which is its recording.
    Window part(Stretch stretch) const;
    // Cut near the middle, at a seam or where it is quietest.
    std::vector<Window> halves() const;
    size_t end() const { return parts.back().begin + samples.size() - parts.back().at; }  // in the recording

    // The same words with times of the recording instead of the window's. A word lies in one part, and none
    // begins before the one before it.
    Segments in_recording(Segments words) const;
};

// Cuts a recording into windows of at most the given length: in pauses, and where there is none in the
// quietest moment near the end.
class WindowCutter {
public:
    WindowCutter(std::span<const float> samples, size_t longest, const VoiceDetector& detector,
                 const base::CancelFlag& cancel)
        : samples_(samples), longest_(longest), speech_(samples, detector, cancel), ahead_(speech_.next()) {}

    std::optional<Window> next();  // nothing: there is no more speech, or it was cancelled
    bool at_end() const { return !ahead_; }

private:
    const std::span<const float> samples_;
    const size_t longest_;
    SpeechFinder speech_;
    std::optional<Stretch> ahead_;
};

}  // namespace asr
