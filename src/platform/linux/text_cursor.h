#pragma once

#include <X11/Xlib.h>

// What the user's keys and clicks do to the cursors that watch_cursor watches. Main thread.
namespace platform::native {

// Any key but modifiers and shortcuts, with the modifiers of the keyboard that are held.
void follow_key(Display* display, size_t key, unsigned held, Time time);
void follow_release(Display* display, size_t key, Time time);
void follow_click(size_t button, Time time);
void follow_front();  // another window has got the keyboard
// Of the last one that can have moved a cursor: what has been selected before it isn't any more.
Time last_move();

// Hands on all that has been pressed so far. False without an X server.
bool catch_up_with_keys();

}  // namespace platform::native
