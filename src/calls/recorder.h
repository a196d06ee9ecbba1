#pragma once

#include <optional>

#include "calls/ear.h"
#include "calls/track.h"

namespace calls {

// The sound and the text of a running recording. Each side is written on its capture's thread and recognised
// on the transcriber's; the recording's own thread only looks after them, in turns.
class Recorder {
public:
    Recorder(Recording& recording, const Services& services);
    ~Recorder();

    base::Result<> open();  // the tracks and both sources; a missing microphone is an error
    bool turn();            // ten times a second. False: the recording has to end

    struct Sound {
        float seconds = 0;
        std::optional<base::Error> error;  // a track broke off
    };
    Sound close();                         // after the stop: takes in all that was heard until then
    Transcriber::Transcript transcript();  // after close: waits for the last line

private:
    base::Result<> open_microphone();
    audio_in::CaptureSink without_mutes(audio_in::CaptureSink sink) const;
    void let_go();
    base::Result<> make_track(std::optional<Track>& track, Side side);
    void open_far_side(Instant origin, bool again);
    base::Result<> listen_to_program(Instant origin);
    base::Result<> listen_to_computer(Instant origin);

    void watch_pauses(Instant now);
    void watch_microphone(Instant now);
    void watch_far_side(Instant now, const Transcriber::Progress& progress);
    bool is_abandoned(Instant now, const Transcriber::Progress& progress);
    void checkpoint();
    void put_on_disk();  // on a thread of its own
    void emit_state(const Transcriber::Progress& progress);
    std::optional<base::Error> error() const;

    Recording& recording_;
    const Services& services_;
    Transcriber transcriber_;
    std::optional<Track> mine_, theirs_;
    std::shared_ptr<Ear> microphone_, far_side_;
    std::optional<base::Worker<bool>> disk_;

    Instant last_tick_, last_checkpoint_, last_phrase_, far_side_since_, mic_seen_;
    size_t phrases_ = 0;
    int reopened_ = 0;
    bool paused_ = false, told_far_silent_ = false, told_fallback_ = false, told_mic_lost_ = false;
};

}  // namespace calls
