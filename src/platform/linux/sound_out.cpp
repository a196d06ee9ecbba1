#include <pulse/error.h>
#include <pulse/simple.h>

#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "base/log.h"
#include "base/threads.h"
#include "platform/desktop.h"
#include "platform/identity.h"

namespace platform {

namespace {

struct Wave {
    pa_sample_spec format{};
    std::string_view samples;
};

template <class T>
T number_at(std::string_view bytes, size_t at) {
    T value{};
    if (at + sizeof value <= bytes.size()) std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

// Our own sounds: 16-bit PCM, chunks in any order after the header.
std::optional<Wave> read_wave(std::string_view bytes) {
    Wave wave;
    for (size_t at = 12; at + 8 <= bytes.size();) {
        std::string_view name = bytes.substr(at, 4);
        size_t size = number_at<uint32_t>(bytes, at + 4);
        if (name == "fmt ")
            wave.format = {.format = PA_SAMPLE_S16LE,
                           .rate = number_at<uint32_t>(bytes, at + 12),
                           .channels = static_cast<uint8_t>(number_at<uint16_t>(bytes, at + 10))};
        if (name == "data") wave.samples = bytes.substr(at + 8, size);
        at += 8 + size + size % 2;
    }
    if (wave.samples.empty() || !pa_sample_spec_valid(&wave.format)) return std::nullopt;
    return wave;
}

// The number of the newest play of each sound: an older one stops when it is passed.
std::shared_ptr<std::atomic<int>> plays_of(std::string_view name) {
    static std::mutex mutex;
    static auto* plays = new std::map<std::string, std::shared_ptr<std::atomic<int>>, std::less<>>;
    std::lock_guard lock(mutex);
    auto& counter = (*plays)[std::string(name)];
    if (!counter) counter = std::make_shared<std::atomic<int>>(0);
    return counter;
}

bool play(std::string_view bytes, const std::atomic<int>& newest, int ours) {
    auto wave = read_wave(bytes);
    if (!wave) return false;
    std::unique_ptr<pa_simple, decltype(&pa_simple_free)> stream(
        pa_simple_new(nullptr, kApplicationName, PA_STREAM_PLAYBACK, nullptr, "звук интерфейса",
                      &wave->format, nullptr, nullptr, nullptr),
        pa_simple_free);
    if (!stream) return false;
    size_t block = pa_usec_to_bytes(50'000, &wave->format);
    for (std::string_view left = wave->samples; !left.empty();
         left.remove_prefix(std::min(block, left.size()))) {
        if (newest != ours) {
            pa_simple_flush(stream.get(), nullptr);
            return true;
        }
        if (pa_simple_write(stream.get(), left.data(), std::min(block, left.size()), nullptr) < 0)
            return false;
    }
    return pa_simple_drain(stream.get(), nullptr) >= 0;
}

}  // namespace

void play_sound(std::string_view name, std::string_view wav) {
    auto newest = plays_of(name);
    int ours = ++*newest;
    auto started = base::spawn_detached("kv-sound", [=, name = std::string(name), wav = std::string(wav)] {
        if (!play(wav, *newest, ours)) base::log_warn("звук {} не проигрался", name);
    });
    if (!started) base::log_warn("звук {} не проигрался", name);
}

}  // namespace platform
