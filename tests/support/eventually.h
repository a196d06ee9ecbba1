#pragma once

#include <functional>

#include "base/threads.h"
#include "base/time.h"

// Asks until the answer is true; false after a time that even a very busy machine doesn't need.
inline bool eventually(const std::function<bool()>& question, int64_t limit_ms = 60'000) {
    for (int64_t end = base::steady_millis() + limit_ms; base::steady_millis() < end; base::sleep_ms(5))
        if (question()) return true;
    return question();
}
