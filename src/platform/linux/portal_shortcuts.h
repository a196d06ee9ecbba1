#pragma once

#include <functional>
#include <string>

#include "platform/shortcuts.h"

// Keys that the desktop holds for a program of a Wayland session. Main thread.
namespace platform::native {

// In this session; waits for the desktop the first time. From any thread.
bool portal_holds_shortcuts();
// The desktop may ask the user first; the keys work from then on.
void hold_by_portal(const Shortcut& shortcut, const std::string& title, ShortcutHandler report);
void release_portal_shortcuts();
// Runs once the desktop needn't ask about shortcuts any more: two of its questions at once would cover each
// other.
void after_portal_shortcuts(std::function<void()> next);
bool portal_shortcut_is_down();                                // from any thread
std::string portal_shortcut_remark(const Shortcut& shortcut);  // from any thread

}  // namespace platform::native
