#include "platform/linux/text_cursor.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
#include <gdk/gdk.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>

#include "base/text.h"
#include "platform/linux/accessibility.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

namespace platform {

namespace {

constexpr char32_t kAway = 1U << 31;  // joins a sign when the cursor has gone elsewhere

// Of what the user types no more is kept.
struct Cursor {
    char32_t sign = 0;  // the last one that was typed or put there
    bool in_terminal = false;
    int64_t until = INT64_MAX;  // ms; then nobody knows any more
};

// A window with its process: the number of a closed one is given again.
using Window = std::pair<uint64_t, int>;
std::map<Window, Cursor> cursors;
Window front;  // had the keyboard at the events so far

constexpr int64_t kSoon = 120'000;  // ms

native::XServer& cursor_server() {
    static auto* server = new native::XServer;
    return *server;
}

// Nothing changes by a quotation mark, which may open or close, nor by keys that write nothing.
char32_t last_sign(std::u32string_view text, char32_t before) {
    constexpr std::u32string_view kNone(U"\"'\0\b\x1b\x7f", 6);
    const size_t last = text.find_last_not_of(kNone);
    return last == text.npos ? before : text[last];
}

KeySym meaning_in_layout(Display* display, size_t key, unsigned shift) {
    XkbStateRec state;
    XkbGetState(display, XkbUseCoreKbd, &state);
    unsigned used = 0;
    KeySym meaning = NoSymbol;
    XkbLookupKeySym(display, static_cast<KeyCode>(key),
                    XkbBuildCoreState(shift | state.locked_mods, state.group), &used, &meaning);
    return meaning;
}

}  // namespace

// Other commands leave it where it is.
void native::follow_key(Display* display, size_t key, unsigned held) {
    constexpr size_t kA = 38, kV = 55;  // select all, paste; by their numbers, which all keyboards share
    constexpr char32_t kWord = U'a';
    if (held & ~(ShiftMask | ControlMask)) return;  // commands of the desktop, as Alt+Tab
    const KeySym meaning = meaning_in_layout(display, key, held & ShiftMask);
    const char32_t typed = meaning == XK_KP_Enter       ? U'\r'
                           : meaning == XK_ISO_Left_Tab ? U'\t'
                                                        : gdk_keyval_to_unicode(static_cast<guint>(meaning));
    char32_t& sign = cursors[front].sign;
    if (meaning == XK_End && !(held & ShiftMask)) {
        // Behind a word, unless a line was begun there: here, or with Ctrl at the end of the text.
        const char32_t last = held ? sign & ~kAway : sign;
        sign = last == U'\r' || last == U'\n' ? last : kWord;
    } else if (IsCursorKey(meaning))
        sign |= kAway;
    else if (held & ControlMask && typed >= U' ')
        sign = key == kA ? 0 : key == kV ? kWord : sign;
    else if (typed == U'\b' && base::is_white_space(sign) && !(held & ControlMask && sign == U' '))
        sign = kWord;  // the space mostly stood behind one; Ctrl takes that along, up to the space before it
    else
        sign = last_sign({&typed, 1}, sign);
}

// One that comes back from another window mostly goes on where the text ended; in a terminal it only selects.
void native::follow_click() {
    XServer& server = cursor_server();
    Cursor& cursor = cursors[front];
    if (!server.works() || cursor.in_terminal) return;
    const Answer<xcb_query_pointer_reply_t> pointer(
        xcb_query_pointer_reply(server.get(), xcb_query_pointer(server.get(), server.root()), nullptr));
    if (pointer && pointer->child == server.top_of(static_cast<xcb_window_t>(front.first)))
        cursor.sign |= kAway;
}

void native::follow_front() {
    XServer& server = cursor_server();
    if (!server.works()) return;
    const auto active = server.numbers(server.root(), "_NET_ACTIVE_WINDOW");
    front = active.empty() ? Window() : Window(active[0], server.process_of(active[0]));
}

char32_t sign_before_cursor(const FrontWindow& window, const base::Clock& clock) {
    wake_front_program();
    if (auto told = native::text_before_cursor(3)) return last_sign(base::to_utf32(*told), U'\n');
    auto known = std::make_shared<std::atomic<char32_t>>(0);
    run_on_main_sync([=, now = clock.millis()] {
        native::catch_up_with_keys();
        const Cursor& cursor = cursors[{window.id, window.pid}];
        if (now < cursor.until && !(cursor.sign & kAway)) *known = cursor.sign;
    });
    return *known;
}

void remember_end(const FrontWindow& window, std::string_view text, const base::Clock& clock) {
    run_on_main_sync([=, now = clock.millis(), text = base::to_utf32(text)] {
        native::catch_up_with_keys();  // ours among them
        Cursor& cursor = cursors[{window.id, window.pid}];
        cursor.sign = last_sign(text, cursor.sign);
        cursor.in_terminal = window.terminal;
        if (!window.takes_keys) cursor.until = now + kSoon;
    });
}

}  // namespace platform
