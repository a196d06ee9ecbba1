#pragma once

#include <functional>
#include <vector>

#include "asr/asr.h"
#include "audio_in/audio_in.h"
#include "base/threads.h"
#include "base/time.h"
#include "platform/emit.h"

namespace calls {

// What a recording takes from the rest of the program, and tests replace.
struct Services {
    platform::Emit emit;
    std::function<base::Result<asr::Segments>(std::vector<float> phrase,
                                              const std::shared_ptr<asr::Speaker>& speaker)>
        recognise;
    std::function<base::Result<audio_in::CaptureHandle>(const audio_in::CaptureConfig&,
                                                        audio_in::CaptureSink)>
        open_sound = audio_in::start_capture;
    const base::Clock* clock = &base::steady_clock();
    // Another program has got keys since then, or is to get text.
    std::function<bool(audio_in::Instant then)> writes_elsewhere = [](auto) { return false; };
    base::CancelFlag program_ends{};  // soon: what takes minutes is left out, or left to the next start

    audio_in::Instant now() const { return audio_in::Instant(std::chrono::milliseconds(clock->millis())); }
};

}  // namespace calls
