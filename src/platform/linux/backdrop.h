#pragma once

#include <xcb/xfixes.h>

#include "platform/linux/x11.h"

// What the desktop shows where no window lies. Recordings draw it where they take out our own windows; some
// desktops paint it in their compositor and tell nobody, so it is remembered before one of our windows
// comes to lie over it.
namespace platform::native {

struct Backdrop {
    xcb_pixmap_t picture = 0;  // of the whole desktop; 0: there is none
    xcb_xfixes_region_t known = 0;
};
Backdrop backdrop();  // from any thread

void remember_backdrop();  // main thread
void on_panel_hidden();    // the compositor shows it for a moment longer

}  // namespace platform::native
