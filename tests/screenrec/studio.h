#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

#include "base/threads.h"
#include "platform/camera.h"
#include "platform/screen.h"
#include "platform/sound_in.h"
#include "screenrec/frames.h"

// A screen, a camera and sound that tell their own time, so that a test can see where each frame and sample
// has ended up however slow the machine is.
namespace studio {

using namespace std::chrono_literals;
using screenrec::Instant;
using screenrec::now;

inline const Instant kZero = now();
inline constexpr size_t kStripes = 20;  // the bits of a frame's milliseconds after kZero

inline Instant time_in(const std::string& stripes) {
    int64_t ms = 0;
    for (size_t i = 0; i < kStripes; ++i) ms |= int64_t{static_cast<uint8_t>(stripes[i]) > 128} << i;
    return kZero + std::chrono::milliseconds(ms);
}

struct Source {
    std::atomic<bool> gone = false, still = false, stopped = false;  // by the user, on the desktop
    std::atomic<int> frames = 0, streams = 0;
};

class Frames : public platform::PictureStream {
public:
    Frames(Source& source, int width, int height, platform::PictureHandler handler) : source_(source) {
        ++source.streams;
        thread_ = *base::spawn("frames", [=, &source](const base::CancelFlag& stop) {
            std::vector<uint8_t> bytes(static_cast<size_t>(width * height * 3 / 2), 128);
            do {
                if (source.stopped.exchange(false))
                    return handler.lost({"остановлено", base::ErrorKind::cancelled});
                if (source.gone) return handler.lost({"пропало"});
                if (source.still) continue;
                const Instant time = now();
                const int64_t ms = screenrec::millis(time - kZero);
                for (int x = 0; x < width; ++x) bytes[x] = ms >> (x * kStripes / width) & 1 ? 235 : 30;
                for (int y = 1; y < height; ++y) std::copy_n(bytes.begin(), width, bytes.begin() + y * width);
                handler.picture({width, height, bytes, time});
                ++source.frames;
            } while (!stop.wait_for(33ms));
        });
    }
    ~Frames() override {
        thread_ = {};
        --source_.streams;
    }

private:
    Source& source_;
    base::Thread thread_;
};

class Screen : public platform::Screen, public Source {
public:
    std::vector<platform::Display> displays() override {
        if (unplugged || mirrors) return {};
        return {{1, {0, 0, 1000, 800}, true}};
    }
    std::optional<platform::Display> display(uint32_t id) override {
        if (mirrors) return platform::Display{id, {0, 0, 1000, 800}};
        return platform::Screen::display(id);
    }
    std::vector<platform::ScreenWindow> windows() override { return {}; }
    std::optional<platform::ScreenWindow> window(uint64_t number) override {
        if (gone) return std::nullopt;
        return platform::ScreenWindow{
            .number = number, .process = 7, .filmed = {0, 0, window_width.load(), 80}};
    }
    std::optional<platform::Pointer> pointer() override { return platform::Pointer{{50, 40}, button}; }
    base::Result<std::unique_ptr<platform::PictureStream>> record(const platform::ScreenRequest& request,
                                                                  platform::PictureHandler handler) override {
        if (refuses) return base::fail_as(refusal, "нельзя");
        if (stopped.exchange(false)) return base::fail_cancelled();
        left = request.area.x;
        filmed_display = request.display;
        pointer_drawn = request.pointer;
        return std::make_unique<Frames>(*this, request.width, request.height, handler);
    }

    std::atomic<base::ErrorKind> refusal = base::ErrorKind::failed;
    std::atomic<double> window_width = 160, left = 0;
    std::atomic<uint32_t> filmed_display = 0;
    std::atomic<bool> button = false, refuses = false, pointer_drawn = false, unplugged = false,
                      mirrors = false;  // another display
};

class Camera : public platform::Cameras, public Source {
public:
    std::vector<platform::Camera> list() override {
        ++enquiries;
        while (hangs) base::sleep_ms(10);
        --enquiries;
        return {{"0", "Камера", {{"nv12", 160, 90, 30}}}};
    }
    base::Result<std::unique_ptr<platform::PictureStream>> open(const std::string&,
                                                                const platform::CameraFormat&, int width,
                                                                int height,
                                                                platform::PictureHandler handler) override {
        if (busy) return base::fail_as(refusal, std::to_string(static_cast<int>(refusal.load())));
        while (hangs) base::sleep_ms(10);
        return std::make_unique<Frames>(*this, width, height, handler);
    }

    std::atomic<bool> busy = false, hangs = false;
    std::atomic<base::ErrorKind> refusal = base::ErrorKind::busy;
    std::atomic<int> enquiries = 0;
};

// Silent until loud_from.
class Sound : public platform::SoundIn {
public:
    base::Result<std::vector<platform::Microphone>> microphones() override { return {}; }
    std::vector<platform::SoundUser> users() override { return {}; }
    base::Result<std::unique_ptr<platform::SoundStream>> open(const platform::SoundRequest& request,
                                                              platform::SoundHandler handler) override {
        if (request.source == platform::SoundSource::program) return base::fail("не слышно");
        auto stream = std::make_unique<Stream>();
        stream->thread = *base::spawn("sound", [=, this](const base::CancelFlag& stop) {
            Instant time = *request.start;
            for (bool last = false; !last;) {
                last = stop.wait_for(10ms);
                for (; time < std::min(now(), held_at.load()); time += 10ms)
                    handler({block(request, time), time});
            }
        });
        return stream;
    }

    std::atomic<Instant> loud_from = Instant::max();
    std::atomic<Instant> held_at = Instant::max();  // what comes later waits

private:
    struct Stream : platform::SoundStream {
        base::Thread thread;
    };

    std::vector<float> block(const platform::SoundRequest& request, Instant time) const {
        std::vector<float> samples(480 * request.channels);
        for (size_t i = 0; i < samples.size(); ++i)
            if (const size_t frame = i / request.channels; time + frame * 20'833ns >= loud_from.load())
                samples[i] = 0.4f * std::sin(static_cast<float>(frame) * 0.1309f);
        return samples;
    }
};

}  // namespace studio
