#pragma once

#include "commands/commands.h"

namespace lib {

// Test builds can be driven from outside: with KORVEL_TEST_SOCKET set the program listens at that path, one
// JSON object a line. {"id", "window", "name", "args"} is a page's call, {"id", "window", "script"} evaluates
// a script in the page, {"id", "window", "snapshot"} saves a picture of it; each is answered by {"id", "ok"}
// or {"id", "error"}. {"id", "windows"} lists the windows, {"id", "close"} presses a window's close button.
// Events come by themselves.
void serve_test_socket(commands::Dispatcher& dispatcher);

}  // namespace lib
