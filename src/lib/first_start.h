#pragma once

#include "base/json.h"

// What a start does to the settings before anybody reads them.
namespace lib {

// Signs of earlier use. Looked for before the log is opened, which would leave one itself.
struct Traces {
    bool earlier_use = false;
    bool damaged_settings = false;
};
Traces find_traces();

// Decides once whether the set-up wizard is due, and brings stored prompts into today's form.
void prepare_settings(const Traces& traces);

// Temporary files of writes that a kill broke off, in our folders and in those that copies go to, and the
// camera's last preview.
void remove_unfinished_writes();

// Moves the prompt that older versions kept in ai.summary.custom into the list of prompts. True: it moved.
bool migrate_prompts(base::Json& settings);

}  // namespace lib
