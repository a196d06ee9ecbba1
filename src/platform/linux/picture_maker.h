#pragma once

#include <cstdint>
#include <vector>

#include "platform/pictures.h"

namespace platform::native {

// Pixels as X11 has them: blue, green, red and an unused byte.
struct Pixels {
    const uint8_t* bytes = nullptr;
    int stride = 0;  // bytes of a row
    int width = 0, height = 0;
};

// Scales pixels into pictures of one size, centred with black beside them. Keeps its buffers.
class PictureMaker {
public:
    PictureMaker(int width, int height);
    Picture make(const Pixels& source,
                 std::chrono::steady_clock::time_point time);  // valid until the next call

private:
    int width_, height_;
    std::vector<uint8_t> picture_, scaled_;
    int shown_width_ = 0, shown_height_ = 0;
};

}  // namespace platform::native
