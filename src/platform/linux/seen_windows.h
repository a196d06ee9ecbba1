#pragma once

#include <vector>

#include "platform/linux/x11.h"

// The windows as the user sees them, behind what window managers make of them.
namespace platform::native {

struct SeenWindow {
    xcb_window_t top = 0;      // on the desktop itself: a window manager's frame
    xcb_window_t window = 0;   // the program's own in it; the same for menus and the like
    xcb_window_t painted = 0;  // the one of them whose pixels are the window's
};
std::vector<SeenWindow> seen_windows(XServer& server);  // the lowest first

std::optional<Box> place_of(XServer& server, xcb_window_t window);  // on the desktop
bool is_in(const std::vector<uint32_t>& list, uint32_t value);

// Pixels of the desktop and where they can be read.
struct Part {
    xcb_window_t holder = 0;
    Box place;   // on the desktop
    Box inside;  // the same within the holder
};
// A window with its title bar, without its shadow.
std::optional<Part> whole_window(XServer& server, xcb_window_t window);
std::optional<Part> painted_part(XServer& server, xcb_window_t window);  // what of that has pixels

}  // namespace platform::native
