#include "capture/controls.h"

#include "platform/main_loop.h"
#include "platform/web_view.h"

// The recording window, the countdown, the region's frame and its selection don't exist yet: views are only
// sent, and a recording starts at once.
namespace capture {

void show_view(Capture&, const Json& view) {
    platform::emit("rec:view", view, "rec");
}

void hide_view(Capture&) {}

void show_low_disk(Capture& capture, const std::string& phase, screenrec::Volume volume,
                   std::optional<double> minutes) {
    show_view(capture, {{"view", "low_disk"},
                        {"phase", phase},
                        {"volume", volume == screenrec::Volume::app ? "app" : "recordings"},
                        {"minutes", minutes ? Json(*minutes) : Json()}});
}

bool run_countdown(Capture&, const std::string&, const std::optional<screenrec::Area>&) {
    return true;
}

void show_region_frame(Capture&, const screenrec::Area&) {}

void close_region_frame(Capture& capture) {
    capture.calls.badge.set_region(std::nullopt);
    platform::post([] { platform::destroy_window("regionframe"); });
}

void hide_region_selection(Capture&) {}

}  // namespace capture
