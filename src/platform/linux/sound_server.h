#pragma once

#include <pulse/pulseaudio.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <string>

#include "base/numbers.h"
#include "base/result.h"
#include "platform/identity.h"
#include "platform/programs.h"

// The desktop's sound server, and whose its streams are.
namespace platform::native {

inline std::string text_of(const char* text) {
    return text ? text : "";
}

// A connection to the sound server whose loop runs on the thread that uses it.
class SoundServer {
public:
    explicit SoundServer(std::function<bool()> is_stopping = [] { return false; })
        : is_stopping_(std::move(is_stopping)),
          loop_(pa_mainloop_new()),
          context_(pa_context_new(pa_mainloop_get_api(loop_), kApplicationName)) {
        pa_context_connect(context_, nullptr, PA_CONTEXT_NOFLAGS, nullptr);
        wait([this] { return pa_context_get_state(context_) == PA_CONTEXT_READY; });
    }
    ~SoundServer() {
        if (question_) pa_operation_unref(question_);
        pa_context_disconnect(context_);
        pa_context_unref(context_);
        pa_mainloop_free(loop_);
    }
    SoundServer(const SoundServer&) = delete;

    pa_context* context() const { return context_; }
    bool is_ready() const { return pa_context_get_state(context_) == PA_CONTEXT_READY; }
    std::string error() const {
        int error = pa_context_errno(context_);
        return pa_strerror(error ? error : PA_ERR_TIMEOUT);
    }
    std::unexpected<base::Error> failure() const {
        return base::fail("звуковой сервер не отвечает ({})", error());
    }

    // Handles what came; waits for it at most so long.
    bool turn(std::chrono::milliseconds limit) {
        return pa_mainloop_prepare(
                   loop_, static_cast<int>(std::max(limit, std::chrono::milliseconds(0)).count() * 1000)) >=
                   0 &&
               pa_mainloop_poll(loop_) >= 0 && pa_mainloop_dispatch(loop_) >= 0;
    }
    // Handles all that has piled up, so that sound which waits isn't taken for silence.
    void catch_up() {
        while (pa_mainloop_iterate(loop_, 0, nullptr) > 0) {
        }
    }
    // Whether the question of the last call still has no answer; else asks the next one.
    bool is_held_up() {
        if (question_ && pa_operation_get_state(question_) == PA_OPERATION_RUNNING) return true;
        if (question_) pa_operation_unref(question_);
        auto ignore = [](pa_context*, const pa_server_info*, void*) {};
        question_ = pa_context_get_server_info(context_, ignore, nullptr);
        return false;
    }
    template <class F>
    bool wait(F done) {
        constexpr std::chrono::seconds kLimit{45};  // a busy machine's server takes many
        auto end = std::chrono::steady_clock::now() + kLimit;
        while (!done())
            if (is_stopping_() || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) ||
                std::chrono::steady_clock::now() > end || !turn(std::chrono::milliseconds(20)))
                return false;
        return true;
    }
    bool finish(pa_operation* operation) {
        if (!operation) return false;
        wait([=] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; });
        bool done = pa_operation_get_state(operation) == PA_OPERATION_DONE;
        if (!done) pa_operation_cancel(operation);
        pa_operation_unref(operation);
        return done;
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
    std::function<bool()> is_stopping_;  // nobody waits for the answers any more
    pa_mainloop* loop_;
    pa_context* context_;
    pa_operation* question_ = nullptr;
};

inline bool is_monitor(const pa_source_info& source) {
    return source.monitor_of_sink != PA_INVALID_INDEX;
}

// Who is behind the streams. Programs that speak PipeWire's own protocol tell it only for their client.
class Owners {
public:
    explicit Owners(SoundServer& server) {
        server.list<pa_client_info>(pa_context_get_client_info_list, [&](const pa_client_info& client) {
            clients_[client.index] = claim_of(client.proplist);
        });
    }
    template <class Info>
    int pid_of(const Info& stream) {
        Claim claim = claim_of(stream.proplist);
        if (claim.pid == 0) claim = clients_[stream.client];
        return process_by_own_number(claim.pid, claim.executable);
    }

private:
    struct Claim {
        int pid = 0;
        std::string executable;
    };
    static Claim claim_of(pa_proplist* properties) {
        std::string pid = text_of(pa_proplist_gets(properties, PA_PROP_APPLICATION_PROCESS_ID));
        return {base::parse_int<int>(pid).value_or(0),
                text_of(pa_proplist_gets(properties, PA_PROP_APPLICATION_PROCESS_BINARY))};
    }
    std::map<uint32_t, Claim> clients_;
};

// Effects and devices made of others are no programs: they hand on what those play or hear.
template <class Info>
bool is_passed_on(const Info& stream) {
    return stream.client == PA_INVALID_INDEX || pa_proplist_contains(stream.proplist, "node.link-group");
}

}  // namespace platform::native
