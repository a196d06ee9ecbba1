#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "audio_in/pauses.h"
#include "base/channel.h"
#include "base/time.h"
#include "live_filters/live_filters.h"
#include "platform/volumes.h"
#include "screenrec/assembly.h"

// The picture of a recording with all that belongs to it: screen segments, camera, cursor trail, 48 kHz
// tracks. A thread of its own follows the pauses and mends or reports what fails; the sound goes on whatever
// happens.
namespace screenrec {

struct VideoPlan {
    fs::path base;    // its text is the key of the record, which is kept ready for a recovery
    fs::path target;  // of the finished video
    ScreenSource source;
    QualityPreset preset;
    std::optional<std::string> camera{};
    bool mic = true, system_sound = true;
    std::optional<live_filters::LiveChain> mic_chain{}, sys_chain{};
    bool separate = true, one_file = false;
    bool is_call = false;                  // goes on when its window closes
    uint64_t own_window = 0;               // the one of ours that is filmed like any other
    std::shared_ptr<const void> permit{};  // see ask_desktop
};

// The user drags the recorded area: first without a corner, then with the one where it was dropped.
struct AreaMove {
    audio_in::Instant at;
    std::optional<std::pair<int32_t, int32_t>> corner{};
};

// The recording that the picture belongs to. All calls come from the recorder's thread.
struct RecorderLinks {
    audio_in::Instant origin;  // the start of its sound
    std::shared_ptr<const audio_in::PauseList> pauses;
    // The call's program didn't hear the user.
    std::shared_ptr<const audio_in::PauseList> mutes = std::make_shared<audio_in::PauseList>();
    std::shared_ptr<base::Channel<AreaMove>> moves = std::make_shared<base::Channel<AreaMove>>();
    std::function<void(const std::string& kind, const std::string& text)> warn;
    std::function<void(const std::string& kind)> clear_warning;
    std::function<void()> picture_runs;
    std::function<void()> hears_all_sound;  // a window's own program couldn't be heard
    std::function<void(Volume, double minutes)> low_disk;
    std::function<void(uint64_t)> recorded_bytes;

    const base::Clock* clock = &base::steady_clock();  // of the watchdogs
    std::function<std::optional<uint64_t>(const fs::path&)> free_bytes = platform::free_bytes;
};

// Asks the converter and the cameras ahead of a start, whose first words would else wait for them. Blocks.
void warm_up(bool camera);

class VideoRecorder {
public:
    static Result<std::unique_ptr<VideoRecorder>> start(VideoPlan plan,
                                                        RecorderLinks links);  // returns at once
    virtual ~VideoRecorder() = default;

    virtual bool wants_stop() const = 0;  // the disk is full, or the window has gone
    // Ends at the instant, or where the pause began that lasted then, and waits for the files. Nothing, and
    // no files, when there never was a picture.
    virtual std::optional<RecordingAssembly> end(audio_in::Instant instant) = 0;
};

}  // namespace screenrec
