#pragma once

#include "shell/features.h"

namespace lib {

// Brings running work to a safe state before the program ends or replaces itself. Every wait has a limit, so
// it comes to an end, after at most 165 seconds. Never on the main thread.
void wind_down(const shell::Features& features);

struct WindDownLimits {
    std::chrono::milliseconds exports{15'000}, dictation{30'000}, recording{120'000};
};
void wind_down(const shell::Features& features, const WindDownLimits& limits);

}  // namespace lib
