#pragma once

#include "sinks/sinks.h"

namespace sinks {

std::string speaker_name(const Transcript& transcript, uint32_t speaker);

// Successive lines of one speaker.
struct Turn {
    float start = 0;
    std::optional<uint32_t> speaker;
    std::string text;  // every line with a blank before it
};
std::vector<Turn> turns_of(const Transcript& transcript);

}  // namespace sinks
