#include "platform/camera.h"

#include <fcntl.h>
#include <libyuv/convert.h>
#include <libyuv/convert_argb.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <optional>
#include <span>

#include "base/files.h"
#include "base/text.h"
#include "platform/linux/camera_formats.h"
#include "platform/linux/file_camera.h"
#include "platform/linux/picture_maker.h"
#include "platform/linux/stream_thread.h"

namespace platform {

namespace {

constexpr int kDevices = 64, kBuffers = 4;
constexpr int kStopCheck = 100;  // ms

bool ask(int device, unsigned long request, void* data) {
    int answer;
    do answer = ::ioctl(device, request, data);
    while (answer < 0 && errno == EINTR);
    return answer >= 0;
}

base::Error reason_of(int error) {
    switch (error) {
        case ENOENT:
        case ENODEV:
        case ENXIO:
            return {"камера не найдена"};
        case EACCES:
        case EPERM:
            return {"нет разрешения на камеру", base::ErrorKind::not_allowed};
        case EBUSY:
            return {"камера не открылась — её держит другая программа", base::ErrorKind::busy};
        default:
            return {"камера не запустилась: " + base::system_error_text(error)};
    }
}

// The driver's stamp, where it is one of our clock.
std::chrono::steady_clock::time_point time_of(const v4l2_buffer& buffer) {
    using namespace std::chrono;
    auto now = steady_clock::now();
    steady_clock::time_point stamp(seconds(buffer.timestamp.tv_sec) + microseconds(buffer.timestamp.tv_usec));
    return stamp <= now && now - stamp < seconds(1) ? stamp : now;
}

// Memory that the driver fills.
class Buffer {
public:
    Buffer(int device, const v4l2_buffer& buffer)
        : size_(buffer.length),
          memory_(::mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_SHARED, device, buffer.m.offset)) {}
    ~Buffer() {
        if (works()) ::munmap(memory_, size_);
    }
    Buffer(Buffer&& other) noexcept : size_(other.size_), memory_(std::exchange(other.memory_, MAP_FAILED)) {}
    bool works() const { return memory_ != MAP_FAILED; }
    std::span<const uint8_t> bytes(size_t used) const {
        return {static_cast<const uint8_t*>(memory_), std::min(used, size_)};
    }

private:
    size_t size_;
    void* memory_;
};

class Capture : public PictureStream {
public:
    Capture(std::string id, const CameraFormat& format, int width, int height, PictureHandler handler)
        : id_(std::move(id)), format_(format), handler_(std::move(handler)), maker_(width, height) {}

    base::Result<> start() {
        return thread_.start("kv-camera-grab", [this](const auto& opened) { run(opened); });
    }

private:
    void run(const native::StreamThread::Opened& opened) {
        bool runs = open();
        opened(runs ? base::Result<>() : std::unexpected(reason_of(errno)));
        while (runs && !thread_.is_stopping()) {
            pollfd waiting{device_.get(), POLLIN, 0};
            if (::poll(&waiting, 1, kStopCheck) <= 0) continue;
            if (take_picture()) continue;
            if (handler_.lost)
                handler_.lost(errno == ENODEV ? base::Error{"камера отключена"} : reason_of(errno));
            return;
        }
    }

    bool open() {
        device_ = base::Fd(::open(id_.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
        if (!device_) return false;
        v4l2_format wanted{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
        wanted.fmt.pix.width = static_cast<uint32_t>(format_.width);
        wanted.fmt.pix.height = static_cast<uint32_t>(format_.height);
        wanted.fmt.pix.pixelformat = native::code_of(format_.pixels);
        wanted.fmt.pix.field = V4L2_FIELD_ANY;
        uint32_t code = wanted.fmt.pix.pixelformat;
        if (!ask(device_.get(), VIDIOC_S_FMT, &wanted)) return false;
        chosen_ = wanted.fmt.pix;  // drivers take the nearest that they have
        if (chosen_.pixelformat != code || chosen_.width == 0 || chosen_.height == 0) {
            errno = EINVAL;
            return false;
        }
        v4l2_streamparm pace{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
        pace.parm.capture.timeperframe = {1000,
                                          static_cast<uint32_t>(std::min(format_.max_rate, 30.0) * 1000)};
        ask(device_.get(), VIDIOC_S_PARM, &pace);  // some have one pace only
        return start_buffers();
    }

    bool start_buffers() {
        v4l2_requestbuffers request{
            .count = kBuffers, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
        if (!ask(device_.get(), VIDIOC_REQBUFS, &request)) return false;
        for (uint32_t i = 0; i < request.count; ++i) {
            v4l2_buffer buffer = empty_buffer(i);
            if (!ask(device_.get(), VIDIOC_QUERYBUF, &buffer)) return false;
            if (!buffers_.emplace_back(device_.get(), buffer).works()) return false;
            if (!ask(device_.get(), VIDIOC_QBUF, &buffer)) return false;
        }
        int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        return ask(device_.get(), VIDIOC_STREAMON, &type);
    }

    static v4l2_buffer empty_buffer(uint32_t index = 0) {
        return {.index = index, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
    }

    // The newest one; those before it are late.
    bool take_picture() {
        std::optional<v4l2_buffer> newest;
        v4l2_buffer buffer = empty_buffer();
        while (ask(device_.get(), VIDIOC_DQBUF, &buffer)) {
            if (newest) ask(device_.get(), VIDIOC_QBUF, &*newest);
            newest = std::exchange(buffer, empty_buffer());
        }
        if (!newest) return errno == EAGAIN || errno == EIO;  // EIO: one picture got lost on its way
        bool whole = !(newest->flags & V4L2_BUF_FLAG_ERROR) && newest->index < buffers_.size();
        if (whole && decode(buffers_[newest->index].bytes(newest->bytesused)))
            handler_.picture(maker_.make({pixels_.data(), width() * 4, width(), height()}, time_of(*newest)));
        return ask(device_.get(), VIDIOC_QBUF, &*newest);
    }

    int width() const { return static_cast<int>(chosen_.width); }
    int height() const { return static_cast<int>(chosen_.height); }

    bool decode(std::span<const uint8_t> bytes) {
        size_t area = static_cast<size_t>(chosen_.width) * chosen_.height;
        pixels_.resize(area * 4);
        if (chosen_.pixelformat == V4L2_PIX_FMT_MJPEG) return decode_jpeg(bytes);
        bool is_nv12 = chosen_.pixelformat == V4L2_PIX_FMT_NV12;
        int stride = std::max(static_cast<int>(chosen_.bytesperline), width() * (is_nv12 ? 1 : 2));
        size_t luma = static_cast<size_t>(stride) * chosen_.height;
        if (bytes.size() < (is_nv12 ? luma + luma / 2 : luma)) return false;
        if (is_nv12)
            return libyuv::NV12ToARGB(bytes.data(), stride, bytes.data() + luma, stride, pixels_.data(),
                                      width() * 4, width(), height()) == 0;
        auto convert = chosen_.pixelformat == V4L2_PIX_FMT_UYVY ? libyuv::UYVYToARGB : libyuv::YUY2ToARGB;
        return convert(bytes.data(), stride, pixels_.data(), width() * 4, width(), height()) == 0;
    }

    bool decode_jpeg(std::span<const uint8_t> bytes) {
        int half = (width() + 1) / 2;
        size_t luma = static_cast<size_t>(width()) * chosen_.height;
        size_t colour = static_cast<size_t>(half) * ((chosen_.height + 1) / 2);
        planes_.resize(luma + 2 * colour);
        uint8_t *y = planes_.data(), *u = y + luma, *v = u + colour;
        return libyuv::MJPGToI420(bytes.data(), bytes.size(), y, width(), u, half, v, half, width(), height(),
                                  width(), height()) == 0 &&
               libyuv::J420ToARGB(y, width(), u, half, v, half, pixels_.data(), width() * 4, width(),
                                  height()) == 0;
    }

    std::string id_;
    CameraFormat format_;
    PictureHandler handler_;
    base::Fd device_;
    v4l2_pix_format chosen_{};
    std::vector<Buffer> buffers_;
    std::vector<uint8_t> planes_, pixels_;
    native::PictureMaker maker_;
    native::StreamThread thread_;
};

class System : public Cameras {
public:
    std::vector<Camera> list() override { return native::cameras_in("/dev", "/sys/class/video4linux"); }

    base::Result<std::unique_ptr<PictureStream>> open(const std::string& id, const CameraFormat& format,
                                                      int width, int height,
                                                      PictureHandler handler) override {
        auto capture = std::make_unique<Capture>(id, format, width, height, std::move(handler));
        if (auto started = capture->start(); !started) return base::pass(started);
        return capture;
    }
};

Cameras* replacement = nullptr;

}  // namespace

std::vector<Camera> native::cameras_in(const std::string& devices, const std::string& classes) {
    std::vector<Camera> found, locked;
    for (int number = 0; number < kDevices; ++number) {
        std::string id = fmt::format("{}/video{}", devices, number);
        base::Fd device(::open(id.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
        if (!device && reason_of(errno).not_allowed()) {
            std::string name;
            std::ifstream file(fmt::format("{}/video{}/name", classes, number));
            std::getline(file, name);
            // Whoever wants its picture is told why there is none: any format will do for that.
            locked.push_back({std::move(id), base::repair_utf8(name), {{"mjpeg", 1280, 720, 30}}});
            continue;
        }
        v4l2_capability about{};
        if (!device || !ask(device.get(), VIDIOC_QUERYCAP, &about)) continue;
        if (!(about.device_caps & V4L2_CAP_VIDEO_CAPTURE)) continue;
        auto driver = [&](unsigned long request, void* data) { return ask(device.get(), request, data); };
        std::string name = base::repair_utf8(reinterpret_cast<const char*>(about.card));
        found.push_back({std::move(id), std::move(name), formats_of(driver)});
    }
    // Beside one that works they are parts of it that the system hides, not cameras of the user's.
    return found.empty() ? locked : found;
}

Cameras& cameras() {
    static auto* system = new System;
    Cameras* other = replacement ? replacement : native::file_camera();
    return other ? *other : *system;
}

void replace_cameras(Cameras* other) {
    replacement = other;
}

}  // namespace platform
