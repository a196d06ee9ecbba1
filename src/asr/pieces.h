#pragma once

#include <functional>
#include <span>

#include "asr/asr.h"
#include "asr/session.h"

namespace asr {

// Words of the samples that begin at the given place of the recording, with times from the recording's start.
using RecognisePiece = std::function<base::Result<Segments>(std::span<const float> piece, size_t begin,
                                                            const RunStopper& stopper)>;

// Cuts the samples into pieces of the given length and recognises up to at_once of them together, on threads
// of their own. Words are collected and the callback is called in the order of the recording, on this thread.
base::Result<Segments> recognise_pieces(std::span<const float> samples, size_t length, int at_once,
                                        const RecognisePiece& recognise, const AsrProgress& progress,
                                        const base::CancelFlag& cancel);

}  // namespace asr
