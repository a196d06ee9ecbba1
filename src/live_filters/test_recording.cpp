#include "live_filters/test_recording.h"

#include <algorithm>
#include <array>

#include "audio_in/audio_in.h"
#include "base/files.h"
#include "config/config.h"
#include "live_filters/previews.h"
#include "live_filters/sound_format.h"

namespace live_filters {

namespace {

constexpr uint64_t kUsualSeconds = 5, kMostSeconds = 15;

// Of a WAV file of floats, as it lies on the disk.
struct WavHeader {
    using Tag = std::array<char, 4>;

    WavHeader(uint16_t channels, uint32_t frames)
        : channels(channels), frame_bytes(channels * sizeof(float)), data_bytes(frames * frame_bytes) {
        riff_bytes = sizeof(WavHeader) - 8 + data_bytes;
        bytes_a_second = rate * frame_bytes;
    }
    std::string_view bytes() const { return {reinterpret_cast<const char*>(this), sizeof *this}; }

    Tag riff{'R', 'I', 'F', 'F'};
    uint32_t riff_bytes;
    Tag wave{'W', 'A', 'V', 'E'}, format{'f', 'm', 't', ' '};
    uint32_t format_bytes = 16;
    uint16_t encoding = 3;
    uint16_t channels;
    uint32_t rate = kSampleRate;
    uint32_t bytes_a_second;
    uint16_t frame_bytes;
    uint16_t bits = 32;
    Tag data{'d', 'a', 't', 'a'};
    uint32_t data_bytes;
};
static_assert(sizeof(WavHeader) == 44);

fs::path filter_test_path(std::string_view track) {
    return test_recording_folder() / fmt::format("{}.wav", track);
}

// One source while it is recorded.
class Take {
public:
    Take(audio_in::CaptureSource source, uint16_t channels, std::optional<audio_in::Instant> origin)
        : channels_(channels) {
        auto append = [this](std::span<const float> block) {
            samples_.insert(samples_.end(), block.begin(), block.end());
        };
        if (auto started = audio_in::start_capture({source, kSampleRate, channels, origin}, append))
            capture_ = std::move(*started);
    }

    bool opened() const { return capture_ != nullptr; }
    std::optional<audio_in::Instant> origin() const {
        return opened() ? std::optional(capture_->started()) : std::nullopt;
    }
    void stop() {
        if (opened()) (void)capture_->stop_and_join();
    }

    // Exactly that long: silence where nothing was heard.
    Result<> save(std::string_view track, uint64_t seconds) {
        const WavHeader header(channels_, static_cast<uint32_t>(seconds * kSampleRate));
        samples_.resize(header.data_bytes / sizeof(float));
        std::string file(header.bytes());
        file.append(reinterpret_cast<const char*>(samples_.data()), header.data_bytes);
        if (auto written = base::write_atomic(filter_test_path(track), file); !written)
            return base::fail("Проверка не записалась: {}", written.error().text);
        return {};
    }

private:
    const uint16_t channels_;
    std::vector<float> samples_;
    audio_in::CaptureHandle capture_;
};

}  // namespace

fs::path test_recording_folder() {
    return config::data_dir() / "work" / "filter-test";
}

Result<base::Json> filters_test_record(std::optional<uint64_t> wanted) {
    const uint64_t seconds = std::clamp<uint64_t>(wanted.value_or(kUsualSeconds), 1, kMostSeconds);
    if (auto made = base::make_private_folder(test_recording_folder()); !made)
        return base::fail("Папка для проверки не создалась: {}", made.error().text);

    // In step, since the page plays the two together.
    Take mic({audio_in::CaptureSource::microphone}, 1, std::nullopt);
    Take sys({audio_in::CaptureSource::system}, 2, mic.origin());
    if (!mic.opened() && !sys.opened()) return base::fail("Не открылись ни микрофон, ни звук компьютера.");
    base::sleep_ms(static_cast<int64_t>(seconds * 1000));
    mic.stop();
    sys.stop();

    if (auto saved = mic.save("mic", seconds); !saved) return base::pass(saved);
    if (auto saved = sys.save("sys", seconds); !saved) return base::pass(saved);
    return base::Json{{"mic", mic.opened()}, {"sys", sys.opened()}, {"secs", seconds}};
}

Result<TrackSource> test_recording(std::string_view track) {
    const fs::path path = filter_test_path(track);
    if (!base::is_regular_file(path))
        return base::fail("Сначала нажмите «Проверить» — запишется 5 секунд звука, на них и слышно фильтры.");
    const std::string file = base::read_file(path).value_or("");
    const uint64_t samples = (std::max(file.size(), sizeof(WavHeader)) - sizeof(WavHeader)) / sizeof(float);
    for (uint16_t channels : {1, 2})
        if (const auto frames = static_cast<uint32_t>(samples / channels);
            file.starts_with(WavHeader(channels, frames).bytes()))
            return TrackSource{
                .file = path, .mono = channels == 1, .length_ms = uint64_t{frames} * 1000 / kSampleRate};
    return base::fail("Запись «Проверить» не читается — нажмите «Проверить» ещё раз.");
}

}  // namespace live_filters
