#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// What the shell asks of the features above it. Each answers "nothing is running" until lib/features.cpp
// joins the feature that knows better. Unless a line says otherwise: called off the main thread, may block.
namespace shell {

struct Capture {
    std::function<void()> open_panel = [] {};
    std::function<void(double x, double y)> badge_moved = [](double, double) {};  // main thread
};

struct Features {
    Capture capture;
};

}  // namespace shell
