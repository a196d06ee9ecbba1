#pragma once

#include <array>
#include <span>
#include <string_view>

// What the pages may ask for: every command's name, lane and argument keys.
namespace commands {

// Where a command runs.
enum class Lane : char {
    instant,  // on the main thread, at once: touches windows or only a lock
    // Beside all others: what may take long or ask for a password, and what ends a recording or a dictation,
    // which never waits in line.
    pool,
    // Each of the rest is a thread that takes its area's commands one after another.
    settings,
    storage,
    records,
    voices,  // a new name goes through the whole history; meanwhile the records are edited on
    jobs,
    models,
    sound,
    calls,
    dictation,
    assistant,
    recording,
    folders,  // of recordings: their disk may take its time
    exports,
    editor,
    plugins,
    updates,
};

struct Row {
    std::string_view name;
    Lane lane;
    std::array<std::string_view, 6> keys{};  // in the order in which the handler takes them

    size_t key_count() const {
        size_t count = 0;
        while (count < keys.size() && !keys[count].empty()) ++count;
        return count;
    }
};

std::span<const Row> table();
const Row* find(std::string_view name);  // exact match; null when unknown

}  // namespace commands
