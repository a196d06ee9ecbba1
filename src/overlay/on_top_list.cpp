#include "overlay/on_top_list.h"

#include <algorithm>

namespace overlay {

namespace {

constexpr int kMissesAllowed = 12;

int rank(const std::string& label) {
    if (label == "campreview") return 0;
    return label == "call" ? 1 : 2;
}

}  // namespace

void OnTopList::add(const std::string& label, bool steps_aside) {
    std::erase_if(entries_, [&](const Entry& entry) { return entry.label == label; });
    entries_.push_back({.label = label, .steps_aside = steps_aside, .generation = ++generation_});
    std::ranges::stable_sort(entries_, {}, [](const Entry& entry) { return rank(entry.label); });
}

void OnTopList::apply(const Entry& raised, Outcome outcome) {
    auto entry = std::ranges::find_if(entries_, [&](const Entry& known) {
        return known.label == raised.label && known.generation == raised.generation;
    });
    if (entry == entries_.end()) return;
    if (outcome == Outcome::raised) entry->seen = true;
    bool given_up = outcome == Outcome::hidden && (++entry->misses > kMissesAllowed || entry->seen);
    if (outcome == Outcome::gone || given_up) entries_.erase(entry);
}

}  // namespace overlay
