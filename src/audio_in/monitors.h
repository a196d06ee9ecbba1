#pragma once

#include <mutex>
#include <string>

#include "audio_in/audio_in.h"
#include "platform/emit.h"

namespace audio_in {

// Tells the pages ten times a second how loud a source is: {"level": the peak since the last event}. It holds
// the source open, so it must not outlive the page that shows it. From any thread but the main one.
class LevelMonitor {
public:
    LevelMonitor(CaptureSource source, std::string event, platform::Emit emit);

    base::Result<> start();  // in place of the one that runs
    void stop();             // also ends a start that is still opening its source

private:
    uint64_t close();  // answers the number of this change

    const CaptureSource source_;
    const std::string event_;
    const platform::Emit emit_;
    std::mutex mutex_;
    uint64_t changes_ = 0;
    CaptureHandle capture_;
};

// The two of the settings pages and the wizard.
struct Monitors {
    explicit Monitors(const platform::Emit& emit);
    void stop();

    LevelMonitor microphone, system;
};

}  // namespace audio_in
