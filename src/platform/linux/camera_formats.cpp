#include "platform/linux/camera_formats.h"

#include <linux/videodev2.h>

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

namespace platform {

namespace native {

namespace {

constexpr std::pair<uint32_t, std::string_view> kPixels[] = {
    {V4L2_PIX_FMT_NV12, "nv12"},
    {V4L2_PIX_FMT_UYVY, "uyvy422"},
    {V4L2_PIX_FMT_YUYV, "yuyv422"},
    {V4L2_PIX_FMT_MJPEG, "mjpeg"},
};
// What is tried of a camera that takes any size.
constexpr std::pair<uint32_t, uint32_t> kSizes[] = {{1920, 1080}, {1280, 720}, {640, 480}};
constexpr double kUsualRate = 30;  // of drivers that don't tell

double rate_of(const v4l2_fract& interval) {
    return interval.numerator ? static_cast<double>(interval.denominator) / interval.numerator : 0;
}

void add_format(const Driver& driver, uint32_t code, std::string_view pixels, uint32_t width, uint32_t height,
                std::vector<CameraFormat>& formats) {
    std::vector<double> rates;
    v4l2_frmivalenum interval{.pixel_format = code, .width = width, .height = height};
    for (; driver(VIDIOC_ENUM_FRAMEINTERVALS, &interval); ++interval.index) {
        if (interval.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
            rates.push_back(rate_of(interval.discrete));
            continue;
        }
        rates = {rate_of(interval.stepwise.min), rate_of(interval.stepwise.max)};
        break;
    }
    std::erase_if(rates, [](double rate) { return !(rate > 0) || !std::isfinite(rate); });
    if (rates.empty()) rates = {kUsualRate};
    CameraFormat format{std::string(pixels), static_cast<int>(width), static_cast<int>(height),
                        std::ranges::max(rates)};
    if (std::ranges::find(formats, format) == formats.end()) formats.push_back(std::move(format));
}

}  // namespace

uint32_t code_of(std::string_view pixels) {
    auto known = std::ranges::find(kPixels, pixels, &std::pair<uint32_t, std::string_view>::second);
    return known == std::end(kPixels) ? 0 : known->first;
}

std::vector<CameraFormat> formats_of(const Driver& driver) {
    std::vector<CameraFormat> formats;
    v4l2_fmtdesc offered{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    for (; driver(VIDIOC_ENUM_FMT, &offered); ++offered.index) {
        auto known =
            std::ranges::find(kPixels, offered.pixelformat, &std::pair<uint32_t, std::string_view>::first);
        if (known == std::end(kPixels)) continue;
        v4l2_frmsizeenum size{.pixel_format = offered.pixelformat};
        for (; driver(VIDIOC_ENUM_FRAMESIZES, &size); ++size.index) {
            if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
                if (size.discrete.width > 0 && size.discrete.height > 0)
                    add_format(driver, known->first, known->second, size.discrete.width, size.discrete.height,
                               formats);
                continue;
            }
            const auto& range = size.stepwise;
            for (auto [width, height] : kSizes)
                if (width >= range.min_width && width <= range.max_width && height >= range.min_height &&
                    height <= range.max_height)
                    add_format(driver, known->first, known->second, width, height, formats);
            break;
        }
    }
    return formats;
}

}  // namespace native

const CameraFormat* best_format(const std::vector<CameraFormat>& formats) {
    auto key = [](const CameraFormat& format) {
        long slow = format.max_rate + 0.5 >= 30 ? 0 : std::lround((30 - format.max_rate) * 10);
        return std::tuple(slow, format.height < 720, std::abs(format.height - 720), format.width);
    };
    auto best = std::ranges::min_element(formats, {}, key);
    return best == formats.end() ? nullptr : &*best;
}

}  // namespace platform
