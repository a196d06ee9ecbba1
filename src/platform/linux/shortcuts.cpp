#include "platform/shortcuts.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <glib-unix.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/time.h"
#include "platform/linux/portal_shortcuts.h"
#include "platform/linux/text_cursor.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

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
    // Where Ctrl+Shift switches the layout, the second of the two keys means that and is no modifier: the
    // server reports one of them. While both are down, the key is held with what it reports, too.
    std::optional<unsigned> reported{};
    bool held = false;
};

// A connection of its own: refused keys are told apart from faults of the windows.
struct Keyboard {
    Display* display = nullptr;
    Window root = 0;
    Atom front = 0;  // tells which window has the keyboard
    unsigned num_lock = 0, alt = 0, super = 0;
    int input_events = 0;                       // the number of the extension that tells of all keys
    std::array<unsigned, 256> modifier_keys{};  // what each key is on the keyboard, whatever it does
    std::bitset<256> down{};                    // of these, by the events so far
    unsigned latched = 0;                       // those that sticky keys keep for the next key
    std::array<Time, 256> released{};           // when each key was last let go; 0: it has been pressed since
    std::vector<Grab> grabs;
    ShortcutHandler handler;
    guint held_check = 0;
};

Keyboard& keyboard() {
    static auto* keyboard = new Keyboard;
    return *keyboard;
}

void report(const Grab& grab, bool pressed, int ago = 0) {
    if (auto handler = keyboard().handler) handler(Shortcut(grab.shortcut), pressed, ago);
}

void take_events();  // also after each question to the server: its answer may bring events along

unsigned shortcut_modifiers() {
    return ShiftMask | ControlMask | keyboard().alt | keyboard().super;
}

bool is_down(KeyCode key) {
    char keys[32];
    XQueryKeymap(keyboard().display, keys);
    return keys[key / 8] & (1 << (key % 8));
}

// We may be late to look, and a short press isn't a long one. The server's clock is the system's, cut short.
int since(Time released) {
    constexpr uint32_t kLongest = 60'000;
    const uint32_t ago = static_cast<uint32_t>(base::steady_millis()) - static_cast<uint32_t>(released);
    return released != 0 && ago < kLongest ? static_cast<int>(ago) : 0;
}

// The keyboard is let go right after the press, so that text can be typed into programs while the key is
// held. Its release then goes to them; we look ourselves.
gboolean check_held(gpointer) {
    take_events();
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
    for (const Grab& grab : released) report(grab, false, since(keys.released[grab.key]));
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
    unsigned modifiers = event.state & shortcut_modifiers();
    auto find = [&](auto has_modifiers) {
        return std::ranges::find_if(
            keys.grabs, [&](const Grab& one) { return one.key == event.keycode && has_modifiers(one); });
    };
    auto grab = find([&](const Grab& one) { return one.reported == modifiers; });
    if (grab == keys.grabs.end()) grab = find([&](const Grab& one) { return one.modifiers == modifiers; });
    bool ours = grab != keys.grabs.end();
    if (ours && is_down(grab->key)) end_repeating();
    XUngrabKeyboard(keys.display, event.time);
    XFlush(keys.display);
    if (!ours || std::exchange(grab->held, true)) return;
    if (!keys.held_check) keys.held_check = g_timeout_add(kHeldCheck, check_held, nullptr);
    report(*grab, true);
}

void find_modifier_keys() {
    Keyboard& keys = keyboard();
    keys.modifier_keys = {};
    XModifierKeymap* map = XGetModifierMapping(keys.display);
    for (int modifier = 0; map && modifier < 8; ++modifier)
        for (int i = 0; i < map->max_keypermod; ++i)
            if (KeyCode key = map->modifiermap[modifier * map->max_keypermod + i])
                keys.modifier_keys[key] |= (1u << modifier) & shortcut_modifiers();
    if (map) XFreeModifiermap(map);
}

unsigned held_modifiers() {
    Keyboard& keys = keyboard();
    char down[32];
    XQueryKeymap(keys.display, down);
    unsigned held = 0;
    for (size_t key = 0; key < keys.modifier_keys.size(); ++key)
        if (down[key / 8] & (1 << (key % 8))) held |= keys.modifier_keys[key];
    return held;
}

unsigned modifiers_so_far() {
    Keyboard& keys = keyboard();
    unsigned held = keys.latched;
    for (size_t one = 0; one < keys.down.size(); ++one)
        if (keys.down[one]) held |= keys.modifier_keys[one];
    return held;
}

void follow_modifiers();

void on_any_input(XGenericEventCookie& event) {
    constexpr size_t kLastButton = 3;  // the next ones are the wheel
    Keyboard& keys = keyboard();
    if (event.extension != keys.input_events || !XGetEventData(keys.display, &event)) return;
    auto key = static_cast<size_t>(static_cast<XIRawEvent*>(event.data)->detail);
    const Time time = static_cast<XIRawEvent*>(event.data)->time;
    XFreeEventData(keys.display, &event);
    if (event.evtype != XI_RawButtonPress && key < keys.released.size())
        keys.released[key] = event.evtype == XI_RawKeyRelease ? time : 0;
    if (event.evtype == XI_RawButtonPress) {
        if (key <= kLastButton) native::follow_click();
    } else if (key < keys.modifier_keys.size() && keys.modifier_keys[key]) {
        keys.down[key] = event.evtype == XI_RawKeyPress;
        follow_modifiers();
    } else if (event.evtype == XI_RawKeyPress) {
        const unsigned held = modifiers_so_far();
        const bool is_ours = std::ranges::any_of(
            keys.grabs, [&](const Grab& grab) { return grab.key == key && grab.modifiers == held; });
        if (!is_ours) native::follow_key(keys.display, key, held);
        keys.latched = 0;
    }
}

void take_events() {
    Display* display = keyboard().display;
    while (XPending(display)) {
        XEvent event;
        XNextEvent(display, &event);
        if (event.type == KeyPress) on_press(event.xkey);
        if (event.type == GenericEvent) on_any_input(event.xcookie);
        if (event.type == PropertyNotify && event.xproperty.atom == keyboard().front) native::follow_front();
        if (event.type != MappingNotify) continue;
        XRefreshKeyboardMapping(&event.xmapping);
        find_modifier_keys();
    }
}

gboolean on_readable(gint, GIOCondition, gpointer) {
    take_events();
    return G_SOURCE_CONTINUE;
}

void listen_to_all_input() {
    Keyboard& keys = keyboard();
    int event, error, major = 2, minor = 2;
    if (!XQueryExtension(keys.display, "XInputExtension", &keys.input_events, &event, &error) ||
        XIQueryVersion(keys.display, &major, &minor) != Success)
        return;
    std::array<unsigned char, XIMaskLen(XI_LASTEVENT)> wanted{};
    for (int kind : {XI_RawKeyPress, XI_RawKeyRelease, XI_RawButtonPress}) XISetMask(wanted.data(), kind);
    XIEventMask mask{XIAllMasterDevices, static_cast<int>(wanted.size()), wanted.data()};
    XISelectEvents(keys.display, keys.root, &mask, 1);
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
    find_modifier_keys();
    listen_to_all_input();
    keys.front = XInternAtom(keys.display, "_NET_ACTIVE_WINDOW", False);
    XSelectInput(keys.display, keys.root, PropertyChangeMask);
    native::follow_front();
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

void release(KeyCode key, unsigned modifiers) {
    Keyboard& keys = keyboard();
    with_locks(modifiers, [&](unsigned mask) { XUngrabKey(keys.display, key, mask, keys.root); });
    XFlush(keys.display);
}

bool refused;
int on_refusal(Display*, XErrorEvent*) {
    return refused = true;
}

bool take(KeyCode key, unsigned modifiers) {
    Keyboard& keys = keyboard();
    XSync(keys.display, False);
    refused = false;
    auto usual = XSetErrorHandler(on_refusal);
    with_locks(modifiers, [&](unsigned mask) {
        XGrabKey(keys.display, key, mask, keys.root, False, GrabModeAsync, GrabModeAsync);
    });
    XSync(keys.display, False);
    XSetErrorHandler(usual);
    if (refused) release(key, modifiers);
    return !refused;
}

void follow_modifiers() {
    Keyboard& keys = keyboard();
    const unsigned held = held_modifiers();
    XkbStateRec state;
    XkbGetState(keys.display, XkbUseCoreKbd, &state);
    keys.latched = state.latched_mods & shortcut_modifiers();
    unsigned reported = state.mods & shortcut_modifiers();
    for (Grab& grab : keys.grabs) {
        std::optional<unsigned> wanted;
        if (held == grab.modifiers && held != reported) wanted = reported;
        if (wanted == grab.reported) continue;
        auto is_of_another = [&](unsigned modifiers) {
            return std::ranges::any_of(keys.grabs, [&](const Grab& one) {
                return one.key == grab.key && one.modifiers == modifiers;
            });
        };
        if (grab.reported && !is_of_another(*grab.reported)) release(grab.key, *grab.reported);
        grab.reported = wanted;
        if (wanted && !is_of_another(*wanted)) take(grab.key, *wanted);
    }
}

}  // namespace

void set_shortcut_handler(ShortcutHandler handler) {
    keyboard().handler = std::move(handler);
}

base::Result<> register_shortcut(const Shortcut& shortcut, const std::string& title) {
    if (native::portal_holds_shortcuts()) {
        native::hold_by_portal(shortcut, title, keyboard().handler);
        return {};
    }
    if (!connect()) return base::fail("нет доступа к клавиатуре: нужен сеанс X11 или XWayland");
    auto key = key_code(shortcut.key);
    if (!key) return base::fail("на этой клавиатуре нет клавиши {}", shortcut.key);
    Grab grab{shortcut, *key, modifier_mask(shortcut.modifiers)};
    if (!take(grab.key, grab.modifiers)) return base::fail_as(base::ErrorKind::busy, "клавиши уже заняты");
    keyboard().grabs.push_back(grab);
    post(take_events);
    return {};
}

void prepare_shortcuts() {
    (void)native::portal_holds_shortcuts();
}

std::string shortcut_remark(const Shortcut& shortcut) {
    if (!is_wayland_session()) return {};
    if (switch_the_layout(shortcut.modifiers))
        return "Не сработает: эти клавиши переключают раскладку. Назначьте другую комбинацию.";
    if (native::portal_holds_shortcuts()) return native::portal_shortcut_remark(shortcut);
    return "Слышна только в окнах X11: у рабочего стола нет портала GlobalShortcuts. Он есть в GNOME 48 и "
           "KDE "
           "Plasma 6.";
}

void unregister_all_shortcuts() {
    if (native::portal_holds_shortcuts()) return native::release_portal_shortcuts();
    for (const Grab& grab : std::exchange(keyboard().grabs, {})) {
        release(grab.key, grab.modifiers);
        if (grab.reported) release(grab.key, *grab.reported);
        if (grab.held) report(grab, false);
    }
}

bool native::catch_up_with_keys() {
    if (!connect()) return false;
    XSync(keyboard().display, False);
    take_events();
    return true;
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
