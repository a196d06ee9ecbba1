#pragma once

#include <array>
#include <span>
#include <string_view>

// What the pages may ask for: every command's name, kind and argument keys.
namespace commands {

enum class Kind : char {
    instant,  // on the main thread, at once: touches windows or only a lock
    serial,   // on the command thread, one after another
    pool,     // on a thread of its own beside the others: also what the secret service may ask a password for
};

struct Row {
    std::string_view name;
    Kind kind;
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
