#pragma once

#include "base/result.h"
#include "platform/typing.h"

// Keys that a Wayland desktop presses for us, once the user has agreed. From any thread.
namespace platform::native {

TypingRight right_to_portal_keys();
void prepare_portal_keys(bool may_ask);  // see prepare_typing
base::Result<> paste_by_portal(bool of_selection);

}  // namespace platform::native
