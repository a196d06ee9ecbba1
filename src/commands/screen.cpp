#include "platform/screen.h"

#include "campreview/campreview.h"
#include "capture/controls.h"
#include "capture/targets.h"
#include "commands/areas.h"
#include "config/config.h"
#include "platform/desktop.h"
#include "recwin/recwin.h"

namespace commands {

// {x, y, w, h}, or the four numbers in that order.
template <>
struct Read<platform::Rect> {
    static base::Result<platform::Rect> from(const base::Json& value) {
        base::Json sides = value;
        if (value.is_object())
            sides = {base::json_member(value, "x"), base::json_member(value, "y"),
                     base::json_member(value, "w"), base::json_member(value, "h")};
        auto numbers = Read<std::vector<double>>::from(sides);
        if (!numbers) return base::pass(numbers);
        if (numbers->size() != 4) return wrong_type(value, "four numbers");
        return platform::Rect{(*numbers)[0], (*numbers)[1], (*numbers)[2], (*numbers)[3]};
    }
};

namespace {

base::Result<> open_recordings_folder() {
    auto folder = screenrec::ensure_recordings_dir(config::load());
    return folder ? platform::open_path(*folder) : base::pass(folder);
}

// Display and devices are ours wherever they can be opened: these desktops have no page that grants them.
base::Result<> open_privacy(const std::string& id) {
    if (id != "microphone" && id != "screen" && id != "camera") return base::fail("неизвестное разрешение");
    return base::fail("Отдельного разрешения в этой системе не нужно.");
}

void bind_start(Binder& bind, capture::Capture& capture) {
    bind("rec_start_screen", [&](std::optional<uint32_t> monitor) { capture.start_screen_soon(monitor); });
    bind("rec_start_window", [&](int64_t number, int32_t pid) {
        return capture.start_recording(screenrec::WindowSource{pid, static_cast<uint64_t>(number)});
    });
    bind("rec_stop", [&](std::optional<uint64_t> recording) { capture.stop(recording); });
    bind("capture_countdown_cancel", [&] { capture.countdown.cancel(); });
    bind("rec_windows", capture::recordable_windows);
    bind("rec_monitors", capture::monitor_entries);
    bind("recording_info", [] {
        base::Json info = recwin::recording_info(config::load());
        info["desktop_picks"] = platform::screen().asks_user();
        return info;
    });
    bind("recording_open_dir", open_recordings_folder);
}

void bind_recording_window(Binder& bind) {
    bind("rec_view", recwin::current_view);
    bind("rec_close", recwin::hide_window);
    bind("rec_fit", recwin::fit);
    bind("rec_show_pick", [] { recwin::show_view({{"view", "pick"}}); });
    bind("rec_open_settings", recwin::open_settings);
    bind("rec_open_privacy", open_privacy);
}

void bind_panel(Binder& bind, capture::Panel& panel) {
    bind("capture_state", [] {
        base::Json state = calls::recording_prefs(config::load());
        state["desktop_picks"] = platform::screen().asks_user();
        return state;
    });
    bind("capture_set", [&](const std::string& key, bool on) { return panel.set_switch(key, on); });
    bind("capture_close", [&] { panel.close(); });
    bind("capture_list", [&](const Caller& caller, std::optional<platform::Rect> list) {
        if (caller.window == capture::kPanelWindow) panel.set_list(list);
    });
    bind("rec_set_mic", [&](const std::string& id) { return panel.choose_microphone(id); });
    bind("rec_set_camera", [&](const std::string& name) { return panel.choose_camera(name); });
    bind("camera_devices",
         [](std::optional<bool> refresh) { return capture::camera_devices(refresh.value_or(false)); });
    bind("campreview_frame", [] { return Bytes{campreview::frame()}; });
    bind("campreview_close", campreview::hide_by_user);
}

void bind_targets(Binder& bind, capture::Controls& controls) {
    bind("capture_open", [&] { controls.open_panel(); });
    bind("capture_pick", [&](const std::string& kind) { return controls.pick(kind); });
    bind("capture_pick_view", [&](Caller caller) { return controls.picker.view(caller.window); });
    bind("capture_pick_click", [&] { controls.click_pick(); });
    bind("capture_pick_step", [&](int32_t by) { controls.picker.step(by); });
    bind("capture_pick_cancel", [&] { controls.cancel_pick(); });
    bind("rec_show_region", [&] { controls.select_region(false); });
    bind("rec_region_view", [&](Caller caller) { return controls.region_view(caller.window); });
    bind("rec_region_began", [&](Caller caller) { controls.region_began(caller.window); });
    bind("rec_region_cancel", [&] { controls.cancel_region(); });
    bind("rec_start_region", [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        return controls.start_region({x, y, width, height});
    });
}

}  // namespace

void bind_screen(Binder& bind, State& state) {
    bind_start(bind, state.capture);
    bind_recording_window(bind);
    bind_panel(bind, state.controls.panel);
    bind_targets(bind, state.controls);
}

}  // namespace commands
