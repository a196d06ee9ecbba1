#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/time.h"

// Text for the program that the user works in. From any thread but the main one, which must run: the
// clipboard belongs to it.
namespace platform {

struct FrontWindow {
    uint64_t id = 0;
    int pid = 0;
    std::string kind;        // what the window calls its program: "XTerm"
    bool terminal = false;   // by that name; see also Program::terminal
    bool pastes = true;      // false: an editor with another meaning for Ctrl+V
    bool takes_keys = true;  // false: a Wayland window, which takes pasted text only
};
std::optional<FrontWindow> front_window();  // the one that has the keyboard
// Whether the user has pressed a key or a button in it since then, and it is another program's.
bool works_elsewhere_since(std::chrono::steady_clock::time_point then);
bool is_wayland_session();  // its own windows take pasted text only, and once the user agrees
bool modifiers_held();      // Shift, Ctrl, Alt or Super are down
bool shortcut_is_held();    // one of ours: a Wayland desktop can't paste until it is up
bool must_wait_for_keys();  // for that, or until a menu has closed, say

// Whether text may be put into other programs. Only Wayland desktops have a say in that; they ask the user.
enum class TypingRight { unneeded, given, unasked, refused, impossible };
TypingRight typing_right();
// Takes up again what the user has allowed earlier; else the desktop asks him, but only when it may.
void prepare_typing(bool may_ask);

// False: it holds files, a picture or a document, or its program hasn't told in a second.
bool clipboard_has_only_text();
// All that it holds, by type. When its program takes more than three seconds, nothing, or what came by then.
using ClipboardContents = std::map<std::string, std::string>;
std::optional<ClipboardContents> read_clipboard(bool part_will_do = false);
base::Result<> write_clipboard(std::string_view text);
// For a moment: neither this text nor what comes back gets into the desktop's list of what was copied.
base::Result<> lend_clipboard(std::string_view text);
void restore_clipboard(ClipboardContents contents);  // writes only while it is still ours
uint64_t clipboard_questions();                      // so far, for the text or for its kinds
// Since the last text that was written or lent:
bool clipboard_is_ours();              // nobody has copied anything
std::vector<int> clipboard_readers();  // the processes that have fetched the text, 0 for an unknown one

// What the user has selected last, which terminals paste by keys that mean the clipboard elsewhere. While it
// is lent, it holds this text; the answer is for restore_selection.
std::optional<std::string> lend_selection(std::string_view text);
void restore_selection(std::optional<std::string> text);

// What stands right before the cursor of the window in front; 0 where nobody knows. Where its program doesn't
// tell, it is the last sign that was typed or put there; but in a Wayland window, whose keys nobody sees, not
// for long.
char32_t sign_before_cursor(const FrontWindow& window, const base::Clock& clock = base::steady_clock());
void remember_end(const FrontWindow& window, std::string_view text,  // that has been put there
                  const base::Clock& clock = base::steady_clock());

// False while somebody has grabbed the keyboard, as lock screens, launchers and open menus do: keys would go
// there, whatever window is in front.
bool keyboard_is_free();
// Reaches whatever has the keyboard, as if the user pressed keys. Held modifiers are let go first; any other
// key that the user holds stays down.
base::Result<> press_paste(bool of_selection = false);
// Sends the program in front a message without a meaning and waits until it is through with it.
void wake_front_program();
// Any characters, whatever the keyboard layout; "\n" is Return. Before every few of them and around every
// Return may_go_on is asked; its error ends the typing.
using MayGoOn = std::function<base::Result<>()>;
base::Result<> type_text(std::string_view text, const MayGoOn& may_go_on = {});

}  // namespace platform
