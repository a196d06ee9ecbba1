#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// Text for the program that the user works in. From any thread but the main one, which must run: the
// clipboard belongs to it.
namespace platform {

std::optional<int> front_process();  // whose window has the keyboard
bool modifiers_held();               // Shift, Ctrl, Alt or Super are down

struct Clipboard {
    std::optional<std::string> text;
    bool only_text = true;  // false: writing the text back would lose files, a picture or formats
};
Clipboard read_clipboard();  // waits up to a second for the program that holds it
base::Result<> write_clipboard(std::string_view text);
bool clipboard_is_ours();  // nobody has copied anything since write_clipboard

// Both reach whatever has the keyboard, as if the user pressed keys; held modifiers are let go first.
base::Result<> press_paste();  // terminals take it for something else, see Program::terminal
base::Result<> type_text(
    std::string_view text);  // any characters, whatever the keyboard layout; "\n" is Return

}  // namespace platform
