#pragma once

// The layouts of the keyboard in a Wayland session, as XWayland knows them. From any thread.
namespace platform::native {

// Whether Ctrl and the V key mean Ctrl+V: not with the Russian layout alone.
bool has_paste_key();

}  // namespace platform::native
