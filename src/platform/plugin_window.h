#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace platform {

// A bare window into which an audio plug-in puts its own. For a process that has no main loop of ours: it
// needs none, and everything is called on the one thread that opened it.
class PluginWindow {
public:
    // Of the content, in pixels. Whatever is asked for, a window is between 80×60 and 8000×8000.
    struct alignas(8) Size {
        int width = 0, height = 0;
        bool operator==(const Size&) const = default;
    };
    static constexpr Size kUsualSize{600, 400};            // for a plug-in that names none
    static constexpr std::chrono::milliseconds kTurn{30};  // the longest that an editor can be left alone

    static base::Result<std::unique_ptr<PluginWindow>> open(const std::string& title, Size size,
                                                            bool resizable);
    virtual ~PluginWindow() = default;

    virtual void* handle() const = 0;  // the parent that the plug-in is given
    virtual void resize(Size size) = 0;
    virtual void show() = 0;  // centred and in front; returns when it is on the screen

    // Handles the window's events. Returns when some came, when one of the descriptors can be read (those are
    // the answer), or when the time is up.
    virtual std::vector<int> wait(std::chrono::milliseconds time, std::span<const int> fds) = 0;
    virtual bool closed() const = 0;                     // by the user
    virtual std::optional<Size> take_user_resize() = 0;  // never one that resize made
};

}  // namespace platform
