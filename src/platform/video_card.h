#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace platform {

struct VideoCard {
    std::string name;     // "" when unknown
    uint64_t memory = 0;  // bytes
};

bool has_graphics_card();  // of any kind; without one the processor draws

// The card with the most memory of its own. Looked up once in a run, which may take a second or two.
std::optional<VideoCard> video_card();

}  // namespace platform
