#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/time.h"
#include "calls/badge.h"
#include "capture/escape.h"

namespace capture {

// The three seconds before a screen recording, shown by the badge. One at a time; from any thread.
class Countdown {
public:
    explicit Countdown(calls::Badge& badge, const base::Clock& clock = base::steady_clock())
        : badge_(badge), clock_(clock) {}

    // Blocks. False: the user has cancelled. The caller gives the badge back.
    bool run(const std::string& title, bool region, EscapeKey escape = EscapeKey());
    void cancel() { cancelled_ = true; }           // the one that runs
    bool cancelled() const { return cancelled_; }  // since the last one began
    base::Json payload() const;                    // {left_ms, total_ms, title, region}, or null

private:
    struct State {
        std::string title;
        bool region = false;
        int64_t deadline = 0;
    };
    void store(std::optional<State> state);

    calls::Badge& badge_;
    const base::Clock& clock_;
    std::atomic<bool> cancelled_ = false;
    mutable std::mutex mutex_;
    std::optional<State> state_;
};

}  // namespace capture
