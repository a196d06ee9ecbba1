#pragma once

#include <atomic>
#include <memory>

#include "base/json.h"
#include "base/threads.h"
#include "dictation/services.h"

// Hold a key, speak, and the text stands in the program that has the keyboard.
namespace dictation {

class Session;
struct State;

// From any thread. Keys, starts and stops take effect in their order on a thread of their own, so none of
// them waits for a microphone. A second thread works the dictations off: a new one records at once, and its
// text comes after that of the one before.
class Dictation {
public:
    explicit Dictation(Services services) : services_(std::move(services)) {}
    ~Dictation();

    void on_hotkey(bool pressed, int ago = 0);  // in milliseconds, when it is told late
    // For a field of our own page, which takes the text from "dictation:state". Waits for the microphone.
    base::Result<> start_in_app();
    void stop();         // what was said so far is still delivered
    void page_closed();  // ends what was begun there: no other button does

    // While dictation is on the orb's window is kept ready; switched off, that and the model are let go.
    void follow_settings();
    void hide_orb();  // unless a new dictation has begun while it faded

    bool running() const { return unfinished_ > 0; }  // listens, or hasn't delivered its text yet
    base::Json status() const;                        // without the hot keys

private:
    void press();
    void release(int64_t time);
    bool is_ours_in_front() const;
    base::Result<> start(bool from_app);
    void work_off(Session& session, bool waited);
    bool listening() const;
    void end_current();
    void report(const State& state, bool from_app);

    const Services services_;
    std::atomic<int> unfinished_ = 0;
    std::atomic<const char*> orb_phase_ = nullptr;  // while the orb shows

    // Of the keys' thread.
    std::shared_ptr<Session> current_;
    bool latched_ = false;  // the key is up, and its next press stops
    bool in_app_ = false;   // our own page asked for it
    int64_t started_ = 0;

    base::SerialQueue worker_{"kv-dictation"};
    base::SerialQueue keys_{"kv-dictate-key"};  // last: it posts to the worker
};

}  // namespace dictation
