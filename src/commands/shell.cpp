#include "shell/shell.h"

#include "appicon/appicon.h"
#include "audio_in/monitors.h"
#include "base/log.h"
#include "calls/calls.h"
#include "commands/areas.h"
#include "config/config.h"
#include "dictation/dictation.h"
#include "feedback/feedback.h"
#include "onboarding/onboarding.h"
#include "overlay/overlay.h"
#include "permissions/permissions.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "platform/windows.h"

namespace commands {

namespace {

void bind_window_buttons(Binder& bind) {
    bind("window_minimize", [](Caller caller) { platform::minimise_window(caller.window); });
    bind("window_toggle_maximize", [](Caller caller) { platform::toggle_maximise_window(caller.window); });
    bind("window_close", [](Caller caller) { platform::request_close(caller.window); });
    bind("say", platform::say);
}

void bind_close_handshake(Binder& bind, State& state) {
    bind("ui_close_ready", [&](uint64_t id) { return state.close.ready(id); });
    bind("ui_close_busy", [&](uint64_t id) { return state.close.busy(id); });
    bind("ui_close_cancel", [&](uint64_t id) { state.close.cancel(id); });
    bind("ui_close_keys", [](Caller caller) { platform::release_last_key(caller.window); });
    bind("ui_close_pending", [&] { return state.close.pending(); });
}

void bind_wizard(Binder& bind, State& state) {
    auto apply_settings = [&state] {
        pipeline::watch_restart(state.jobs);
        state.hotkeys.register_all();
        state.dictation.follow_settings();
        if (config::is_on(config::load(), "dictation.enabled"))
            (void)permissions::request_permission("accessibility");
    };
    bind("onboarding_status", onboarding::status);
    bind("onboarding_skip", [=] { return onboarding::skip(apply_settings); });
    bind("onboarding_finish", [=] { return onboarding::finish(apply_settings); });
    bind("onboarding_restart", [&state]() -> base::Result<> {
        if (auto stored = onboarding::restart(); !stored) return stored;
        pipeline::stop_watching(state.jobs);
        state.hotkeys.register_all();
        return {};
    });
}

void bind_panels(Binder& bind, State& state) {
    bind("call_overlay_hide", [&] { state.calls.badge.hide(); });
    bind("overlay_save_pos", [&](const std::string& label, int32_t x, int32_t y) -> base::Result<> {
        if (label == calls::kBadgeWindow && state.calls.badge.region())
            return {};  // its place is the region's
        return overlay::save_position(label, x, y);
    });
}

shell::UiSound sound_called(const std::string& name) {
    if (name == "start") return shell::UiSound::start;
    return name == "done" ? shell::UiSound::done : shell::UiSound::stop;
}

base::Result<> set_autostart(bool enabled) {
    return enabled ? platform::write_login_entry({"--autostart"}) : platform::remove_login_entry();
}

base::Result<> set_context_menu(bool enabled) {
    if (enabled) return base::fail("контекст-меню только для Windows");
    return {};
}

base::Result<> open_data_folder() {
    if (auto made = base::make_private_folder(config::data_dir()); !made) return made;
    return platform::open_path(config::data_dir());
}

}  // namespace

void bind_shell(Binder& bind, State& state) {
    bind_window_buttons(bind);
    bind_close_handshake(bind, state);
    bind_wizard(bind, state);
    bind_panels(bind, state);

    bind("app_version", [&] {
        base::log_info("интерфейс загрузился");  // one line for each page load
        // What a page that died was listening to.
        state.monitors.stop();
        state.dictation.page_closed();
        return std::string(platform::kVersion);
    });
    bind("quit_app", [&] { state.close.request_close(ui_close::CloseReason::Exit); });
    bind("restart_app", [&] { state.close.request_close(ui_close::CloseReason::Restart); });
    bind("app_icons", appicon::icons_of);
    bind("open_data_dir", open_data_folder);
    bind("play_sound", [](const std::string& name) { shell::play_ui_sound(sound_called(name)); });
    bind("set_autostart", set_autostart);
    bind("set_context_menu", set_context_menu);

    bind("platform_info", [] {
        base::OrderedJson info = permissions::platform_info();
        info["updates"] = updater::has_update_host();
        info["statistics"] = feedback::has_backend();
        return info;
    });
    bind("list_permissions", permissions::list_permissions);
    bind("request_permission", permissions::request_permission);
}

}  // namespace commands
