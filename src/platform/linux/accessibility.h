#pragma once

#include <optional>
#include <string>

#include "platform/linux/bus.h"
#include "platform/typing.h"

// What the accessibility bus knows of the program in front; in a Wayland session the display tells nothing.
// From any thread.
namespace platform::native {

Object<GDBusConnection> accessibility_bus();  // a connection of its own; null without that bus

FrontWindow front_wayland_window();  // without a process when the program keeps away from that bus
// Of the program in front, where it tells.
std::optional<std::string> text_before_cursor(int characters);

}  // namespace platform::native
