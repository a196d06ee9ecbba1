#include "audio_in/monitors.h"
#include "calls/commands.h"
#include "commands/areas.h"

namespace commands {

namespace {

using Ids = std::vector<std::string>;

base::Result<base::Json> mic_devices() {
    auto devices = audio_in::list_input_devices();
    if (!devices) return base::pass(devices);
    base::Json rows = base::Json::array();
    for (const platform::Microphone& device : *devices)
        rows.push_back({{"id", device.id}, {"name", device.name}, {"default", device.is_default}});
    return base::Json{{"picked", audio_in::pinned_mic_device()}, {"devices", std::move(rows)}};
}

void bind_badge(Binder& bind, calls::Calls& calls) {
    using enum calls::Badge::Shape;
    bind("call_set_expanded", [&](bool expanded) { calls.badge.reshape(expanded ? transcript : line); });
    bind("calls_dismiss",
         [&](std::optional<bool> summary) { calls::dismiss(calls, summary.value_or(false)); });
    bind("calls_snooze", [&](const std::string& period) { return calls::snooze(calls, period); });
    bind("open_history", [&] { calls::open_history(calls); });
}

void bind_rules(Binder& bind, calls::Calls& calls) {
    bind("set_calls_enabled", [&](bool enabled) { return calls::set_calls_enabled(calls, enabled); });
    bind("set_call_rule",
         [&](const Ids& ids, const std::string& rule) { return calls::set_call_rule(calls, ids, rule); });
    bind("remove_call_app", [&](const Ids& ids) { return calls::remove_call_app(calls, ids); });
    bind("calls_mic_processes", calls::mic_processes);
    bind("call_app_id_for_path", calls::app_id_for_path);
}

}  // namespace

void bind_sound(Binder& bind, State& state) {
    bind("mic_devices", mic_devices);
    bind("mic_monitor_start", [&] { return state.monitors.microphone.start(); });
    bind("mic_monitor_stop", [&] { state.monitors.microphone.stop(); });
    bind("sys_monitor_start", [&] { return state.monitors.system.start(); });
    bind("sys_monitor_stop", [&] { state.monitors.system.stop(); });
}

void bind_calls(Binder& bind, State& state) {
    calls::Calls& calls = state.calls;
    bind("calls_status", [&] { return calls::settings_reply(calls); });
    bind("calls_start",
         [&](const std::optional<std::string>& name) { return calls::start_named(calls, name); });
    bind("calls_start_video", [&] { calls.start_with_video(calls::offered_call(calls)); });
    bind("calls_stop", [&] { calls.stop(); });
    bind("calls_set_paused", [&](bool paused) { return calls.set_paused(paused); });
    bind("video_take_open_request", [&] {
        auto key = calls.take_editor_request();
        return key ? base::Json(*key) : base::Json();
    });
    bind_badge(bind, calls);
    bind_rules(bind, calls);
}

}  // namespace commands
