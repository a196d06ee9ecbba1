#pragma once

#include "sinks/sinks.h"

namespace sinks {

std::string clock_text(float seconds);  // "01:05", from an hour on "01:00:05"
std::string speaker_name(const Transcript& transcript, uint32_t speaker);

// Successive lines of one speaker.
struct Turn {
    float start = 0;
    std::optional<uint32_t> speaker;
    std::string text;  // every line with a blank before it
};
std::vector<Turn> turns_of(const Transcript& transcript);

}  // namespace sinks
