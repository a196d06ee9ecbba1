#include "platform/camera.h"

#include <gmock/gmock.h>
#include <linux/capability.h>
#include <linux/videodev2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "base/process.h"
#include "platform/linux/camera_formats.h"

using namespace platform;

namespace {

// A usual webcam: raw pictures are slow beyond 640 × 480, motion JPEG is fast in all sizes.
bool webcam(unsigned long request, void* data) {
    static const std::vector<uint32_t> codes = {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_H264, V4L2_PIX_FMT_MJPEG};
    static const std::vector<std::pair<uint32_t, uint32_t>> sizes = {{640, 480}, {1280, 720}, {1920, 1080}};
    if (request == VIDIOC_ENUM_FMT) {
        auto& format = *static_cast<v4l2_fmtdesc*>(data);
        if (format.index >= codes.size()) return false;
        format.pixelformat = codes[format.index];
    } else if (request == VIDIOC_ENUM_FRAMESIZES) {
        auto& size = *static_cast<v4l2_frmsizeenum*>(data);
        if (size.index >= sizes.size()) return false;
        size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
        size.discrete = {sizes[size.index].first, sizes[size.index].second};
    } else if (request == VIDIOC_ENUM_FRAMEINTERVALS) {
        auto& interval = *static_cast<v4l2_frmivalenum*>(data);
        if (interval.index >= 2) return false;
        uint32_t best = interval.pixel_format == V4L2_PIX_FMT_YUYV && interval.width > 640 ? 10 : 30;
        interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        interval.discrete = {1, interval.index == 0 ? best : 5};
    }
    return true;
}

// A virtual one that takes any size and doesn't tell its pace.
bool virtual_camera(unsigned long request, void* data) {
    if (request == VIDIOC_ENUM_FMT) {
        auto& format = *static_cast<v4l2_fmtdesc*>(data);
        format.pixelformat = V4L2_PIX_FMT_NV12;
        return format.index == 0;
    }
    if (request != VIDIOC_ENUM_FRAMESIZES) return false;
    auto& size = *static_cast<v4l2_frmsizeenum*>(data);
    size.type = V4L2_FRMSIZE_TYPE_STEPWISE;
    size.stepwise = {2, 1280, 2, 2, 720, 2};
    return true;
}

TEST(Cameras, TellTheFormatsThatWeRead) {
    auto formats = native::formats_of(webcam);
    ASSERT_EQ(formats.size(), 6u) << "raw and motion JPEG in three sizes";
    EXPECT_EQ(formats[1], (CameraFormat{"yuyv422", 1280, 720, 10}));
    EXPECT_EQ(*best_format(formats), (CameraFormat{"mjpeg", 1280, 720, 30}));
    EXPECT_THAT(native::formats_of(virtual_camera), testing::ElementsAre(CameraFormat{"nv12", 1280, 720, 30},
                                                                         CameraFormat{"nv12", 640, 480, 30}));
}

TEST(Cameras, PreferPaceThenSevenHundredTwentyLines) {
    struct Case {
        std::vector<CameraFormat> formats;
        int width, height;
    };
    const Case cases[] = {
        {{{"nv12", 1920, 1080, 30}, {"nv12", 1280, 720, 30}}, 1280, 720},
        {{{"nv12", 640, 480, 30}, {"nv12", 1920, 1080, 30}}, 1920, 1080},
        {{{"nv12", 1280, 720, 24}, {"nv12", 640, 480, 29.97}}, 640, 480},
        {{{"nv12", 1280, 720, 30}, {"nv12", 960, 720, 60}}, 960, 720},
    };
    for (const Case& test : cases) {
        const CameraFormat* best = best_format(test.formats);
        ASSERT_TRUE(best);
        EXPECT_EQ(std::pair(best->width, best->height), std::pair(test.width, test.height));
    }
    EXPECT_EQ(best_format({}), nullptr);
}

TEST(Cameras, SayWhyTheyDoNotOpen) {
    const CameraFormat format{"mjpeg", 1280, 720, 30};
    auto gone = cameras().open("/dev/video-none", format, 1280, 720, {});
    ASSERT_FALSE(gone);
    EXPECT_EQ(gone.error().text, "камера не найдена");
    EXPECT_FALSE(cameras().open("/dev/null", format, 1280, 720, {})) << "no camera at all";
}

TEST(Cameras, ThoseThatMayNotBeOpenedAreListedAndSayWhy) {
    const auto folder = *base::user_temp_dir() / "cameras";
    std::filesystem::create_directories(folder / "video0");
    std::ofstream(folder / "video0/name") << "HD Webcam\n";
    const auto devices = folder / "devices";
    std::filesystem::create_directories(devices);
    std::ofstream(devices / "video0");
    std::filesystem::permissions(devices / "video0", std::filesystem::perms::none);
    std::thread([&] {
        // Root is refused, too, once this thread has given up the right to open everything.
        __user_cap_header_struct version{_LINUX_CAPABILITY_VERSION_3, 0};
        __user_cap_data_struct rights[2];
        ::syscall(SYS_capget, &version, rights);
        rights[0].effective &= ~(1u << CAP_DAC_OVERRIDE | 1u << CAP_DAC_READ_SEARCH);
        ::syscall(SYS_capset, &version, rights);

        const auto found = native::cameras_in(devices, folder);
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(found[0].name, "HD Webcam");
        ASSERT_TRUE(best_format(found[0].formats));
        const auto refused = cameras().open(found[0].id, *best_format(found[0].formats), 1280, 720, {});
        EXPECT_TRUE(!refused && refused.error().not_allowed());
    }).join();
}

TEST(Cameras, AFileStandsInForOne) {
    auto file = *base::user_temp_dir() / "camera.mp4";
    ASSERT_TRUE(
        base::run_process({.program = "ffmpeg",
                           .arguments = {"-y", "-f", "lavfi", "-i", "color=white:s=320x240:d=0.2", file}}));
    ::setenv("KORVEL_TEST_CAMERA", file.c_str(), 1);
    base::ScopeGuard real([] { ::unsetenv("KORVEL_TEST_CAMERA"); });
    auto found = cameras().list();
    ASSERT_EQ(found.size(), 1u);
    ASSERT_THAT(found[0].formats, testing::ElementsAre(CameraFormat{"nv12", 320, 240, 30}));

    std::vector<std::chrono::steady_clock::time_point> times;
    std::promise<std::string> lost;
    auto on_frame = [&](const Picture& frame) {
        EXPECT_GT(frame.bytes[0], 230);
        times.push_back(frame.time);
        if (times.size() == 16) std::filesystem::remove(file);  // in its third round
    };
    auto stream = cameras().open(found[0].id, found[0].formats[0], 160, 120,
                                 {on_frame, [&](const base::Error& reason) { lost.set_value(reason.text); }});
    ASSERT_TRUE(stream);
    EXPECT_EQ(lost.get_future().get(), "камера отключена");
    ASSERT_EQ(times.size(), 16u);
    EXPECT_EQ(std::chrono::round<std::chrono::milliseconds>(times.back() - times.front()).count(), 500);
    EXPECT_LE(times.back(), std::chrono::steady_clock::now());
}

}  // namespace
