#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

// Puts text into the program that the user works in, as if pasted or typed there. Never on the main thread.
namespace inject {

struct Target {
    int pid = 0;
    uint64_t window = 0;
    std::string name;  // for the user
    std::string id;    // for its icon
    bool terminal = false;
    bool pastes = true;  // by the usual keys
};

// The window that has the keyboard now, or why there is none that could take text.
base::Result<Target> front_target();

// Pastes, and gives the clipboard back what it held. Types instead where that was more than text, and into
// programs that don't paste by the usual keys; but never into a Wayland window, and lines into editors only.
// An error when the target hasn't got the keyboard, loses it on the way or doesn't take the text.
base::Result<> insert_text(std::string_view text, const Target& target);

// The same, set off by a space from a word that stands right before the cursor.
base::Result<> insert_dictation(std::string_view text, const Target& target);

}  // namespace inject
