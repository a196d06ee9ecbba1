#include "platform/shortcuts.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <glib-unix.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"

namespace platform {

namespace {

constexpr int kHeldCheck = 20;  // ms between looks at a held key

// The browser's names of physical keys, by the keyboard map's names for them; neither depends on the layout.
// Keys of a row are numbered: AD01 is the first letter of the upper row.
constexpr std::pair<const char*, const char*> kRows[] = {
    {"AE", "Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal"},
    {"AD", "KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight"},
    {"AC", "KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote"},
    {"AB", "KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash"},
    {"FK", "F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 F11 F12 F13 F14 F15 F16 F17 F18 F19 F20 F21 F22 F23 F24"},
};
constexpr std::string_view kOthers =
    "TLDE Backquote BKSP Backspace TAB Tab BKSL Backslash CAPS CapsLock RTRN Enter LSGT IntlBackslash "
    "SPCE Space ESC Escape PRSC PrintScreen SCLK ScrollLock PAUS Pause INS Insert DELE Delete "
    "HOME Home END End PGUP PageUp PGDN PageDown UP ArrowUp DOWN ArrowDown LEFT ArrowLeft RGHT ArrowRight "
    "NMLK NumLock KPDV NumpadDivide KPMU NumpadMultiply KPSU NumpadSubtract KPAD NumpadAdd "
    "KPEN NumpadEnter KPDL NumpadDecimal KPEQ NumpadEqual KP0 Numpad0 KP1 Numpad1 KP2 Numpad2 KP3 Numpad3 "
    "KP4 Numpad4 KP5 Numpad5 KP6 Numpad6 KP7 Numpad7 KP8 Numpad8 KP9 Numpad9";

const std::map<std::string, std::string>& key_names() {
    static const auto names = [] {
        std::map<std::string, std::string> made;
        for (const auto& [row, keys] : kRows) {
            int number = 0;
            for (auto key : base::split(keys, " "))
                made[std::string(key)] = fmt::format("{}{:02}", row, ++number);
        }
        auto words = base::split(kOthers, " ");
        for (size_t i = 0; i + 1 < words.size(); i += 2) made[std::string(words[i + 1])] = words[i];
        return made;
    }();
    return names;
}

struct Grab {
    Shortcut shortcut;
    KeyCode key = 0;
    unsigned modifiers = 0;
    bool held = false;
};

// A connection of its own: refused keys are told apart from faults of the windows.
struct Keyboard {
    Display* display = nullptr;
    Window root = 0;
    unsigned num_lock = 0, alt = 0, super = 0;
    std::vector<Grab> grabs;
    std::function<void(const Shortcut&, bool)> handler;
    guint held_check = 0;
};

Keyboard& keyboard() {
    static auto* keyboard = new Keyboard;
    return *keyboard;
}

void report(const Grab& grab, bool pressed) {
    if (auto handler = keyboard().handler) handler(Shortcut(grab.shortcut), pressed);
}

void take_events();  // also after each question to the server: its answer may bring events along

bool is_down(KeyCode key) {
    char keys[32];
    XQueryKeymap(keyboard().display, keys);
    return keys[key / 8] & (1 << (key % 8));
}

// The keyboard is let go right after the press, so that text can be typed into programs while the key is
// held. Its release then goes to them; we look ourselves.
gboolean check_held(gpointer) {
    Keyboard& keys = keyboard();
    std::vector<Grab> released;
    bool any = false;
    for (Grab& grab : keys.grabs) {
        if (!grab.held) continue;
        grab.held = is_down(grab.key);
        any |= grab.held;
        if (!grab.held) released.push_back(grab);
    }
    if (!any) keys.held_check = 0;
    for (const Grab& grab : released) report(grab, false);
    post(take_events);
    return any;
}

// A held key repeats until another is pressed. Its repeats would take the keyboard from text that is being
// typed, and turn into letters once the modifiers are up. This tap comes to us, who still have the keyboard.
void end_repeating() {
    for (bool down : {true, false}) XTestFakeKeyEvent(keyboard().display, native::kNoKey, down, CurrentTime);
}

void on_press(const XKeyEvent& event) {
    Keyboard& keys = keyboard();
    unsigned wanted = event.state & (ShiftMask | ControlMask | keys.alt | keys.super);
    auto grab = std::ranges::find_if(
        keys.grabs, [&](const Grab& one) { return one.key == event.keycode && one.modifiers == wanted; });
    bool ours = grab != keys.grabs.end();
    if (ours && is_down(grab->key)) end_repeating();
    XUngrabKeyboard(keys.display, event.time);
    XFlush(keys.display);
    if (!ours || std::exchange(grab->held, true)) return;
    if (!keys.held_check) keys.held_check = g_timeout_add(kHeldCheck, check_held, nullptr);
    report(*grab, true);
}

void take_events() {
    Display* display = keyboard().display;
    while (XPending(display)) {
        XEvent event;
        XNextEvent(display, &event);
        if (event.type == KeyPress) on_press(event.xkey);
        if (event.type == MappingNotify) XRefreshKeyboardMapping(&event.xmapping);
    }
}

gboolean on_readable(gint, GIOCondition, gpointer) {
    take_events();
    return G_SOURCE_CONTINUE;
}

bool connect() {
    Keyboard& keys = keyboard();
    if (keys.display) return true;
    keys.display = XOpenDisplay(nullptr);
    if (!keys.display) return false;
    keys.root = DefaultRootWindow(keys.display);
    keys.num_lock = XkbKeysymToModifiers(keys.display, XK_Num_Lock);
    keys.alt = XkbKeysymToModifiers(keys.display, XK_Alt_L);
    keys.super = XkbKeysymToModifiers(keys.display, XK_Super_L);
    XkbSetDetectableAutoRepeat(keys.display, True, nullptr);
    g_unix_fd_add(ConnectionNumber(keys.display), G_IO_IN, on_readable, nullptr);
    return true;
}

std::optional<KeyCode> key_code(const std::string& name) {
    auto found = key_names().find(name);
    if (found == key_names().end()) return std::nullopt;
    Display* display = keyboard().display;
    XkbDescPtr map = XkbGetMap(display, 0, XkbUseCoreKbd);
    std::optional<KeyCode> code;
    if (map && XkbGetNames(display, XkbKeyNamesMask, map) == Success)
        for (int key = map->min_key_code; key <= map->max_key_code && !code; ++key)
            if (std::strncmp(map->names->keys[key].name, found->second.c_str(), XkbKeyNameLength) == 0)
                code = static_cast<KeyCode>(key);
    if (map) XkbFreeKeyboard(map, XkbAllComponentsMask, True);
    return code;
}

unsigned modifier_mask(uint32_t modifiers) {
    Keyboard& keys = keyboard();
    return (modifiers & kShift ? ShiftMask : 0) | (modifiers & kControl ? ControlMask : 0) |
           (modifiers & kAlt ? keys.alt : 0) | (modifiers & kSuper ? keys.super : 0);
}

// Locked keys count as modifiers too, so each combination is taken with and without them.
template <class F>
void with_locks(unsigned modifiers, F use) {
    for (unsigned lock :
         {0u, static_cast<unsigned>(LockMask), keyboard().num_lock, LockMask | keyboard().num_lock})
        use(modifiers | lock);
}

void release(const Grab& grab) {
    Keyboard& keys = keyboard();
    with_locks(grab.modifiers, [&](unsigned mask) { XUngrabKey(keys.display, grab.key, mask, keys.root); });
    XFlush(keys.display);
}

bool refused;
int on_refusal(Display*, XErrorEvent*) {
    return refused = true;
}

bool take(const Grab& grab) {
    Keyboard& keys = keyboard();
    XSync(keys.display, False);
    refused = false;
    auto usual = XSetErrorHandler(on_refusal);
    with_locks(grab.modifiers, [&](unsigned mask) {
        XGrabKey(keys.display, grab.key, mask, keys.root, False, GrabModeAsync, GrabModeAsync);
    });
    XSync(keys.display, False);
    XSetErrorHandler(usual);
    if (refused) release(grab);
    return !refused;
}

}  // namespace

void set_shortcut_handler(std::function<void(const Shortcut&, bool)> handler) {
    keyboard().handler = std::move(handler);
}

base::Result<> register_shortcut(const Shortcut& shortcut) {
    if (!connect()) return base::fail("нет доступа к клавиатуре: нужен сеанс X11 или XWayland");
    auto key = key_code(shortcut.key);
    if (!key) return base::fail("на этой клавиатуре нет клавиши {}", shortcut.key);
    Grab grab{shortcut, *key, modifier_mask(shortcut.modifiers)};
    if (!take(grab)) return base::fail("клавиши уже заняты");
    keyboard().grabs.push_back(grab);
    post(take_events);
    return {};
}

void unregister_all_shortcuts() {
    for (const Grab& grab : std::exchange(keyboard().grabs, {})) {
        release(grab);
        if (grab.held) report(grab, false);
    }
}

// By what the keys mean: users put Escape on Caps Lock.
bool escape_is_down() {
    static std::mutex mutex;
    static auto* server = new native::XServer;
    std::lock_guard lock(mutex);
    if (!server->works()) return false;
    xcb_connection_t* x = server->get();
    native::Answer<xcb_query_keymap_reply_t> down(xcb_query_keymap_reply(x, xcb_query_keymap(x), nullptr));
    for (int key = 0; down && key < 256; ++key) {
        if (!(down->keys[key / 8] & (1 << (key % 8)))) continue;
        native::Answer<xcb_get_keyboard_mapping_reply_t> meaning(xcb_get_keyboard_mapping_reply(
            x, xcb_get_keyboard_mapping(x, static_cast<xcb_keycode_t>(key), 1), nullptr));
        if (meaning && meaning->length > 0 && *xcb_get_keyboard_mapping_keysyms(meaning.get()) == XK_Escape)
            return true;
    }
    return false;
}

}  // namespace platform
