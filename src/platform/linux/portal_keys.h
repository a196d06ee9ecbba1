#pragma once

#include <optional>

#include "base/result.h"
#include "platform/typing.h"

// Programs of a Wayland session: the desktop presses keys for us, and the accessibility bus knows which
// program has the keyboard. From any thread.
namespace platform::native {

void prepare_portal_keys();  // asks the user once; later a kept token does
base::Result<> paste_by_portal(bool into_terminal);

// Without a process when the program keeps away from the accessibility bus.
FrontWindow front_wayland_window();

}  // namespace platform::native
