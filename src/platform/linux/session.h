#pragma once

#include <functional>

// The desktop session's manager (org.gnome.SessionManager, which several desktops offer). Without one the end
// of the session comes as a signal of the system. Main thread only.
namespace platform::native {

void watch_session(std::function<void()> ending, std::function<void()> locked);
bool screen_is_locked();
void let_session_end();  // it waits for us from ending on

}  // namespace platform::native
