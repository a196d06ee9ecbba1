#pragma once

#include <functional>
#include <span>

#include "asr/asr.h"
#include "asr/session.h"
#include "asr/windows.h"

namespace asr {

// The words of each window, with times from the window's start. Called from several threads.
using RecogniseWindows = std::function<base::Result<std::vector<Segments>>(std::span<const Window> windows,
                                                                           const RunStopper& stopper)>;

// How a model wants its recordings.
struct Portions {
    size_t longest;       // samples of a window
    size_t together = 1;  // windows that make a piece: one call
    int at_once = 1;      // pieces that are recognised side by side
};

// Cuts out the speech and recognises it, on threads of their own, while this one looks for the next. Words
// are collected and the callback is called in the order of the recording, on this thread.
base::Result<Segments> recognise_speech(std::span<const float> samples, const VoiceDetector& detector,
                                        Portions portions, const RecogniseWindows& recognise,
                                        const AsrProgress& progress, const base::CancelFlag& cancel);

}  // namespace asr
