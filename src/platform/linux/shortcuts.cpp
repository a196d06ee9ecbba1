#include "platform/shortcuts.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/keysym.h>
#include <glib-unix.h>

#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/main_loop.h"

namespace platform {

namespace {

constexpr int kHeldCheck = 20;  // ms between looks at a held key

// The browser's names of physical keys and the keyboard map's; letters don't depend on the layout.
const std::unordered_map<std::string_view, const char*>& key_names() {
    static const auto* names = new std::unordered_map<std::string_view, const char*>{
        {"Backquote", "TLDE"}, {"Digit1", "AE01"}, {"Digit2", "AE02"}, {"Digit3", "AE03"}, {"Digit4", "AE04"},
        {"Digit5", "AE05"}, {"Digit6", "AE06"}, {"Digit7", "AE07"}, {"Digit8", "AE08"}, {"Digit9", "AE09"},
        {"Digit0", "AE10"}, {"Minus", "AE11"}, {"Equal", "AE12"}, {"Backspace", "BKSP"},
        {"Tab", "TAB"}, {"KeyQ", "AD01"}, {"KeyW", "AD02"}, {"KeyE", "AD03"}, {"KeyR", "AD04"}, {"KeyT", "AD05"},
        {"KeyY", "AD06"}, {"KeyU", "AD07"}, {"KeyI", "AD08"}, {"KeyO", "AD09"}, {"KeyP", "AD10"},
        {"BracketLeft", "AD11"}, {"BracketRight", "AD12"}, {"Backslash", "BKSL"},
        {"CapsLock", "CAPS"}, {"KeyA", "AC01"}, {"KeyS", "AC02"}, {"KeyD", "AC03"}, {"KeyF", "AC04"}, {"KeyG", "AC05"},
        {"KeyH", "AC06"}, {"KeyJ", "AC07"}, {"KeyK", "AC08"}, {"KeyL", "AC09"}, {"Semicolon", "AC10"},
        {"Quote", "AC11"}, {"Enter", "RTRN"}, {"IntlBackslash", "LSGT"},
        {"KeyZ", "AB01"}, {"KeyX", "AB02"}, {"KeyC", "AB03"}, {"KeyV", "AB04"}, {"KeyB", "AB05"}, {"KeyN", "AB06"},
        {"KeyM", "AB07"}, {"Comma", "AB08"}, {"Period", "AB09"}, {"Slash", "AB10"}, {"Space", "SPCE"},
        {"Escape", "ESC"}, {"PrintScreen", "PRSC"}, {"ScrollLock", "SCLK"}, {"Pause", "PAUS"},
        {"Insert", "INS"}, {"Delete", "DELE"}, {"Home", "HOME"}, {"End", "END"}, {"PageUp", "PGUP"},
        {"PageDown", "PGDN"}, {"ArrowUp", "UP"}, {"ArrowDown", "DOWN"}, {"ArrowLeft", "LEFT"}, {"ArrowRight", "RGHT"},
        {"NumLock", "NMLK"}, {"NumpadDivide", "KPDV"}, {"NumpadMultiply", "KPMU"}, {"NumpadSubtract", "KPSU"},
        {"NumpadAdd", "KPAD"}, {"NumpadEnter", "KPEN"}, {"NumpadDecimal", "KPDL"}, {"NumpadEqual", "KPEQ"},
        {"Numpad0", "KP0"}, {"Numpad1", "KP1"}, {"Numpad2", "KP2"}, {"Numpad3", "KP3"}, {"Numpad4", "KP4"},
        {"Numpad5", "KP5"}, {"Numpad6", "KP6"}, {"Numpad7", "KP7"}, {"Numpad8", "KP8"}, {"Numpad9", "KP9"},
        {"F1", "FK01"}, {"F2", "FK02"}, {"F3", "FK03"}, {"F4", "FK04"}, {"F5", "FK05"}, {"F6", "FK06"}, {"F7", "FK07"},
        {"F8", "FK08"}, {"F9", "FK09"}, {"F10", "FK10"}, {"F11", "FK11"}, {"F12", "FK12"}, {"F13", "FK13"},
        {"F14", "FK14"}, {"F15", "FK15"}, {"F16", "FK16"}, {"F17", "FK17"}, {"F18", "FK18"}, {"F19", "FK19"},
        {"F20", "FK20"}, {"F21", "FK21"}, {"F22", "FK22"}, {"F23", "FK23"}, {"F24", "FK24"}};
    return *names;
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

// The keyboard is let go right after the press, so that text can be typed into programs while the key is held.
// Its release then goes to them; we look ourselves.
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

void on_press(const XKeyEvent& event) {
    Keyboard& keys = keyboard();
    XUngrabKeyboard(keys.display, event.time);
    XFlush(keys.display);
    unsigned wanted = event.state & (ShiftMask | ControlMask | keys.alt | keys.super);
    for (Grab& grab : keys.grabs) {
        if (grab.key != event.keycode || grab.modifiers != wanted) continue;
        if (std::exchange(grab.held, true)) return;  // repeats while it is held
        if (!keys.held_check) keys.held_check = g_timeout_add(kHeldCheck, check_held, nullptr);
        return report(grab, true);
    }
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
            if (std::strncmp(map->names->keys[key].name, found->second, XkbKeyNameLength) == 0)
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
    for (unsigned lock : {0u, static_cast<unsigned>(LockMask), keyboard().num_lock, LockMask | keyboard().num_lock})
        use(modifiers | lock);
}

void release(const Grab& grab) {
    Keyboard& keys = keyboard();
    with_locks(grab.modifiers, [&](unsigned mask) { XUngrabKey(keys.display, grab.key, mask, keys.root); });
    XFlush(keys.display);
}

bool refused;
int on_refusal(Display*, XErrorEvent*) { return refused = true; }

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

void set_shortcut_handler(std::function<void(const Shortcut&, bool)> handler) { keyboard().handler = std::move(handler); }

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

}  // namespace platform
