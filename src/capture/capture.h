#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "calls/calls.h"
#include "capture/countdown.h"
#include "recwin/recwin.h"
#include "recwin/region_frame.h"
#include "screenrec/screenrec.h"

namespace screenrec {
struct AreaMove;
}

// Starts screen recordings, and joins their picture with the recorder that calls have, too. The windows that
// lead to a start are in controls.h.
namespace capture {

using base::Json;
using base::Result;
using screenrec::ScreenSource;

// Why a recording didn't start.
struct Refusal {
    std::string text;
    std::optional<screenrec::Volume> short_volume{};
    bool dialog_closed = false;  // the desktop's own, in which one picks
    // Busy: another recording runs. Cancelled: nobody need hear of it.
    base::ErrorKind kind = base::ErrorKind::failed;
};

// From any thread but the main one: a start blocks through its countdown and while the microphone opens.
class Capture {
public:
    explicit Capture(calls::Calls& calls);  // becomes its hooks for the picture, and a listener

    // Failures are shown in the recording window, too. Cancelled: the user closed the desktop's dialog.
    Result<> start_recording(const ScreenSource& target);
    Result<> start_display_recording(std::optional<uint32_t> display);  // nothing: the main one
    void start_screen_soon(std::optional<uint32_t> display);  // gets the main window out of the way first
    Result<> start_region_soon(const screenrec::Area& area);  // waits until the selection's windows are gone
    void stop(std::optional<uint64_t> recording);             // nothing: whichever runs

    // A call with the picture of its program's window, or of the screen; else with its sound alone.
    void auto_start_video(const calls::CallApp& app, const std::optional<calls::NoticedCall>& noticed);

    bool counting_down() const { return counting_down_; }  // any thread
    bool starting() const { return starts_ > 0; }          // from the first check to the last; any thread
    // Also while the desktop's question stands open, perhaps behind a window: it then asks anew. Any thread.
    bool can_start() const;

    bool minimise_main_window();  // for a start, if it shows; it comes back when that comes to nothing
    void restore_main_window();

    // The frame of the recorded area is being dragged, and has been dropped with this corner. Any thread.
    void area_move_started();
    void area_moved_to(int32_t x, int32_t y);

    calls::Calls& calls;
    Countdown countdown;
    recwin::RegionFrame frame;

private:
    std::expected<void, Refusal> count_down_and_start(const ScreenSource& target);
    std::expected<screenrec::Permitted, Refusal> ask_desktop(const ScreenSource& target, bool pointer);
    std::expected<void, Refusal> start_now(const screenrec::Permitted& target);
    std::expected<void, Refusal> hand_over(const screenrec::Permitted& target, const calls::CallApp& app,
                                           bool is_call,
                                           const std::optional<calls::NoticedCall>& noticed = {});
    void report(const Refusal& refusal, recwin::Instant asked = std::chrono::steady_clock::now());
    void send(screenrec::AreaMove move);

    std::atomic<bool> counting_down_ = false, main_minimised_ = false;
    std::atomic<int> starts_ = 0, questions_ = 0;
    std::atomic<int64_t> asked_at_ = 0;  // the desktop; 0: it has answered
    std::mutex handing_over_;
    std::atomic<bool> shows_camera_ = false;  // during the recording that is being handed over
    std::mutex moves_mutex_;
    std::weak_ptr<base::Channel<screenrec::AreaMove>> moves_;  // of the latest recording
};

}  // namespace capture
