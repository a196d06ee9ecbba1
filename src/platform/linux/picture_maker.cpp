#include "platform/linux/picture_maker.h"

#include <libyuv/scale_argb.h>

#include <algorithm>

namespace platform::native {

namespace {

// The compiler makes one version for each kind of processor and chooses when the program is loaded: before
// ThreadSanitizer is ready, whose checks in the choosing code would crash.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)
#define KORVEL_FAST_LOOPS __attribute__((optimize("O3"), target_clones("avx2", "default")))
#else
#define KORVEL_FAST_LOOPS __attribute__((optimize("O3")))
#endif

// BT.709 in 256ths: white becomes 235, black 16, grey has the colour 128.
KORVEL_FAST_LOOPS void brightness_row(const uint8_t* __restrict pixels, uint8_t* __restrict row, int width) {
    for (int x = 0; x < width; ++x) {
        const uint8_t* p = pixels + 4 * x;
        row[x] = static_cast<uint8_t>(static_cast<uint16_t>(16 * p[0] + 157 * p[1] + 47 * p[2] + 4224) >> 8);
    }
}

KORVEL_FAST_LOOPS void colour_row(const uint8_t* __restrict upper, const uint8_t* __restrict lower,
                                  uint8_t* __restrict row, int width) {
    for (int x = 0; x < width; x += 2) {
        const uint8_t *a = upper + 4 * x, *b = lower + 4 * x;
        int blue = a[0] + a[4] + b[0] + b[4], green = a[1] + a[5] + b[1] + b[5],
            red = a[2] + a[6] + b[2] + b[6];
        row[x] = static_cast<uint8_t>((112 * blue - 86 * green - 26 * red + 131'584) >> 10);
        row[x + 1] = static_cast<uint8_t>((112 * red - 102 * green - 10 * blue + 131'584) >> 10);
    }
}

int even(double size, int limit) {
    return std::clamp(static_cast<int>(size / 2 + 0.5) * 2, 2, limit);
}

}  // namespace

PictureMaker::PictureMaker(int width, int height)
    : width_(std::max(2, width & ~1)), height_(std::max(2, height & ~1)) {}

Picture PictureMaker::make(const Pixels& source, std::chrono::steady_clock::time_point time) {
    double scale =
        std::min(static_cast<double>(width_) / source.width, static_cast<double>(height_) / source.height);
    if (width_ == (source.width & ~1) && height_ == (source.height & ~1)) scale = 1;
    int shown_width = even(source.width * scale, width_), shown_height = even(source.height * scale, height_);
    size_t area = static_cast<size_t>(width_) * static_cast<size_t>(height_);
    if (shown_width != shown_width_ || shown_height != shown_height_) {
        picture_.assign(area, 16);
        picture_.resize(area * 3 / 2, 128);
        shown_width_ = shown_width;
        shown_height_ = shown_height;
    }
    Pixels shown = source;
    // An odd last row or column is left out: scaling by a pixel would blur all text.
    if (shown_width != (source.width & ~1) || shown_height != (source.height & ~1)) {
        shown = {nullptr, shown_width * 4, shown_width, shown_height};
        scaled_.resize(static_cast<size_t>(shown.stride) * static_cast<size_t>(shown_height));
        shown.bytes = scaled_.data();
        libyuv::ARGBScale(source.bytes, source.stride, source.width, source.height, scaled_.data(),
                          shown.stride, shown_width, shown_height, libyuv::kFilterBox);
    }
    int left = (width_ - shown_width) / 4 * 2, top = (height_ - shown_height) / 4 * 2;
    for (int y = 0; y < shown_height; y += 2) {
        const uint8_t *upper = shown.bytes + static_cast<ptrdiff_t>(y) * shown.stride,
                      *lower = upper + shown.stride;
        uint8_t* row = picture_.data() + static_cast<ptrdiff_t>(top + y) * width_ + left;
        brightness_row(upper, row, shown_width);
        brightness_row(lower, row + width_, shown_width);
        colour_row(upper, lower, picture_.data() + area + static_cast<ptrdiff_t>(top + y) / 2 * width_ + left,
                   shown_width);
    }
    return {width_, height_, picture_, time};
}

}  // namespace platform::native
