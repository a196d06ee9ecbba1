#pragma once

#include <cstdlib>

// Live sound is judged by the tests' own voice detector, for which any sound is speech.
struct StandInVoice {
    StandInVoice() { ::setenv("KORVEL_RESOURCES", KORVEL_SOURCE "/tests/data/tiny-speech/resources", 1); }
    ~StandInVoice() { ::unsetenv("KORVEL_RESOURCES"); }
};
