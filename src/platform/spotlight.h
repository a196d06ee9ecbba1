#pragma once

#include <string>

#include "platform/windows.h"

namespace platform {

// Dims a transparent window below its page, but for one place, which gets a line and a glow. A page of a
// monitor's size takes four frames for that without a graphics card.
struct Spotlight {
    RoundedRect lit{};  // from the window's corner; empty: all is dimmed
    double line = 0;
};
void set_spotlight(const std::string& label, const Spotlight& spotlight);  // main thread

}  // namespace platform
