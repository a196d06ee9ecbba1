#include "platform/linux/text_cursor.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
#include <gdk/gdk.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <utility>

#include "base/text.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

namespace platform {

namespace {

// Of a window that text was put into.
struct Cursor {
    TextsBefore texts{};
    bool in_terminal = false;
    std::string kinds{};    // of the characters before it, as far as they are known
    std::string earlier{};  // the same when the next text was begun
    bool is_left = false;   // the user has been in other windows since
};
std::map<xcb_window_t, Cursor> cursors;
Time moved = 0;  // see last_move

native::XServer& cursor_server() {
    static auto* server = new native::XServer;
    return *server;
}

// Layouts are switched, windows made to fill the screen, files saved, launchers closed and the sound turned
// up between two dictations: the cursor stays.
bool can_move_cursor(Display* display, size_t key, unsigned held) {
    constexpr size_t kS = 39;            // by its number, which all keyboards share
    constexpr KeySym kDevices = 0x1008;  // in the upper half: volume, brightness, players
    const KeySym meaning = XkbKeycodeToKeysym(display, static_cast<KeyCode>(key), 0, 0);
    return key != native::kNoKey && !(held == ControlMask && key == kS) && !IsModifierKey(meaning) &&
           meaning != XK_Escape && meaning != XK_F11 && meaning >> 16 != kDevices;
}

// Capitals make no difference here.
KeySym meaning_in_layout(Display* display, size_t key, unsigned modifiers) {
    XkbStateRec state;
    XkbGetState(display, XkbUseCoreKbd, &state);
    unsigned used = 0;
    KeySym meaning = NoSymbol;
    XkbLookupKeySym(display, static_cast<KeyCode>(key), XkbBuildCoreState(modifiers, state.group), &used,
                    &meaning);
    return meaning;
}

// The user takes the last text back, types its end anew or pastes one. In a terminal letters may be commands.
int texts_after(Display* display, size_t key, unsigned held, const Cursor& cursor) {
    constexpr size_t kZ = 52, kV = 55;  // in layouts without Latin letters
    if (cursor.in_terminal) return 0;
    const KeySym meaning = meaning_in_layout(display, key, held & ShiftMask);
    auto is_command = [&](KeySym letter, size_t place) {
        return held == ControlMask && (meaning == letter || (key == place && meaning > 0xff));
    };
    if (is_command(XK_z, kZ)) return std::max(cursor.texts.count - 1, 0);
    if (is_command(XK_v, kV)) return cursor.texts.count + 1;
    if (meaning == XK_End) return !(held & ~ControlMask);  // of the line or of all
    return !(held & ControlMask) && base::ends_word(gdk_keyval_to_unicode(static_cast<guint>(meaning)));
}

// Ctrl+B, I and U make what comes bold, slanted or underlined.
bool leaves_cursor(size_t key, unsigned held) {
    constexpr size_t kB = 56, kI = 31, kU = 30;
    return held == ControlMask && (key == kB || key == kI || key == kU);
}

bool sets_apart(Display* display, size_t key, unsigned held) {
    const KeySym meaning = meaning_in_layout(display, key, held & ShiftMask);
    return meaning == XK_Return || meaning == XK_KP_Enter || (meaning == XK_space && !(held & ~ShiftMask));
}

// What stands at the end of a text that nobody knows: a word and its mark.
constexpr const char* kLikely = "aaaaaaaa.";

// What the user types isn't kept.
char kind_of(char32_t character) {
    if (base::is_white_space(character)) return ' ';
    if (base::is_alphabetic(character) || base::is_numeric(character)) return 'a';
    return base::ends_word(character) ? '.' : '(';
}

// A character, or with Ctrl a word or the marks behind it.
void take_back(Cursor& cursor, bool word) {
    std::string& kinds = cursor.kinds;
    while (word && kinds.size() > 1 && kinds.back() == ' ') kinds.pop_back();
    const char kind = kinds.back();
    do kinds.pop_back();
    while (word && kinds.ends_with(kind));
    cursor.texts = {.count = kinds.ends_with('a') || kinds.ends_with('.'), .is_apart = kinds.ends_with(' ')};
}

void follow(Cursor& cursor, Display* display, size_t key, unsigned held) {
    const KeySym meaning = meaning_in_layout(display, key, held & ShiftMask);
    if (meaning == XK_BackSpace && !cursor.kinds.empty() && !cursor.in_terminal)
        return take_back(cursor, held & ControlMask);
    cursor.texts = {.count = texts_after(display, key, held, cursor),
                    .is_apart = sets_apart(display, key, held)};
    const char32_t typed = held & ~ShiftMask ? 0 : gdk_keyval_to_unicode(static_cast<guint>(meaning));
    if (cursor.texts.is_apart || typed > U' ')
        cursor.kinds += cursor.texts.is_apart ? ' ' : kind_of(typed);
    else
        cursor.kinds = cursor.texts.count > 0 ? kLikely : "";
}

}  // namespace

void native::follow_key(Display* display, size_t key, unsigned held, Time time) {
    if (!can_move_cursor(display, key, held)) return;
    if (!leaves_cursor(key, held)) moved = time;
    if (cursors.empty()) return;
    XServer& server = cursor_server();
    if (!server.works()) return cursors.clear();
    for (uint32_t front : server.numbers(server.root(), "_NET_ACTIVE_WINDOW"))
        for (auto& [window, cursor] : cursors)
            if (window != front)
                cursor.is_left = true;
            else if (cursor.in_terminal || !leaves_cursor(key, held))
                follow(cursor, display, key, held);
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
        const bool only_selects = cursor.in_terminal && button == 1;
        if (!pointer || pointer->child != server.top_of(window))
            cursor.is_left = true;
        else if (std::exchange(cursor.is_left, false))
            cursor.texts.is_guess = !only_selects;
        else if (!only_selects)
            cursor = {.in_terminal = cursor.in_terminal};
    }
}

Time native::last_move() {
    return moved;
}

void watch_cursor(uint64_t window, int texts, std::string_view last, bool is_terminal) {
    std::string kinds;
    for (char32_t character : base::to_utf32(last)) kinds += kind_of(character);
    run_on_main_sync([=, end = last.back()] {
        if (!native::catch_up_with_keys()) return;
        Cursor& cursor = cursors[static_cast<xcb_window_t>(window)];
        cursor = {{.count = texts, .end = end}, is_terminal, cursor.earlier + kinds};
    });
}

TextsBefore texts_before_cursor(uint64_t window) {
    auto texts = std::make_shared<std::atomic<TextsBefore>>();
    run_on_main_sync([texts, window] {
        if (!native::catch_up_with_keys()) return;
        auto cursor = cursors.find(static_cast<xcb_window_t>(window));
        if (cursor == cursors.end()) return;
        *texts = cursor->second.texts;
        cursor->second.earlier = cursor->second.kinds;
    });
    return *texts;
}

}  // namespace platform
