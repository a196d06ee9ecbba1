#include "commands/areas.h"
#include "config/config.h"

namespace commands {

namespace {

base::Json dictation_status(State& state) {
    base::Json settings = config::load();
    base::Json status = state.features.dictation.status();
    status["enabled"] = config::is_on(settings, "dictation.enabled");
    status["hotkeys"] = hotkeys::current_map(settings);
    status["hotkey"] = status["hotkeys"]["dictate"];
    status["hotkey_defaults"] = hotkeys::default_map();
    status["failures"] = state.hotkeys.failures();
    return status;
}

base::Result<base::Json> set_hotkey(State& state, const std::string& action, const std::string& combination) {
    if (auto stored = hotkeys::store(action, combination); !stored) return base::pass(stored);
    state.hotkeys.register_all();
    return dictation_status(state);
}

base::Result<base::Json> set_dictation_enabled(State& state, bool enabled) {
    auto stored = config::change([&](base::Json& document) { config::set(document, "dictation.enabled", enabled); });
    if (!stored) return base::pass(stored);
    if (!enabled) {
        state.features.dictation.stop();
        state.features.dictation.unload_model();
    }
    state.hotkeys.register_all();
    return dictation_status(state);
}

}  // namespace

void bind_dictation(Binder& bind, State& state) {
    bind("dictation_status", [&] { return dictation_status(state); });
    bind("set_hotkey", [&](const std::string& action, const std::string& combination) {
        return set_hotkey(state, action, combination);
    });
    bind("set_dictation_enabled", [&](bool enabled) { return set_dictation_enabled(state, enabled); });
}

}  // namespace commands
