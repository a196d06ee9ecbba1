#include "platform/linux/file_camera.h"

#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "platform/linux/picture_maker.h"
#include "platform/linux/stream_thread.h"

namespace platform::native {

#ifdef KORVEL_TEST_BUILD

namespace {

using Clock = std::chrono::steady_clock;

constexpr const char *kVariable = "KORVEL_TEST_CAMERA", *kId = "test-camera";
constexpr int kRate = 30;
constexpr auto kFrame = std::chrono::nanoseconds(1'000'000'000 / kRate);

std::optional<CameraFormat> format_of(const std::string& file) {
    auto probed = base::run_process({.program = "ffprobe",
                                     .arguments = {"-v", "error", "-select_streams", "v:0", "-show_entries",
                                                   "stream=width,height", "-of", "csv=p=0", file}});
    if (!probed) return std::nullopt;
    auto size = base::split(base::trim(probed->output), ",");
    if (size.size() < 2) return std::nullopt;
    auto width = base::parse_int<int>(size[0]), height = base::parse_int<int>(size[1]);
    if (!width || !height) return std::nullopt;
    return CameraFormat{"nv12", *width, *height, kRate};
}

class Playback : public PictureStream {
public:
    Playback(std::string file, const CameraFormat& format, int width, int height, PictureHandler handler)
        : file_(std::move(file)), format_(format), handler_(std::move(handler)), maker_(width, height) {
        pixels_.resize(static_cast<size_t>(format.width) * static_cast<size_t>(format.height) * 4);
    }

    base::Result<> start() {
        return thread_.start("kv-camera-grab", [this](const auto& opened) { run(opened); });
    }

private:
    void run(const StreamThread::Opened& opened) {
        std::string filter = fmt::format("fps={},scale={}:{}", kRate, format_.width, format_.height);
        auto decoder = base::Process::start({.program = "ffmpeg",
                                             .arguments = {"-stream_loop", "-1", "-i", file_, "-vf", filter,
                                                           "-f", "rawvideo", "-pix_fmt", "bgra", "-"},
                                             .output = base::Stream::pipe});
        if (!decoder || !read_frame(*decoder)) return opened(base::fail("камера не найдена"));
        opened({});
        for (auto due = Clock::now(); !thread_.is_stopping(); due += kFrame) {
            std::this_thread::sleep_until(due);
            handler_.picture(
                maker_.make({pixels_.data(), format_.width * 4, format_.width, format_.height}, due));
            if (base::is_regular_file(file_) && read_frame(*decoder)) continue;
            if (handler_.lost) handler_.lost({"камера отключена"});
            return;
        }
    }

    bool read_frame(const base::Process& decoder) {
        for (size_t filled = 0; filled < pixels_.size();) {
            ssize_t count = ::read(decoder.output_fd(), pixels_.data() + filled, pixels_.size() - filled);
            if (count > 0)
                filled += static_cast<size_t>(count);
            else if (count == 0 || errno != EINTR)
                return false;
        }
        return true;
    }

    std::string file_;
    CameraFormat format_;
    PictureHandler handler_;
    std::vector<uint8_t> pixels_;
    PictureMaker maker_;
    StreamThread thread_;
};

class FileCamera : public Cameras {
public:
    std::vector<Camera> list() override {
        auto format = format_of(std::getenv(kVariable));
        if (!format) return {};
        return {{kId, "Тестовая камера", {*format}}};
    }

    base::Result<std::unique_ptr<PictureStream>> open(const std::string& id, const CameraFormat& format,
                                                      int width, int height,
                                                      PictureHandler handler) override {
        if (id != kId) return base::fail("камера не найдена");
        auto playback =
            std::make_unique<Playback>(std::getenv(kVariable), format, width, height, std::move(handler));
        if (auto started = playback->start(); !started) return base::pass(started);
        return playback;
    }
};

}  // namespace

Cameras* file_camera() {
    static auto* camera = new FileCamera;
    return std::getenv(kVariable) ? camera : nullptr;
}

#else

Cameras* file_camera() {
    return nullptr;
}

#endif

}  // namespace platform::native
