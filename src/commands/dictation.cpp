#include "dictation/dictation.h"

#include <atomic>

#include "base/threads.h"
#include "commands/areas.h"
#include "config/config.h"
#include "permissions/permissions.h"
#include "platform/main_loop.h"

namespace commands {

namespace {

base::Json dictation_status(State& state) {
    base::Json settings = config::load();
    base::Json status = state.dictation.status();
    hotkeys::ActionTexts defaults = hotkeys::default_map();
    status["hotkey"] = config::get_str(settings, "dictation.hotkey", defaults["dictate"]);
    status["hotkeys"] = hotkeys::current_map(settings);
    status["hotkey_defaults"] = std::move(defaults);
    status["failures"] = state.hotkeys.failures();
    status["remarks"] = state.hotkeys.remarks();
    return status;
}

base::Result<base::Json> set_hotkey(State& state, const std::string& action, const std::string& combination) {
    if (auto stored = hotkeys::store(action, combination); !stored) return base::pass(stored);
    state.hotkeys.register_all();
    return dictation_status(state);
}

// While the page waits for a new combination the present ones are let go: the system would keep them from the
// window.
void hold_hotkeys(hotkeys::HotkeyState& hotkeys, bool held) {
    constexpr int kLongestCapture = 7'000;  // ms; the page gives up earlier
    static std::atomic<int> last_change = 0;
    int change = ++last_change;
    if (held) {
        hotkeys.register_all();
        return;
    }
    hotkeys.release_all();
    // The page may have gone meanwhile.
    platform::post_after(kLongestCapture, [&hotkeys, change] {
        if (change == last_change) base::run_on_pool([&hotkeys] { hotkeys.register_all(); });
    });
}

base::Result<base::Json> set_dictation_enabled(State& state, bool enabled) {
    auto stored =
        config::change([&](base::Json& document) { config::set(document, "dictation.enabled", enabled); });
    if (!stored) return base::pass(stored);
    state.dictation.follow_settings();
    state.hotkeys.register_all();
    if (enabled) (void)permissions::request_permission("accessibility");
    return dictation_status(state);
}

}  // namespace

void bind_dictation(Binder& bind, State& state) {
    bind("dictation_status", [&] { return dictation_status(state); });
    bind("dictation_start_in_app", [&] { return state.dictation.start_in_app(); });
    bind("dictation_stop", [&] { state.dictation.stop(); });
    bind("dictation_overlay_hide", [&] { state.dictation.hide_orb(); });
    bind("set_hotkey", [&](const std::string& action, const std::string& combination) {
        return set_hotkey(state, action, combination);
    });
    bind("hold_hotkeys", [&](bool held) { hold_hotkeys(state.hotkeys, held); });
    bind("set_dictation_enabled", [&](bool enabled) { return set_dictation_enabled(state, enabled); });
}

}  // namespace commands
