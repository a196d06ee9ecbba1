#pragma once

#include <mutex>
#include <optional>

#include "audio_in/phrase_cutter.h"
#include "audio_in/wav.h"
#include "calls/transcriber.h"

namespace calls {

// One side of a recording: writes what it hears outside the pauses and up to the stop, and hands its phrases
// on. From any thread.
class Track {
public:
    Track(Side side, audio_in::WavWriter writer, const Recording& recording, Transcriber& transcriber);

    audio_in::CaptureSink sink_from(Instant origin);  // for a capture that starts then
    void fill_up_to(Instant instant);                 // with silence
    base::Result<> checkpoint();
    void close();  // the phrase in work is handed on, too

    struct State {
        float level = 0;     // the peak, fading
        bool heard = false;  // anything but silence
        uint64_t samples = 0;
        std::optional<base::Error> error;  // nothing is written after one
    };
    State state() const;

private:
    uint64_t frame_at(Instant instant) const;
    void fill(uint64_t up_to);
    void take(std::span<const float> block);
    void write(std::span<const float> samples);
    void hear();
    void end_phrase();
    void hand_on(std::optional<audio_in::PhraseCutter::Phrase> phrase);
    void note(base::Result<> result);

    const Side side_;
    const Recording& recording_;
    Transcriber& transcriber_;

    mutable std::mutex mutex_;
    audio_in::WavWriter writer_;
    audio_in::PhraseCutter cutter_;
    std::vector<float> unheard_;  // written, not yet in the cutter
    uint64_t next_frame_ = 0;     // since the recording's origin, paused ones included
    State state_;
};

}  // namespace calls
