#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/result.h"

// Keys that work in every program.
namespace platform {

enum Modifier : uint32_t { kShift = 1, kControl = 2, kAlt = 4, kSuper = 8 };

struct Shortcut {
    uint32_t modifiers = 0;
    std::string key;  // the browser's name of the physical key: "KeyR", "Digit1", "F13", "Space"
    auto operator<=>(const Shortcut&) const = default;
};

// Called on the main thread for press (true) and release (false); a held key sends one of each. `ago` is how
// many milliseconds passed before anybody told of it.
using ShortcutHandler = std::function<void(const Shortcut&, bool pressed, int ago)>;
void set_shortcut_handler(ShortcutHandler handler);
// Never on the main thread: waits until a Wayland desktop has told whether it holds keys for programs.
void prepare_shortcuts();
// Main thread. The error says that another program holds the keys. A Wayland desktop shows the title to the
// user and may ask whether the program shall have them.
base::Result<> register_shortcut(const Shortcut& shortcut, const std::string& title = "Korvel");
void unregister_all_shortcuts();
// What a Wayland desktop has made of these keys, if not what was asked: for the user. From any thread.
std::string shortcut_remark(const Shortcut& shortcut);
// Whether these modifiers, held together, switch the layout. In a Wayland session no other key is then heard
// with them. From any thread.
bool switch_the_layout(uint32_t modifiers);
// Called on the main thread when such a desktop, or its user, has decided about shortcuts or about typing.
void set_decision_handler(std::function<void()> handler);

// Whichever window has the keyboard; the key isn't taken from it. From any thread.
bool escape_is_down();

}  // namespace platform
