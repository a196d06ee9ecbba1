#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/sound.h"
#include "platform/sound_in.h"

// Live sound for whoever listens: recordings, dictation, level meters. Each gets a capture of its own, which
// hands the sound over in blocks of one size. Beside this header: phrase_cutter.h, monitors.h, pauses.h
// and wav.h.
namespace audio_in {

using Instant = std::chrono::steady_clock::time_point;

inline constexpr size_t kBlockFrames = 512;

struct CaptureSource {
    enum Kind { microphone, system, application } kind = microphone;
    int pid = 0;  // of the application, which is heard with all that it started

    const char* name() const;  // "микрофон", "система", "программа"
};

struct CaptureConfig {
    CaptureSource source{};
    uint32_t sample_rate = base::kSpeechRate;
    uint16_t channels = 1;  // or 2
    // When frame 0 was heard; not in the future. Captures with one origin are in step. Missing: now.
    std::optional<Instant> origin{};
};

// Gets kBlockFrames frames, channels interleaved, −1 to 1: in order, on the capture's thread. It may be slow,
// the sound waits for it. It is destroyed after the last block, and when the start fails.
using CaptureSink = std::move_only_function<void(std::span<const float> block)>;

// A running capture. Frame n belongs to the instant started() + n / sample_rate, whatever happens: a pulled
// device or a restart of the sound server leaves silence. Destroying it is stop_and_join.
class Capture {
public:
    virtual ~Capture() = default;
    virtual Instant started() const = 0;
    virtual double seconds_unplugged() const { return 0; }  // since the last microphone has gone
    // Waits until the sink has all that was heard up to now, the last block filled up with zeros. An error:
    // the sink threw.
    virtual base::Result<> stop_and_join() = 0;
};
using CaptureHandle = std::unique_ptr<Capture>;

// Comes back when the source is open, or with the reason why it isn't: never on the main thread. The
// microphone is the pinned one, else the system's default, also when that changes.
base::Result<CaptureHandle> start_capture(const CaptureConfig& config, CaptureSink sink);

base::Result<std::vector<platform::Microphone>> list_input_devices();  // the default one first
std::string pinned_mic_device();                                       // from the settings; "" is none

float peak(std::span<const float> samples);  // the largest absolute value; NaN counts for nothing

}  // namespace audio_in
