#pragma once

#include "platform/screen.h"

namespace platform::native {

// The screen of a Wayland session: what X11 tells of it, and the desktop's casts of what X11 can't see.
Screen* new_cast_screen(Screen& x11);

}  // namespace platform::native
