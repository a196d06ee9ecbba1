#pragma once

#include <atomic>
#include <chrono>

#include "base/time.h"

// Stands still until the test moves it.
class ManualClock : public base::Clock {
public:
    int64_t millis() const override { return now_; }
    void advance(std::chrono::milliseconds time) { now_ += time.count(); }

private:
    std::atomic<int64_t> now_ = 1'000'000;
};
