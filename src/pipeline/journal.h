#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"

// Compressions that aren't finished, in "compressing.json": the next start goes on with them.
namespace pipeline {

struct JournalEntry {
    std::filesystem::path source, part;
    int height = 0;
};

std::vector<JournalEntry> read_journal();
void add_to_journal(const JournalEntry& entry);                 // replaces that of the same source
void remove_from_journal(const std::filesystem::path& source);  // not while the program is ending

// Unfinished copies in the watched folder that no journal speaks of any more.
std::vector<JournalEntry> unfinished_copies(const base::Json& settings);

}  // namespace pipeline
