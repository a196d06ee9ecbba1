#include "platform/sound_in.h"

#include <pulse/pulseaudio.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "base/log.h"
#include "base/sound.h"
#include "base/threads.h"
#include "platform/linux/sound_server.h"
#include "platform/linux/sound_timeline.h"
#include "platform/linux/stream_thread.h"
#include "platform/programs.h"

namespace platform {

using Clock = std::chrono::steady_clock;
using native::is_monitor;
using native::is_passed_on;
using native::Owners;
using native::SoundServer;
using native::text_of;
using std::chrono::milliseconds;

namespace {

constexpr milliseconds kTurn{20};
constexpr milliseconds kRetry{500};
constexpr milliseconds kLastSound{150};  // for what was captured before the stop to arrive
constexpr milliseconds kHeldUp{5'000};   // the same, while the server is busy

base::Result<std::vector<Microphone>> microphones_of(SoundServer& server) {
    std::string standard;
    server.finish(pa_context_get_server_info(
        server.context(),
        [](pa_context*, const pa_server_info* info, void* name) {
            if (info) *static_cast<std::string*>(name) = text_of(info->default_source_name);
        },
        &standard));
    std::vector<Microphone> found;
    auto add = [&](const pa_source_info& source) {
        if (is_monitor(source)) return;
        std::string name = text_of(source.description);
        found.push_back({source.name, name.empty() ? "Микрофон" : name, source.name == standard});
    };
    if (!server.list<pa_source_info>(pa_context_get_source_info_list, add)) return server.failure();
    std::ranges::stable_partition(found, &Microphone::is_default);
    return found;
}

// What one source or one playing program delivers.
struct Tap {
    uint64_t id = 0;                    // on the timeline
    uint32_t input = PA_INVALID_INDEX;  // the program's stream at the server
    pa_stream* stream = nullptr;
    bool is_mono = false;
    uint32_t sink = PA_INVALID_INDEX;  // on which the program's stream plays
    // The stream has moved there and wasn't heard since: when it shall be tapped anew, and how long that is.
    std::optional<Clock::time_point> renewal{};
    milliseconds patience = kRetry;
    bool is_heard = false, is_replaced = false;
    std::vector<float> waiting{};
    base::Downmix downmix{0.5f};

    ~Tap() {
        pa_stream_set_read_callback(stream, nullptr, nullptr);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }
    bool has_ended() const { return !PA_STREAM_IS_GOOD(pa_stream_get_state(stream)); }
    std::string device() const { return text_of(pa_stream_get_device_name(stream)); }

    static void read(pa_stream* stream, size_t, void* self) {
        Tap& tap = *static_cast<Tap*>(self);
        const void* data;
        size_t size;
        while (pa_stream_peek(stream, &data, &size) >= 0 && size > 0) {
            auto* sample = static_cast<const float*>(data);  // none: a hole in the sound
            std::vector<base::Downmix::Frame> frames(size / sizeof(base::Downmix::Frame));
            for (auto& [left, right] : frames) {
                left = sample ? sound(*sample++) : 0;
                right = sample ? sound(*sample++) : 0;
                tap.is_heard = tap.is_heard || left != 0 || right != 0;
                if (!tap.is_mono) tap.waiting.insert(tap.waiting.end(), {left, right});
            }
            if (tap.is_mono) tap.downmix.add(frames, tap.waiting);
            pa_stream_drop(stream);
        }
    }
    static float sound(float value) { return std::isnan(value) ? 0 : std::clamp(value, -1.0f, 1.0f); }
};

class Stream : public SoundStream {
public:
    Stream(const SoundRequest& request, SoundHandler handler)
        : request_(request), handler_(std::move(handler)), timeline_(request.rate, is_mono() ? 1 : 2) {}

    base::Result<> start() {
        return thread_.start("kv-sound-in", [this](const auto& opened) { run(opened); });
    }

private:
    bool is_mono() const { return request_.channels < 2; }
    bool is_microphone() const { return request_.source == SoundSource::microphone; }

    void run(const native::StreamThread::Opened& opened) {
        std::optional<SoundServer> server(std::in_place, is_stopping_);
        base::ScopeGuard before_the_server([this] { taps_.clear(); });
        base::Result<> result = open(*server);
        start_ = request_.start.value_or(Clock::now());
        opened(result);
        if (!result) return;
        while (!thread_.is_stopping()) {
            if (server->is_ready())
                listen(*server);
            else
                reconnect(server);
        }
        finish(*server);
    }

    base::Result<> open(SoundServer& server) {
        if (!server.is_ready()) return server.failure();
        subscribe(server);
        if (!is_microphone()) {
            follow(server);
            return {};
        }
        auto present = microphones_of(server);
        if (!present) return base::pass(present);
        if (present->empty()) return base::fail("микрофон не найден");
        if (!request_.microphone.empty() && !has(*present, request_.microphone))
            return base::fail("выбранного микрофона нет");
        follow_microphone(server, *present);
        if (taps_.empty()) return base::fail("микрофон не открылся ({})", server.error());
        return {};
    }

    void subscribe(SoundServer& server) {
        pa_context_set_subscribe_callback(
            server.context(),
            [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) {
                static_cast<Stream*>(self)->changed_ = true;
            },
            this);
        int events = is_microphone() ? PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER
                                     : PA_SUBSCRIPTION_MASK_SINK_INPUT;
        server.finish(pa_context_subscribe(server.context(), static_cast<pa_subscription_mask_t>(events),
                                           nullptr, nullptr));
        changed_ = true;
    }

    // One turn: few large blocks, however often the server sends.
    void listen(SoundServer& server) {
        const int64_t begun = collected_;
        auto end = Clock::now() + kTurn;
        while (Clock::now() < end && server.turn(std::chrono::ceil<milliseconds>(end - Clock::now())))
            collect(server);
        follow(server);
        collect(server);
        is_held_up_ = server.is_held_up();
        if (is_held_up_) timeline_.excuse(collected_ - begun);
        deliver(&native::SoundTimeline::take, collected_);
    }

    void collect(SoundServer& server) {
        server.catch_up();
        collected_ = now();
        for (Tap& tap : taps_) {
            if (!tap.is_replaced) timeline_.add(tap.id, tap.waiting, collected_);
            tap.waiting.clear();
        }
    }

    void reconnect(std::optional<SoundServer>& server) {
        if (!std::exchange(interrupted_, true))
            base::log_warn("звуковой сервер прервал захват — открываю заново");
        remove_taps([](const Tap&) { return true; });
        for (auto end = Clock::now() + kRetry; Clock::now() < end; base::sleep_ms(kTurn.count())) {
            if (thread_.is_stopping()) return;
            deliver(&native::SoundTimeline::take, now());
        }
        if (!server.emplace(is_stopping_).is_ready()) return;
        interrupted_ = false;
        subscribe(*server);
    }

    void finish(SoundServer& server) {
        int64_t stop = now();
        const auto limit = Clock::now() + kHeldUp;
        auto end = Clock::now() + kLastSound;
        while (!taps_.empty() && server.is_ready() && timeline_.position() < stop && Clock::now() < end) {
            listen(server);
            if (is_held_up_) end = std::min(Clock::now() + kLastSound, limit);
        }
        deliver(&native::SoundTimeline::take_rest, stop);
    }

    // Keeps the taps on what is wanted. A device that didn't open, or a tap that ended, is tried again.
    void follow(SoundServer& server) {
        bool broken = std::ranges::any_of(taps_, &Tap::has_ended) || (is_microphone() && taps_.empty()) ||
                      !is_settled_ ||
                      std::ranges::any_of(taps_, [](const Tap& tap) { return tap.renewal.has_value(); });
        const bool changed = std::exchange(changed_, false);
        if (!changed && !(broken && Clock::now() > followed_ + kRetry)) return;
        followed_ = Clock::now();
        is_settled_ = !changed;
        if (!is_microphone()) return follow_programs(server);
        if (auto present = microphones_of(server))
            follow_microphone(server, *present);
        else
            changed_ = true;
    }

    static bool has(const std::vector<Microphone>& microphones, const std::string& id) {
        return std::ranges::find(microphones, id, &Microphone::id) != microphones.end();
    }

    // The server keeps an unnamed choice on the default device, and moves a stream whose device went to any
    // other: both may be no microphone at all, but what the computer plays.
    void follow_microphone(SoundServer& server, const std::vector<Microphone>& present) {
        std::string choice = has(present, request_.microphone)          ? request_.microphone
                             : present.empty() || present[0].is_default ? ""
                                                                        : present[0].id;
        bool is_new = std::exchange(choice_, choice) != choice;
        remove_taps([&](const Tap& tap) { return is_new || tap.has_ended() || !has(present, tap.device()); });
        if (!taps_.empty() || present.empty()) return;
        pa_stream* stream = add_tap(server, PA_INVALID_INDEX, choice).stream;
        server.wait([=] { return pa_stream_get_state(stream) != PA_STREAM_CREATING; });
        if (pa_stream_get_state(stream) != PA_STREAM_READY) taps_.clear();
    }

    // One tap for each playing stream of the wanted programs. A stream that moves to another device ends its
    // tap. One without a device sounds nowhere, and PipeWire drops whoever asks to hear it.
    void follow_programs(SoundServer& server) {
        Owners owners(server);
        std::map<uint32_t, uint32_t> wanted;  // and the device of each
        auto add = [&](const pa_sink_input_info& input) {
            if (input.sink == PA_INVALID_INDEX && std::ranges::count(taps_, input.index, &Tap::input) == 0)
                return;
            int pid = owners.pid_of(input);
            bool fits = request_.source == SoundSource::program ? is_part_of(pid, request_.process)
                                                                : !is_part_of(pid, ::getpid());
            if (fits && !is_passed_on(input)) wanted[input.index] = input.sink;
        };
        if (!server.list<pa_sink_input_info>(pa_context_get_sink_input_info_list, add)) {
            changed_ = true;  // no answer doesn't mean that nobody plays
            return;
        }
        collect(server);  // the last sound of those that ended
        remove_taps([&](const Tap& tap) { return tap.has_ended() || !wanted.contains(tap.input); });
        replace_silent_taps(server, wanted);
        for (const Tap& tap : taps_)
            if (!tap.is_replaced) wanted.erase(tap.input);
        for (auto [input, sink] : wanted) add_tap(server, input, "").sink = sink;
    }

    // PipeWire keeps the tap of a stream that moves, but cuts it off when the new device has other channels,
    // as a headset in a call has. Another one may hear nothing either, unless the silent one is still there:
    // that stays until its successor is heard.
    void replace_silent_taps(SoundServer& server, const std::map<uint32_t, uint32_t>& sinks) {
        std::set<uint32_t> heard;
        std::vector<Tap*> silent;
        for (Tap& tap : taps_) {
            if (tap.is_replaced) continue;
            const uint32_t sink = sinks.at(tap.input);
            if (sink != PA_INVALID_INDEX && std::exchange(tap.sink, sink) != sink) {
                tap.patience = kRetry;
                tap.renewal = followed_ + tap.patience;
                tap.is_heard = false;
            } else if (tap.is_heard) {
                tap.renewal.reset();
                heard.insert(tap.input);
            } else if (tap.renewal && followed_ > *tap.renewal) {
                silent.push_back(&tap);
            }
        }
        remove_taps([&](const Tap& tap) { return tap.is_replaced && heard.contains(tap.input); });
        for (Tap* tap : silent) {
            Tap& next = add_tap(server, tap->input, "");
            next.sink = tap->sink;
            next.patience = 2 * tap->patience;
            next.renewal = followed_ + next.patience;
            tap->renewal.reset();
            tap->is_replaced = true;
            timeline_.end(tap->id);
        }
    }

    Tap& add_tap(SoundServer& server, uint32_t input, const std::string& device) {
        // Always stereo: servers differ in how loud they make one channel of two.
        pa_sample_spec format{PA_SAMPLE_FLOAT32LE, request_.rate, 2};
        auto turn = static_cast<uint32_t>(pa_usec_to_bytes(kTurn.count() * 1000, &format));
        pa_buffer_attr buffers{UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX, turn};
        Tap& tap = taps_.emplace_back(
            ++last_tap_, input, pa_stream_new(server.context(), "запись звука", &format, nullptr), is_mono());
        if (input != PA_INVALID_INDEX) pa_stream_set_monitor_stream(tap.stream, input);
        pa_stream_set_read_callback(tap.stream, Tap::read, &tap);
        pa_stream_connect_record(tap.stream, device.empty() ? nullptr : device.c_str(), &buffers,
                                 PA_STREAM_ADJUST_LATENCY);
        return tap;
    }

    void remove_taps(const std::function<bool(const Tap&)>& goes) {
        taps_.remove_if([&](const Tap& tap) {
            if (!goes(tap)) return false;
            timeline_.end(tap.id);
            return true;
        });
    }

    int64_t now() const {
        auto passed = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start_);
        return passed.count() * request_.rate / 1'000'000;
    }

    void deliver(std::span<const float> (native::SoundTimeline::*take)(int64_t), int64_t until) {
        std::string microphone = is_microphone() && !taps_.empty() ? taps_.front().device() : "";
        for (;;) {
            std::chrono::microseconds passed(timeline_.position() * 1'000'000 / request_.rate);
            auto samples = (timeline_.*take)(until);
            if (samples.empty()) return;
            handler_({samples, start_ + passed, microphone});
        }
    }

    SoundRequest request_;
    SoundHandler handler_;
    native::SoundTimeline timeline_;
    Clock::time_point start_, followed_;
    int64_t collected_ = 0;  // on the timeline: when the taps were last emptied
    std::list<Tap> taps_;
    uint64_t last_tap_ = 0;
    std::string choice_;  // the microphone that the server was asked for
    bool changed_ = false, interrupted_ = false, is_held_up_ = false;
    bool is_settled_ = true;  // right after a change the server may still tell what was
    const std::function<bool()> is_stopping_ = [this] { return thread_.is_stopping(); };
    native::StreamThread thread_;
};

// Tells a playing stream from one that is open and silent.
class Meter {
public:
    Meter(SoundServer& server, const pa_sink_input_info& input) : sink(input.sink) {
        constexpr pa_sample_spec kPeaks{PA_SAMPLE_FLOAT32LE, 25, 1};
        constexpr pa_buffer_attr kAtOnce{UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX, sizeof(float)};
        stream_ = pa_stream_new(server.context(), "громкость", &kPeaks, nullptr);
        pa_stream_set_monitor_stream(stream_, input.index);
        // One side only: whoever hears both may leave a program mute when it moves to a headset.
        pa_stream_connect_record(
            stream_, nullptr, &kAtOnce,
            static_cast<pa_stream_flags_t>(PA_STREAM_PEAK_DETECT | PA_STREAM_ADJUST_LATENCY |
                                           PA_STREAM_NO_REMIX_CHANNELS | PA_STREAM_NO_REMAP_CHANNELS));
    }
    ~Meter() {
        pa_stream_disconnect(stream_);
        pa_stream_unref(stream_);
    }
    Meter(const Meter&) = delete;

    bool has_ended() const { return !PA_STREAM_IS_GOOD(pa_stream_get_state(stream_)); }
    // Lately; also what can't be measured.
    bool hears() {
        constexpr milliseconds kPause{1'000}, kPatience{3'000};
        const auto now = Clock::now();
        const void* data;
        size_t size;
        while (pa_stream_get_state(stream_) == PA_STREAM_READY &&
               pa_stream_peek(stream_, &data, &size) >= 0 && size > 0) {
            const std::span peaks(static_cast<const float*>(data), data ? size / sizeof(float) : 0);
            if (std::ranges::any_of(peaks, [](float peak) { return std::abs(peak) > kSilence; }))
                heard_ = now;
            measured_ = now;
            pa_stream_drop(stream_);
        }
        return now - heard_ < kPause || now - measured_ > kPatience;
    }

    const uint32_t sink;

private:
    static constexpr float kSilence = 0.001f;
    pa_stream* stream_;
    Clock::time_point measured_ = Clock::now(), heard_{};
};

struct NumberedMicrophone {
    std::string id;
    bool muted;
};
std::map<uint32_t, NumberedMicrophone> numbered_microphones(SoundServer& server) {
    std::map<uint32_t, NumberedMicrophone> found;
    server.list<pa_source_info>(pa_context_get_source_info_list, [&](const pa_source_info& source) {
        if (!is_monitor(source)) found[source.index] = {source.name, source.mute != 0};
    });
    return found;
}

void note_microphone(SoundUser& user, const NumberedMicrophone& microphone,
                     const pa_source_output_info& output) {
    const bool is_silent = output.corked || output.mute || microphone.muted;
    user.muted = is_silent && (user.muted || user.microphone.empty());
    user.microphone = microphone.id;
    user.listens = user.listens || !output.corked;
}

class System : public SoundIn {
public:
    base::Result<std::vector<Microphone>> microphones() override {
        std::lock_guard lock(mutex_);
        SoundServer& server = connection();
        if (!server.is_ready()) return server.failure();
        return microphones_of(server);
    }

    base::Result<std::unique_ptr<SoundStream>> open(const SoundRequest& request,
                                                    SoundHandler handler) override {
        auto stream = std::make_unique<Stream>(request, std::move(handler));
        if (auto started = stream->start(); !started) return base::pass(started);
        return stream;
    }

    std::vector<SoundUser> users() override {
        std::lock_guard lock(mutex_);
        SoundServer& server = connection();
        std::vector<SoundUser> found;
        users_changed_ = false;
        const auto foreign = std::exchange(foreign_, {});
        Owners owners(server);
        // The user behind a stream; null for this program.
        auto user_of = [&](const auto& stream) -> SoundUser* {
            SoundUser user{owners.pid_of(stream),
                           text_of(pa_proplist_gets(stream.proplist, PA_PROP_APPLICATION_NAME))};
            if (!foreign.contains(user.process) && is_part_of(user.process, ::getpid())) return nullptr;
            foreign_.insert(user.process);
            auto known = std::ranges::find_if(found, [&](const SoundUser& other) {
                return other.process == user.process && other.name == user.name;
            });
            return &*(known == found.end() ? found.insert(known, user) : known);
        };
        const auto microphones = numbered_microphones(server);
        server.list<pa_source_output_info>(pa_context_get_source_output_info_list,
                                           [&](const pa_source_output_info& output) {
                                               auto microphone = microphones.find(output.source);
                                               if (microphone == microphones.end() || is_passed_on(output))
                                                   return;
                                               if (SoundUser* user = user_of(output))
                                                   note_microphone(*user, microphone->second, output);
                                           });
        const bool may_call = !found.empty();
        auto meters = std::exchange(meters_, {});  // PipeWire keeps those of streams that have ended
        server.list<pa_sink_input_info>(
            pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& input) {
                SoundUser* user = input.corked || is_passed_on(input) ? nullptr : user_of(input);
                if (!user) return;
                user->plays = true;
                user->playing.push_back(input.index);
                if (may_call && is_heard(server, input, std::move(meters[input.index])))
                    user->heard.push_back(input.index);
            });
        return found;
    }

    bool users_changed() override {
        std::lock_guard lock(mutex_);
        if (server_) server_->catch_up();
        return users_changed_;
    }

    int restarts() override {
        std::lock_guard lock(mutex_);
        return restarts_;
    }

private:
    bool is_heard(SoundServer& server, const pa_sink_input_info& input, std::unique_ptr<Meter> meter) {
        if (input.sink == PA_INVALID_INDEX) return false;  // PipeWire drops whoever asks to hear it
        if (!meter || meter->has_ended() || meter->sink != input.sink)  // on another one it may fall silent
            meter = std::make_unique<Meter>(server, input);
        return (meters_[input.index] = std::move(meter))->hears();
    }

    // Kept, since call detection asks all the time.
    SoundServer& connection() {
        if (server_) server_->catch_up();  // learns that the server has gone
        if (server_ && !server_->is_ready()) ++restarts_;
        if (server_ && server_->is_ready()) return *server_;
        meters_.clear();
        server_.emplace();
        pa_context_set_subscribe_callback(
            server_->context(),
            [](pa_context*, pa_subscription_event_type_t, uint32_t, void* changed) {
                *static_cast<bool*>(changed) = true;
            },
            &users_changed_);
        server_->finish(
            pa_context_subscribe(server_->context(), PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT, nullptr, nullptr));
        return *server_;
    }

    std::mutex mutex_;
    std::optional<SoundServer> server_;
    std::map<uint32_t, std::unique_ptr<Meter>> meters_;  // by stream
    int restarts_ = 0;
    bool users_changed_ = false;
    std::set<int> foreign_;  // the last users: their ancestors needn't be walked again
};

SoundIn* replacement = nullptr;

}  // namespace

SoundIn& sound_in() {
    static auto* system = new System;
    return replacement ? *replacement : *system;
}

void replace_sound_in(SoundIn* other) {
    replacement = other;
}

}  // namespace platform
