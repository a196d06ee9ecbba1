#include <algorithm>
#include <atomic>
#include <cmath>

#include "audio_in/audio_in.h"
#include "base/channel.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"

namespace audio_in {

namespace {

// The sink has a thread of its own, so that the stream's never waits for a disk or a filter.
class ThreadedCapture : public Capture {
public:
    explicit ThreadedCapture(const CaptureConfig& config)
        : config_(config), started_(config.origin.value_or(std::chrono::steady_clock::now())) {
        config_.channels = std::clamp<uint16_t>(config_.channels, 1, 2);
    }
    ~ThreadedCapture() override { (void)ThreadedCapture::stop_and_join(); }

    base::Result<> start(CaptureSink sink) {
        if (auto opened = open(); !opened) return opened;
        sink_ = std::move(sink);
        auto thread =
            base::spawn(fmt::format("kv-capture-{}", config_.source.name()), [this] { feed_sink(); });
        if (!thread) return base::pass(thread);
        thread_ = std::move(*thread);
        base::log_info("захват ({}): {} Гц", config_.source.name(), config_.sample_rate);
        return {};
    }

    Instant started() const override { return started_; }
    double seconds_unplugged() const override { return unplugged_; }

    base::Result<> stop_and_join() override {
        stream_.reset();
        if (!block_.empty()) hand_over();
        blocks_.close();
        thread_.join();
        if (crashed_) return base::fail("поток захвата ({}) упал", config_.source.name());
        return {};
    }

private:
    base::Result<> open() {
        using enum platform::SoundSource;
        constexpr platform::SoundSource kSources[] = {microphone, computer, program};
        platform::SoundRequest request{.source = kSources[config_.source.kind],
                                       .microphone = "",
                                       .process = config_.source.pid,
                                       .rate = config_.sample_rate,
                                       .channels = static_cast<uint8_t>(config_.channels),
                                       .start = started_};
        if (request.source == microphone) request.microphone = pinned_mic_device();

        auto handler = [this](const platform::SoundBlock& sound) { take(sound); };
        auto stream = platform::sound_in().open(request, handler);
        if (!stream && !request.microphone.empty()) {
            base::log_warn("выбранный микрофон не открылся ({}) — беру системный", stream.error().text);
            request.microphone.clear();
            stream = platform::sound_in().open(request, handler);
        }
        if (!stream) return base::pass(stream);
        if (!request.microphone.empty()) base::log_info("захват (микрофон): закреплённое устройство");
        stream_ = std::move(*stream);
        return {};
    }

    void take(const platform::SoundBlock& sound) {
        note_device(sound.microphone);
        const bool is_unplugged =
            config_.source.kind == CaptureSource::microphone && sound.microphone.empty();
        const size_t frames = sound.samples.size() / config_.channels;
        unplugged_ = is_unplugged ? unplugged_ + static_cast<double>(frames) / config_.sample_rate : 0;
        for (auto rest = sound.samples; !rest.empty();) {
            auto part = rest.first(std::min(rest.size(), block_size() - block_.size()));
            block_.reserve(block_size());
            block_.insert(block_.end(), part.begin(), part.end());
            rest = rest.subspan(part.size());
            if (block_.size() == block_size()) hand_over();
        }
    }

    void note_device(std::string_view device) {
        if (device.empty() || device == device_) return;
        if (!device_.empty()) base::log_info("захват (микрофон): устройство сменилось — перешли на новое");
        device_ = device;
    }

    void hand_over() {
        block_.resize(block_size());
        blocks_.send(std::exchange(block_, {}));
    }

    void feed_sink() {
        CaptureSink sink = std::move(sink_);
        base::ScopeGuard crash([this] {
            crashed_ = true;
            blocks_.close();
        });
        while (auto block = blocks_.receive()) sink(*block);
        crash.dismiss();
    }

    size_t block_size() const { return kBlockFrames * config_.channels; }

    CaptureConfig config_;
    const Instant started_;
    std::vector<float> block_;  // these two belong to the stream's thread while it runs
    std::string device_;
    std::atomic<double> unplugged_ = 0;
    base::Channel<std::vector<float>> blocks_;
    CaptureSink sink_;      // until its thread takes it
    bool crashed_ = false;  // read after the join
    std::unique_ptr<platform::SoundStream> stream_;
    base::Thread thread_;
};

}  // namespace

const char* CaptureSource::name() const {
    constexpr const char* kNames[] = {"микрофон", "система", "программа"};
    return kNames[kind];
}

base::Result<CaptureHandle> start_capture(const CaptureConfig& config, CaptureSink sink) {
    auto capture = std::make_unique<ThreadedCapture>(config);
    if (auto started = capture->start(std::move(sink)); !started) return base::pass(started);
    return CaptureHandle(std::move(capture));
}

base::Result<std::vector<platform::Microphone>> list_input_devices() {
    return platform::sound_in().microphones();
}

std::string pinned_mic_device() {
    return config::get_str(config::load(), "audio.mic_device_id");
}

float peak(std::span<const float> samples) {
    float largest = 0;
    for (float sample : samples) largest = std::max(largest, std::abs(sample));
    return largest;
}

}  // namespace audio_in
