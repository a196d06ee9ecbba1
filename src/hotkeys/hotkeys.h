#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "platform/shortcuts.h"

// Key combinations that work in every program: dictation and four recording controls.
namespace hotkeys {

enum class Action { dictate, capture, record_sound, rec_pause, rec_stop };

using ActionTexts = std::map<std::string, std::string>;  // by the action's name in settings and commands

// How the system holds keys; tests put their own here.
struct Registrar {
    std::function<void()> release_all;
    std::function<base::Result<>(const platform::Shortcut&, const std::string& title)> hold;
    std::function<std::string(const platform::Shortcut&)> remark{};  // "": held as it was asked for
};
Registrar system_registrar();

class HotkeyState {
public:
    explicit HotkeyState(Registrar registrar = system_registrar()) : registrar_(std::move(registrar)) {}

    // What the keys do, called on the main thread: dictation for press and release, the others for the press.
    using Handler = std::function<void(Action, bool pressed, int ago)>;
    void set_handler(Handler handler) { handler_ = std::move(handler); }

    // Holds exactly the combinations of the current settings. From any thread. The answer: what failed and
    // why.
    ActionTexts register_all();
    ActionTexts failures() const;  // of the last run
    ActionTexts remarks() const;   // what a desktop has made of the others
    // Lets all keys go, so that a page can catch a combination that is in use. From any thread.
    void release_all();

    void on_shortcut(const platform::Shortcut& shortcut, bool pressed, int ago = 0) const;

private:
    Registrar registrar_;
    Handler handler_;
    std::mutex run_mutex_;  // two runs at once would report our own keys as taken
    mutable std::mutex mutex_;
    std::map<platform::Shortcut, Action> registered_;
    ActionTexts failures_;
};

ActionTexts current_map(const base::Json& settings);  // "" where a combination is switched off
ActionTexts default_map();

// Stores the combination: "" for the default, "none" for no keys. Register again afterwards.
base::Result<> store(const std::string& action, std::string_view combination);

// "ctrl+shift+KeyR", "super+d", "F13", in any letter case; the error says what isn't understood.
base::Result<platform::Shortcut> parse_shortcut(std::string_view text);

}  // namespace hotkeys
