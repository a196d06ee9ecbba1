#pragma once

#include <X11/Xlib.h>

// What the user's keys and clicks do to the cursor of the window in front. Main thread.
namespace platform::native {

void follow_key(Display* display, size_t key, unsigned held);  // with the keyboard's modifiers that are held
void follow_click();
void follow_front();  // another window has got the keyboard

// Hands on all that has been pressed so far. False without an X server.
bool catch_up_with_keys();

}  // namespace platform::native
