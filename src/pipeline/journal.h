#pragma once

#include <filesystem>

// Compressions that aren't finished, in "compressing.json": the next start goes on with them.
namespace pipeline {

struct JournalEntry {
    std::filesystem::path source;
    int height = 0;
    std::filesystem::path part = {};  // what an earlier version has left beside it
};

void add_to_journal(const JournalEntry& entry);                 // replaces that of the same source
void remove_from_journal(const std::filesystem::path& source);  // not while the program is ending
bool is_in_journal(const std::filesystem::path& source);

}  // namespace pipeline
