#include "platform/sound_in.h"

#include <pulse/pulseaudio.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <list>
#include <mutex>
#include <optional>
#include <set>

#include "base/log.h"
#include "base/numbers.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/stream_thread.h"
#include "platform/programs.h"

namespace platform {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

namespace {

constexpr milliseconds kAnswerLimit{5000}, kTurn{20};
constexpr milliseconds kSilentAfter{100};  // without sound from anywhere nothing plays
constexpr milliseconds kRetry{500};
constexpr milliseconds kMostWaiting{300};  // devices whose clocks differ drift apart when they are mixed

std::string text_of(const char* text) {
    return text ? text : "";
}

// A connection to the sound server whose loop runs on the thread that uses it.
class Server {
public:
    Server()
        : loop_(pa_mainloop_new()), context_(pa_context_new(pa_mainloop_get_api(loop_), kApplicationName)) {
        pa_context_connect(context_, nullptr, PA_CONTEXT_NOFLAGS, nullptr);
        wait([this] { return pa_context_get_state(context_) == PA_CONTEXT_READY; });
    }
    ~Server() {
        pa_context_disconnect(context_);
        pa_context_unref(context_);
        pa_mainloop_free(loop_);
    }
    Server(const Server&) = delete;

    pa_context* context() const { return context_; }
    bool is_ready() const { return pa_context_get_state(context_) == PA_CONTEXT_READY; }
    std::string error() const { return pa_strerror(pa_context_errno(context_)); }

    // Handles what came; waits for it at most so long.
    bool turn(milliseconds limit) {
        return pa_mainloop_prepare(loop_,
                                   static_cast<int>(std::max(limit, milliseconds(0)).count() * 1000)) >= 0 &&
               pa_mainloop_poll(loop_) >= 0 && pa_mainloop_dispatch(loop_) >= 0;
    }
    template <class F>
    bool wait(F done) {
        auto end = Clock::now() + kAnswerLimit;
        while (!done())
            if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) || Clock::now() > end || !turn(kTurn))
                return false;
        return true;
    }
    bool finish(pa_operation* operation) {
        if (!operation) return false;
        bool ended = wait([=] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; });
        if (!ended) pa_operation_cancel(operation);
        pa_operation_unref(operation);
        return ended;
    }
    // server.list<pa_source_info>(pa_context_get_source_info_list, [](const pa_source_info& source) { … });
    template <class Info, class Each>
    bool list(pa_operation* (*ask)(pa_context*, void (*)(pa_context*, const Info*, int, void*), void*),
              Each each) {
        auto pass = [](pa_context*, const Info* info, int end, void* each) {
            if (end == 0) (*static_cast<Each*>(each))(*info);
        };
        return finish(ask(context_, pass, &each));
    }

private:
    pa_mainloop* loop_;
    pa_context* context_;
};

bool is_monitor(const pa_source_info& source) {
    return source.monitor_of_sink != PA_INVALID_INDEX;
}

std::vector<Microphone> microphones_of(Server& server) {
    std::string standard;
    server.finish(pa_context_get_server_info(
        server.context(),
        [](pa_context*, const pa_server_info* info, void* name) {
            if (info) *static_cast<std::string*>(name) = text_of(info->default_source_name);
        },
        &standard));
    std::vector<Microphone> found;
    server.list<pa_source_info>(pa_context_get_source_info_list, [&](const pa_source_info& source) {
        if (is_monitor(source)) return;
        std::string name = text_of(source.description);
        found.push_back({source.name, name.empty() ? "Микрофон" : name, source.name == standard});
    });
    std::ranges::stable_partition(found, &Microphone::is_default);
    return found;
}

int process_of(pa_proplist* properties) {
    std::string number = text_of(pa_proplist_gets(properties, PA_PROP_APPLICATION_PROCESS_ID));
    std::string executable = text_of(pa_proplist_gets(properties, PA_PROP_APPLICATION_PROCESS_BINARY));
    return process_by_own_number(base::parse_int<int>(number).value_or(0), executable);
}

// Effects and devices made of others play again what programs have played already.
bool is_passed_on(const pa_sink_input_info& input) {
    return input.client == PA_INVALID_INDEX || pa_proplist_contains(input.proplist, "node.link-group");
}

// What one source or one playing program delivers.
struct Tap {
    uint32_t input = PA_INVALID_INDEX;  // the program's stream at the server
    pa_stream* stream = nullptr;
    bool is_mono = false;
    std::vector<float> waiting{};
    Clock::time_point heard{};

    ~Tap() {
        pa_stream_set_read_callback(stream, nullptr, nullptr);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }
    bool has_ended() const { return !PA_STREAM_IS_GOOD(pa_stream_get_state(stream)); }
    bool is_heard() const { return Clock::now() - heard < kSilentAfter; }

    static void read(pa_stream* stream, size_t, void* self) {
        Tap& tap = *static_cast<Tap*>(self);
        const void* data;
        size_t size;
        while (pa_stream_peek(stream, &data, &size) >= 0 && size > 0) {
            auto* sample = static_cast<const float*>(data);  // none: a hole in the sound
            for (size_t frame = 0; frame < size / (2 * sizeof(float)); ++frame) {
                float left = sample ? sound(*sample++) : 0, right = sample ? sound(*sample++) : 0;
                tap.waiting.push_back(tap.is_mono ? (left + right) / 2 : left);
                if (!tap.is_mono) tap.waiting.push_back(right);
            }
            tap.heard = Clock::now();
            pa_stream_drop(stream);
        }
    }
    static float sound(float value) { return std::isnan(value) ? 0 : std::clamp(value, -1.0f, 1.0f); }
};

class Stream : public SoundStream {
public:
    Stream(const SoundRequest& request, SoundHandler handler)
        : request_(request), handler_(std::move(handler)) {
        request_.channels = std::clamp<uint8_t>(request_.channels, 1, 2);
    }

    base::Result<> start() {
        return thread_.start("kv-sound-in", [this](const auto& opened) { run(opened); });
    }

private:
    void run(const native::StreamThread::Opened& opened) {
        started_ = Clock::now();
        for (bool first = true; !thread_.is_stopping(); first = false) {
            Server server;
            base::Result<> result = open(server);
            if (first) opened(result);
            if (first && !result) return;
            while (!thread_.is_stopping() && result && is_alive(server)) {
                auto end = Clock::now() + kTurn;  // in few large blocks, however often the server sends
                while (Clock::now() < end &&
                       server.turn(std::chrono::ceil<milliseconds>(end - Clock::now()))) {
                }
                if (std::exchange(changed_, false)) follow_programs(server);
                deliver();
            }
            taps_.clear();
            if (result && !thread_.is_stopping())
                base::log_warn("звуковой сервер прервал захват — открываю заново");
            for (auto end = Clock::now() + kRetry; !thread_.is_stopping() && Clock::now() < end; deliver())
                base::sleep_ms(kTurn.count());
        }
    }

    bool is_alive(const Server& server) const {
        return server.is_ready() &&
               (request_.source != SoundSource::microphone || !taps_.front().has_ended());
    }

    base::Result<> open(Server& server) {
        if (!server.is_ready()) return base::fail("звуковой сервер не отвечает ({})", server.error());
        if (request_.source == SoundSource::microphone) return open_microphone(server);
        pa_context_set_subscribe_callback(
            server.context(),
            [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) {
                static_cast<Stream*>(self)->changed_ = true;
            },
            this);
        server.finish(
            pa_context_subscribe(server.context(), PA_SUBSCRIPTION_MASK_SINK_INPUT, nullptr, nullptr));
        follow_programs(server);
        return {};
    }

    base::Result<> open_microphone(Server& server) {
        auto present = microphones_of(server);
        if (present.empty()) return base::fail("микрофон не найден");
        auto pinned = std::ranges::find(present, request_.microphone, &Microphone::id);
        if (!request_.microphone.empty() && pinned == present.end() && taps_opened_ == 0)
            return base::fail("выбранного микрофона нет");
        // The server keeps an unnamed choice on the default device, which may be no microphone at all.
        std::string device = pinned != present.end() ? pinned->id
                             : present[0].is_default ? ""
                                                     : present[0].id;
        add_tap(server, PA_INVALID_INDEX, device);
        pa_stream* stream = taps_.back().stream;
        server.wait([=] { return pa_stream_get_state(stream) != PA_STREAM_CREATING; });
        if (pa_stream_get_state(stream) != PA_STREAM_READY)
            return base::fail("микрофон не открылся ({})", server.error());
        return {};
    }

    void add_tap(Server& server, uint32_t input, const std::string& device) {
        // Always stereo: servers differ in how loud they make one channel of two.
        pa_sample_spec format{PA_SAMPLE_FLOAT32LE, request_.rate, 2};
        auto turn = static_cast<uint32_t>(pa_usec_to_bytes(kTurn.count() * 1000, &format));
        pa_buffer_attr buffers{UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX, turn};
        Tap& tap = taps_.emplace_back(
            input, pa_stream_new(server.context(), "запись звука", &format, nullptr), request_.channels == 1);
        if (input != PA_INVALID_INDEX) pa_stream_set_monitor_stream(tap.stream, input);
        pa_stream_set_read_callback(tap.stream, Tap::read, &tap);
        pa_stream_connect_record(tap.stream, device.empty() ? nullptr : device.c_str(), &buffers,
                                 PA_STREAM_ADJUST_LATENCY);
        ++taps_opened_;
    }

    // One tap for each playing stream of the wanted programs. A stream that moves to another device ends its
    // tap.
    void follow_programs(Server& server) {
        std::set<uint32_t> wanted;
        server.list<pa_sink_input_info>(
            pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& input) {
                int process = process_of(input.proplist);
                bool fits = request_.source == SoundSource::program ? is_part_of(process, request_.process)
                                                                    : !is_part_of(process, ::getpid());
                if (fits && !is_passed_on(input)) wanted.insert(input.index);
            });
        taps_.remove_if([&](const Tap& tap) { return tap.has_ended() || !wanted.contains(tap.input); });
        for (const Tap& tap : taps_) wanted.erase(tap.input);
        for (uint32_t input : wanted) add_tap(server, input, "");
    }

    void deliver() {
        size_t samples = samples_ready();
        if (request_.source != SoundSource::microphone) keep_pace(samples);
        if (samples == 0) return;
        mix_.assign(samples, 0);
        for (Tap& tap : taps_) {
            size_t count = std::min(samples, tap.waiting.size());
            for (size_t i = 0; i < count; ++i) mix_[i] += tap.waiting[i];
            size_t excess = samples_of(kMostWaiting);
            count = std::max(count, tap.waiting.size() - std::min(tap.waiting.size(), excess));
            tap.waiting.erase(tap.waiting.begin(), tap.waiting.begin() + static_cast<ptrdiff_t>(count));
        }
        if (taps_.size() > 1)
            for (float& value : mix_) value = std::clamp(value, -1.0f, 1.0f);
        hand_over();
    }

    // What all programs that are heard have delivered; the rest of those that ended.
    size_t samples_ready() const {
        std::optional<size_t> least;
        size_t most = 0;
        for (const Tap& tap : taps_) {
            most = std::max(most, tap.waiting.size());
            if (tap.is_heard()) least = std::min(least.value_or(SIZE_MAX), tap.waiting.size());
        }
        return least.value_or(most);
    }

    // Fills silence up to the present, or up to the beginning of the sound that ends it.
    void keep_pace(size_t coming) {
        bool silent = std::ranges::none_of(taps_, &Tap::is_heard);
        if (!silent && (!silent_ || coming == 0)) return;
        silent_ = silent;
        uint64_t due =
            samples_of(std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - started_));
        uint64_t kept = silent ? samples_of(kSilentAfter) : coming;
        if (due < delivered_ + kept) return;
        mix_.assign(due - delivered_ - kept, 0);
        hand_over();
    }

    uint64_t samples_of(std::chrono::microseconds time) const {
        return static_cast<uint64_t>(time.count()) * request_.rate / 1'000'000 * request_.channels;
    }

    void hand_over() {
        if (mix_.empty()) return;
        delivered_ += mix_.size();
        std::chrono::duration<double> length(static_cast<double>(mix_.size()) / request_.channels /
                                             request_.rate);
        handler_({mix_, Clock::now() - std::chrono::duration_cast<Clock::duration>(length)});
    }

    SoundRequest request_;
    SoundHandler handler_;
    std::list<Tap> taps_;
    size_t taps_opened_ = 0;
    bool changed_ = false, silent_ = true;
    Clock::time_point started_;
    uint64_t delivered_ = 0;
    std::vector<float> mix_;
    native::StreamThread thread_;
};

class System : public SoundIn {
public:
    base::Result<std::vector<Microphone>> microphones() override {
        std::lock_guard lock(mutex_);
        Server& server = connection();
        if (!server.is_ready()) return base::fail("звуковой сервер не отвечает ({})", server.error());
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
        Server& server = connection();
        std::vector<SoundUser> found;
        auto add = [&](pa_proplist* properties, bool SoundUser::*use) {
            SoundUser user{process_of(properties),
                           text_of(pa_proplist_gets(properties, PA_PROP_APPLICATION_NAME))};
            if (is_part_of(user.process, ::getpid())) return;
            auto known = std::ranges::find_if(found, [&](const SoundUser& other) {
                return other.process == user.process && other.name == user.name;
            });
            if (known == found.end()) known = found.insert(known, user);
            (*known).*use = true;
        };
        std::set<uint32_t> microphones;
        server.list<pa_source_info>(pa_context_get_source_info_list, [&](const pa_source_info& source) {
            if (!is_monitor(source)) microphones.insert(source.index);
        });
        server.list<pa_source_output_info>(pa_context_get_source_output_info_list,
                                           [&](const pa_source_output_info& output) {
                                               if (!output.corked && microphones.contains(output.source))
                                                   add(output.proplist, &SoundUser::listens);
                                           });
        server.list<pa_sink_input_info>(pa_context_get_sink_input_info_list,
                                        [&](const pa_sink_input_info& input) {
                                            if (!input.corked && !is_passed_on(input))
                                                add(input.proplist, &SoundUser::plays);
                                        });
        return found;
    }

private:
    // Kept, since call detection asks all the time.
    Server& connection() {
        if (server_) server_->turn(milliseconds(0));  // learns that the server has gone
        if (!server_ || !server_->is_ready()) server_.emplace();
        return *server_;
    }

    std::mutex mutex_;
    std::optional<Server> server_;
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
