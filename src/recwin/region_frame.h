#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "calls/badge.h"
#include "platform/windows.h"

namespace recwin {

enum class FrameLook { soon, recording, paused };

// The line around the region that the badge knows. It lets every click through and goes along when the user
// drags the badge.
class RegionFrame {
public:
    // What the recording hears of a drag, on the main thread.
    struct Moves {
        std::function<void()> began;
        std::function<void(int32_t x, int32_t y)> dropped;  // the region's new corner
    };
    RegionFrame(calls::Badge& badge, Moves moves) : badge_(badge), moves_(std::move(moves)) {}

    // From any thread; they return at once.
    void prepare();             // its page loads while the region is drawn
    void show(FrameLook look);  // nothing without a region
    void close();               // and the badge forgets the region

    void follow_badge(platform::Point position);  // main thread

private:
    struct Drag {
        platform::Rect before, after;
        int64_t moved_at = 0;
    };

    void await_release();
    void drop(const Drag& drag);
    void explain(std::string_view reason);

    calls::Badge& badge_;
    const Moves moves_;
    std::optional<Drag> drag_;  // these two belong to the main thread
    std::string_view last_reason_;
};

}  // namespace recwin
