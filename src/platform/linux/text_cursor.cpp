#include "platform/linux/text_cursor.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
#include <gdk/gdk.h>

#include <algorithm>
#include <future>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "base/text.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

namespace platform {

namespace {

// What the user types isn't kept.
char kind_of(char32_t character) {
    if (character < 0x80 && std::string_view("\n.,:;!?\"'").contains(static_cast<char>(character)))
        return static_cast<char>(character);
    if (base::is_white_space(character)) return ' ';
    if (base::is_alphabetic(character) || base::is_numeric(character)) return 'a';
    return base::ends_word(character) ? ')' : '(';
}

// Ctrl takes a word at once. In Firefox the marks behind it go along, elsewhere they are a word of their own.
enum class Unit { character, word, word_with_marks };

void remove_last(std::string& characters, Unit unit) {
    const bool word = unit != Unit::character;
    while (word && characters.size() > 1 && characters.back() == ' ') characters.pop_back();
    const size_t end = characters.find_last_not_of(".,:;!?)");
    if (unit == Unit::word_with_marks && end != characters.npos && characters[end] == 'a')
        characters.resize(end + 1);
    const bool is_letter = characters.back() == 'a';
    do characters.pop_back();
    while (word && !characters.empty() && characters.back() != ' ' &&
           (characters.back() == 'a') == is_letter);
}

// What text_before_cursor tells, and where in it each text begins.
struct Known {
    std::string characters;
    std::vector<size_t> texts;
    size_t selected = 0;  // of the last characters

    // With Shift and Left, so that it goes or the next text takes its place.
    void select(Unit unit) {
        std::string rest = characters.substr(0, characters.size() - selected);
        if (!rest.empty()) remove_last(rest, unit);
        selected = characters.size() - rest.size();
    }
    bool remove_selected() {
        characters.resize(characters.size() - selected);
        return std::exchange(selected, 0) > 0;
    }
    void add(std::u32string_view text) {
        remove_selected();
        texts.push_back(characters.size());
        for (char32_t character : text)
            if (character != U'\b')
                characters += kind_of(character);
            else if (!characters.empty())
                characters.pop_back();
    }
    void undo() {
        const size_t start = texts.empty() ? 0 : texts.back();
        characters.resize(std::min(start, characters.size()));
        if (!texts.empty()) texts.pop_back();
        // Where a mark seems to be the end now, a program that undoes in other steps may have a letter, which
        // must not be taken back in its place.
        if (!characters.empty() && std::string_view(".,:;!?").contains(characters.back()))
            characters.back() = ')';
    }
};

// The end of a text that nobody knows: a word, maybe with a mark, which isn't taken back.
constexpr std::u32string_view kLikely = U"aaaaaaaa)";

// Of a window that text was put into.
struct Cursor {
    int pid = 0;
    bool in_terminal = false;
    Unit word = Unit::word;
    Known before{};
    Known earlier{};  // the same when the next text was begun
};
std::map<xcb_window_t, Cursor> cursors;
uint32_t front = 0;  // the window that had the keyboard at the events so far
Time moved = 0;      // see last_move

struct {
    size_t key = 0;
    unsigned held = 0;
    Time since = 0;
} last_key;

native::XServer& cursor_server() {
    static auto* server = new native::XServer;
    return *server;
}

// Layouts are switched, windows made to fill the screen, files saved, launchers closed and the sound turned
// up between two dictations, and the screen is photographed: the cursor stays.
bool can_move_cursor(Display* display, size_t key, unsigned held) {
    constexpr size_t kS = 39;            // by its number, which all keyboards share
    constexpr KeySym kDevices = 0x1008;  // in the upper half: volume, brightness, players
    const KeySym meaning = XkbKeycodeToKeysym(display, static_cast<KeyCode>(key), 0, 0);
    return key != native::kNoKey && !(held == ControlMask && key == kS) && !IsModifierKey(meaning) &&
           meaning != XK_Escape && meaning != XK_F11 && meaning != XK_Print && meaning >> 16 != kDevices;
}

// Capitals make no difference here, but the keypad's digits are keys that move the cursor without Num Lock.
KeySym meaning_in_layout(Display* display, size_t key, unsigned modifiers) {
    XkbStateRec state;
    XkbGetState(display, XkbUseCoreKbd, &state);
    unsigned used = 0;
    KeySym meaning = NoSymbol;
    modifiers |= state.locked_mods & ~LockMask;
    XkbLookupKeySym(display, static_cast<KeyCode>(key), XkbBuildCoreState(modifiers, state.group), &used,
                    &meaning);
    return meaning;
}

// Ctrl+B, I and U make what comes bold, slanted or underlined.
bool leaves_cursor(size_t key, unsigned held) {
    constexpr size_t kB = 56, kI = 31, kU = 30;
    return held == ControlMask && (key == kB || key == kI || key == kU);
}

void follow(Cursor& cursor, Display* display, size_t key, unsigned held) {
    constexpr size_t kZ = 52, kV = 55;  // in layouts without Latin letters
    const KeySym meaning = meaning_in_layout(display, key, held & ShiftMask);
    auto is_command = [&](KeySym letter, size_t place) {
        return held == ControlMask && (meaning == letter || (key == place && meaning > 0xff));
    };
    const bool begins_line = meaning == XK_Return || meaning == XK_KP_Enter;
    const char32_t typed = held & ~ShiftMask ? 0 : gdk_keyval_to_unicode(static_cast<guint>(meaning));
    const Unit unit = held & ControlMask ? cursor.word : Unit::character;
    Known& before = cursor.before;
    if (meaning == XK_Left && held & ShiftMask && !cursor.in_terminal) return before.select(unit);
    const bool had_selected = before.remove_selected();
    if (had_selected && (meaning == XK_BackSpace || meaning == XK_Delete)) return;
    if (begins_line || (cursor.in_terminal && typed == U' '))
        before.characters += '\n';
    else if (cursor.in_terminal)  // letters may be commands
        before = {};
    else if (meaning == XK_BackSpace && !before.characters.empty())
        remove_last(before.characters, unit);
    else if (is_command(XK_z, kZ))
        before.undo();
    else if (is_command(XK_v, kV))
        before.add(kLikely);
    else if (meaning == XK_Delete)  // what is behind it
        return;
    else if (typed >= U' ')
        before.characters += kind_of(typed);
    else
        before = {};
    if (meaning == XK_End && !cursor.in_terminal) before.add(kLikely);  // of the line or, with Ctrl, of all
    if (meaning == XK_End && held & ShiftMask) before.selected = before.characters.size();
}

// Of the window in front; null when the key leaves it where it is.
Cursor* cursor_for(Display* display, size_t key, unsigned held) {
    const auto found = cursors.find(front);
    const bool is_moved = found != cursors.end() && can_move_cursor(display, key, held) &&
                          (found->second.in_terminal || !leaves_cursor(key, held));
    return is_moved ? &found->second : nullptr;
}

}  // namespace

void native::follow_key(Display* display, size_t key, unsigned held, Time time) {
    last_key = {key, held, time};
    if (can_move_cursor(display, key, held) && !leaves_cursor(key, held)) moved = time;
    if (Cursor* cursor = cursor_for(display, key, held)) follow(*cursor, display, key, held);
}

// The server tells nobody how often a held key repeats.
void native::follow_release(Display* display, size_t key, Time time) {
    if (key != last_key.key) return;
    const auto [number, held, since] = std::exchange(last_key, {});
    Cursor* cursor = cursor_for(display, number, held);
    unsigned delay = 0, interval = 0;
    if (!cursor || !XkbGetAutoRepeatRate(display, XkbUseCoreKbd, &delay, &interval)) return;
    const uint32_t down = static_cast<uint32_t>(time) - static_cast<uint32_t>(since);
    for (uint64_t repeat = delay; repeat < down; repeat += std::max(1u, interval))
        follow(*cursor, display, number, held);
}

void native::follow_front() {
    XServer& server = cursor_server();
    const auto active =
        server.works() ? server.numbers(server.root(), "_NET_ACTIVE_WINDOW") : std::vector<uint32_t>();
    front = active.empty() ? 0 : active[0];
}

// In a terminal the first button only selects. A click that comes back from another window mostly goes on
// where the text ended.
void native::follow_click(size_t button, Time time) {
    moved = time;
    if (cursors.empty()) return;
    XServer& server = cursor_server();
    if (!server.works()) return cursors.clear();
    const Answer<xcb_query_pointer_reply_t> pointer(
        xcb_query_pointer_reply(server.get(), xcb_query_pointer(server.get(), server.root()), nullptr));
    std::erase_if(cursors, [&](const auto& window) { return server.top_of(window.first) == 0; });
    for (auto& [window, cursor] : cursors) {
        if (!pointer || pointer->child != server.top_of(window)) continue;
        if (cursor.in_terminal && button == 1) continue;
        const Known before = std::exchange(cursor.before, {});
        if (window != front && !before.characters.empty())
            cursor.before.add(std::string_view(" \n").contains(before.characters.back()) ? U"\n" : kLikely);
    }
}

Time native::last_move() {
    return moved;
}

std::string text_before_cursor(uint64_t window, int pid) {
    auto known = std::make_shared<std::promise<std::string>>();
    auto answer = known->get_future();
    const bool asked = run_on_main_sync([=] {
        const bool works = native::catch_up_with_keys();
        Cursor& cursor = cursors[static_cast<xcb_window_t>(window)];
        if (!works || cursor.pid != pid) cursor = {.pid = pid};
        cursor.earlier = cursor.before;
        Known before = cursor.before;
        before.remove_selected();
        known->set_value(before.characters);
    });
    return asked ? answer.get() : "";
}

void watch_cursor(uint64_t window, std::string_view text, bool is_terminal) {
    run_on_main_sync([=, text = base::to_utf32(text)] {
        if (!native::catch_up_with_keys()) return;
        Cursor& cursor = cursors[static_cast<xcb_window_t>(window)];
        cursor.in_terminal = is_terminal;
        const bool is_firefox =
            cursor_server().text(static_cast<xcb_window_t>(window), "WM_CLASS").starts_with("Navigator");
        cursor.word = is_firefox ? Unit::word_with_marks : Unit::word;
        cursor.before = cursor.earlier;
        cursor.before.add(text);
    });
}

}  // namespace platform
