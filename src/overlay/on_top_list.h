#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Which panels are kept in front and for how long.
namespace overlay {

enum class Outcome { hidden, raised, gone };

class OnTopList {
public:
    struct Entry {
        std::string label;
        bool steps_aside = false;
        uint64_t generation = 0;
        int misses = 0;
        bool seen = false;
    };

    void add(const std::string& label, bool steps_aside = false);  // anew when it is there already
    void apply(const Entry& raised, Outcome outcome);
    // In the order of raising: the camera preview first, the call panel next; the last one ends in front.
    const std::vector<Entry>& entries() const { return entries_; }

private:
    std::vector<Entry> entries_;
    uint64_t generation_ = 0;
};

}  // namespace overlay
