#pragma once

#include <cstddef>
#include <span>
#include <vector>

// Without headphones the microphone hears the other side as well.
namespace calls {

struct Stretch {
    size_t first = 0, last = 0;  // samples
};

// What of a phrase from the microphone isn't only an echo of what was played meanwhile; nothing when all of
// it is. What can't surely be told from an echo stays. Both sounds end with the phrase and begin some seconds
// before it, from which the room is learned.
std::vector<Stretch> without_echo(std::span<const float> microphone, std::span<const float> played,
                                  size_t phrase);

}  // namespace calls
