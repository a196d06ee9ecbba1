#pragma once

#include <functional>
#include <string>

#include "base/json.h"

namespace platform {

// Sends an event to the pages of all windows, from any thread; platform::emit in the program.
using Emit = std::function<void(std::string event, base::Json payload)>;

}  // namespace platform
