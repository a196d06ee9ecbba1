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

struct Exports {
    std::function<bool()> busy = [] { return false; };  // one runs or waits; any thread
    // Empties the queue; the answer holds the payload of "video:export" for each export that was in it.
    std::function<std::vector<base::Json>(const std::string& reason)> drop_waiting = [](auto&&) {
        return std::vector<base::Json>{};
    };
    std::function<bool()> abort_running = [] { return false; };                       // false when none runs
    std::function<bool(std::chrono::milliseconds)> wait = [](auto) { return true; };  // false: it still runs
};

struct Dictation {
    std::function<bool()> running = [] { return false; };  // any thread
    std::function<void()> stop = [] {};
    std::function<void(bool pressed)> hotkey = [](bool) {};  // main thread, must return at once
    std::function<void()> unload_model = [] {};
    // For the pages, without the hot keys.
    std::function<base::Json()> status = [] { return base::Json::object(); };
};

struct Capture {
    std::function<void()> open_panel = [] {};
    std::function<void(double x, double y)> badge_moved = [](double, double) {};  // main thread
};

struct Features {
    Exports exports;
    Dictation dictation;
    Capture capture;
    std::function<void()> prune_preview_copies = [] {};
};

}  // namespace shell
