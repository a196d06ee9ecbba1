#pragma once

#include "platform/shortcuts.h"

// Keys that the desktop holds for a program of a Wayland session. Main thread.
namespace platform::native {

bool portal_holds_shortcuts();  // in this session; waits for the desktop the first time
// The desktop may ask the user first; the keys work from then on.
void hold_by_portal(const Shortcut& shortcut, const std::string& title, ShortcutHandler report);
void release_portal_shortcuts();
bool portal_shortcut_is_down();                                // from any thread
std::string portal_shortcut_remark(const Shortcut& shortcut);  // from any thread

}  // namespace platform::native
