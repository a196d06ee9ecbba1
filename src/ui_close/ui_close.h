#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "base/json.h"
#include "base/result.h"
#include "base/time.h"

// The main page holds edits that aren't saved yet. Before its window goes, the program ends or starts anew,
// or an update is installed, the page is asked to save ("ui:close-requested") and answers by the ui_close_…
// commands. A page that is silent for 5 seconds is passed over. At the end of the session it has no more than
// that in all, and the user isn't asked anything: whoever ends the session soon kills.
namespace ui_close {

// A later one beats an earlier one.
enum class CloseReason : uint8_t { Window, Restart, Exit, Update, SessionEnd };

// While it is set, windows and the program go without asking: an update is being installed.
extern std::atomic<bool> UPDATE_INSTALLING;

bool keep_in_tray();  // dictation, calls or the watched folder need the program without a window

// A downloaded update that is ready to be installed.
struct HeldUpdate {
    std::function<base::Result<>()> possible;  // asked before any work is ended for it
    std::function<base::Result<>()> install;
    std::function<void(const std::string& why)> put_back;  // it wasn't installed, and can be tried again
};

// What the handshake needs from the others; lib joins them. All but the first two may block.
struct Services {
    std::function<bool()> page_exists;
    std::function<void(base::Json payload)> ask_page;
    std::function<bool()> export_running = [] { return false; };
    std::function<bool()> recording = [] { return false; };  // or about to begin
    std::function<void()> stop_listening = [] {};            // the page's level meters and dictation
    std::function<void()> close_window = [] {};
    std::function<void()> open_window = [] {};
    std::function<void()> wind_down = [] {};  // brings running work to a safe state
    std::function<void()> quit = [] {};       // winds down, then ends the program
    std::function<void()> restart = [] {};    // winds down, then starts it anew
    std::function<std::optional<HeldUpdate>()> take_update = [] { return std::nullopt; };
};

class Coordinator {
public:
    explicit Coordinator(Services services, const base::Clock& clock = base::steady_clock())
        : services_(std::move(services)), clock_(clock) {}

    // Starts a handshake or joins the one that runs. From any thread; never waits for the page.
    void request_close(CloseReason reason);
    // The user opens the window or starts the program: whatever is closing then comes back.
    void want_window() { wanted_ = true; }

    // The page's answers; each counts only for the request that is pending.
    // Carries the reason out: not on the main thread. False: the user is to be asked about an export first,
    // which began since, or which only a later reason would end.
    base::Result<bool> ready(uint64_t id);
    bool busy(uint64_t id);    // still saving: the page gets the whole time again
    void cancel(uint64_t id);  // the user stays, unless the session ends
    std::optional<uint64_t> pending() const;

    bool outlives_window() const;  // the program, when its window is closed now

private:
    struct Request {
        uint64_t id = 0;
        CloseReason reason = CloseReason::Window;
        int64_t deadline = 0;
        bool asked = false;  // about an export
    };

    bool interrupts_export(CloseReason reason) const;
    bool must_ask(uint64_t id);
    std::optional<CloseReason> take(uint64_t id, bool only_if_late = false);
    void watch(uint64_t id);
    base::Result<> finish(CloseReason reason);
    void finish_in_background(CloseReason reason);
    base::Result<> install_update();

    Services services_;
    const base::Clock& clock_;
    mutable std::mutex mutex_;
    std::optional<Request> pending_;
    std::atomic<bool> wanted_ = false;  // the window, since the last request
    uint64_t last_id_ = 0;
};

}  // namespace ui_close
