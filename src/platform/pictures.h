#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <span>

#include "base/result.h"

// Moving pictures, of the screen and of cameras.
namespace platform {

inline constexpr int kFrameRate = 30;  // of the videos that are made of them, at most
using FrameTicks = std::chrono::duration<int64_t, std::ratio<1, kFrameRate>>;

// NV12 without padding: a byte of brightness for each pixel, then a pair of colour bytes for each four.
// BT.709, video range, as the encoders take it. Valid during the call.
struct Picture {
    int width = 0, height = 0;  // as asked for, even
    std::span<const uint8_t> bytes;
    std::chrono::steady_clock::time_point time{};  // when it was captured; the clock of SoundBlock::time
};

// Both are called on the stream's own thread.
struct PictureHandler {
    std::function<void(const Picture&)> picture;  // the next one waits for it
    // Once, when no more pictures will come. Cancelled: the user has ended it on the desktop.
    std::function<void(base::Error)> lost;
};

// Runs until it is destroyed, which waits for a running call of the handler.
class PictureStream {
public:
    virtual ~PictureStream() = default;
};

}  // namespace platform
