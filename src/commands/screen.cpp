#include "campreview/campreview.h"
#include "capture/capture.h"
#include "commands/areas.h"

namespace commands {

void bind_screen(Binder& bind, State& state) {
    capture::Capture& capture = state.capture;
    bind("rec_start_screen", [&](std::optional<uint32_t> monitor) { capture.start_screen_soon(monitor); });
    bind("rec_start_window", [&](int64_t number, int32_t pid) {
        return capture.start_recording(screenrec::WindowSource{pid, static_cast<uint64_t>(number)});
    });
    bind("rec_start_region", [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        return capture.start_region_soon({x, y, width, height});
    });
    bind("rec_stop", [&] { capture.stop(); });

    bind("camera_devices",
         [](std::optional<bool> refresh) { return capture::camera_devices(refresh.value_or(false)); });
    bind("campreview_frame", [] { return Bytes{campreview::frame()}; });
    bind("campreview_close", campreview::hide_by_user);
}

}  // namespace commands
