#pragma once

#include <chrono>
#include <functional>

namespace lib {

struct WindDownLimits {
    std::chrono::milliseconds exports{15'000}, dictation{30'000}, recording{120'000}, deliveries{15'000};
};

struct Dictating {
    std::function<bool()> running;
    std::function<void()> stop;
};

// What the end of the program has to do with calls and screen recordings.
struct Recordings {
    std::function<bool()> stop;   // false: none was running
    std::function<bool()> saved;  // all are on the disk
};

using Delivered = std::function<bool()>;  // no file's text is on its way to a service
using EndExports = std::function<void(std::chrono::milliseconds limit)>;

// Brings running work to a safe state before the program ends or replaces itself; gives up what takes longer
// than its limit. Never on the main thread.
void wind_down(const EndExports& end_exports, const Dictating& dictation, const Recordings& recordings,
               const Delivered& delivered, const WindDownLimits& limits = {});

}  // namespace lib
