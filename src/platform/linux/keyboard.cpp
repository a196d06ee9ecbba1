// Keys pressed for the user.
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <gdk/gdk.h>

#include <algorithm>
#include <bitset>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "platform/linux/portal_keys.h"
#include "platform/linux/x11.h"
#include "platform/typing.h"

namespace platform {

namespace {

constexpr size_t kAtOnce = 24;  // characters between pauses, so that slow programs keep up
constexpr int kPause = 4, kSettle = 300, kLongestWait = 10'000;  // ms
constexpr unsigned kHeld = ShiftMask | ControlMask | Mod1Mask | Mod4Mask;
constexpr const char* kNoRoom = "на клавиатуре не осталось места для знаков этого текста";
constexpr const char* kNoKeys = "вставка текста в программы требует сеанса X11 или XWayland";
constexpr const char* kNoAnswer = "программа не отвечает";

// The program that the keys go to. It looks their meaning up when it gets to them, however late.
class Reader {
public:
    // Waits until it has got through all that was sent to it so far. False: it hangs.
    bool catch_up() {
        auto window = front_window();
        if (!window || !window->takes_keys) return true;
        auto id = static_cast<xcb_window_t>(window->id);
        if (!knows_pings(id)) return falls_asleep(window->pid);
        // Twice: a program may hear of a new keyboard map over a second connection, a turn later.
        return answers_ping(id) && answers_ping(id);
    }
    void wake() {
        auto window = front_window();
        if (!window || !window->takes_keys) return;
        auto id = static_cast<xcb_window_t>(window->id);
        if (knows_pings(id)) answers_ping(id);
    }

private:
    bool knows_pings(xcb_window_t window) {
        return std::ranges::count(server_.numbers(window, "WM_PROTOCOLS"), server_.atom("_NET_WM_PING")) > 0;
    }

    bool answers_ping(xcb_window_t window) {
        xcb_connection_t* x = server_.get();
        // The answer goes to the root window; Qt sends it under another mask than the rules for managers say.
        const uint32_t mask = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_change_window_attributes(x, server_.root(), XCB_CW_EVENT_MASK, &mask);
        xcb_client_message_event_t ping{};
        ping.response_type = XCB_CLIENT_MESSAGE;
        ping.format = 32;
        ping.window = ping.data.data32[2] = window;
        ping.type = server_.atom("WM_PROTOCOLS");
        ping.data.data32[0] = server_.atom("_NET_WM_PING");
        ping.data.data32[1] = ++pings_;
        xcb_send_event(x, false, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&ping));
        xcb_flush(x);
        for (int64_t end = base::steady_millis() + kLongestWait; base::steady_millis() < end;) {
            native::Answer<xcb_generic_event_t> event(xcb_poll_for_event(x));
            if (!event) {
                if (!server_.is_shown(window)) return true;
                base::sleep_ms(1);
            } else if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE) {
                const uint32_t* answer =
                    reinterpret_cast<xcb_client_message_event_t*>(event.get())->data.data32;
                if (std::equal(answer, answer + 3, ping.data.data32)) return true;
            }
        }
        return false;
    }

    // One that can't be asked is through when it has had nothing to do for a while.
    bool falls_asleep(int pid) {
        constexpr int kLook = 10, kLooks = 8;
        base::sleep_ms(kSettle - kLook * kLooks);
        int asleep = 0;
        for (int waited = 0; asleep < kLooks && waited < kLongestWait; waited += kLook) {
            base::sleep_ms(kLook);
            server_.is_shown(server_.root());  // it isn't the display that it waits for
            std::string stat = base::read_file(fmt::format("/proc/{}/stat", pid)).value_or(") S ");
            asleep = stat.substr(stat.rfind(')')).starts_with(") S ") ? asleep + 1 : 0;
        }
        return asleep == kLooks;
    }

    native::XServer server_;
    uint32_t pings_ = 0;
};

struct Key {
    KeyCode code = 0;
    bool shift = false;
    bool operator==(const Key&) const = default;
};
using Keys = std::map<char32_t, Key>;

KeySym symbol_of(char32_t character) {
    return character == '\n' ? XK_Return : character == '\t' ? XK_Tab : gdk_unicode_to_keyval(character);
}

char32_t character_of(KeySym symbol) {
    if (symbol == XK_Return) return '\n';
    bool keypad = symbol >= XK_KP_Space && symbol <= XK_KP_Equal;  // depends on NumLock
    return keypad || symbol == XK_Linefeed ? 0 : gdk_keyval_to_unicode(static_cast<guint>(symbol));
}

// Types with the keys of the user's layouts. Characters on none of them, or on a key that the user holds, get
// spare keys, which have no meaning yet, and keep them until others need the room.
class Keyboard {
public:
    Keyboard() : display_(XOpenDisplay(nullptr)) {
        int event, error, major, minor;
        if (!display_ || !XTestQueryExtension(display_, &event, &error, &major, &minor)) return;
        if (is_wayland_session()) take_over();
        XkbGetState(display_, XkbUseCoreKbd, &before_);
        group_ = before_.group;
        map_ = XkbGetMap(display_, XkbAllClientInfoMask, XkbUseCoreKbd);
        if (!map_ || XkbGetControls(display_, XkbControlsEnabledMask, map_) != Success) return;
        sticky_ = map_->ctrls->enabled_ctrls & XkbStickyKeysMask;
        filters_ = map_->ctrls->enabled_ctrls & (XkbSlowKeysMask | XkbBounceKeysMask);
    }
    ~Keyboard() {
        if (caps_lifted_) XkbLockModifiers(display_, XkbUseCoreKbd, LockMask, LockMask);
        if (map_) XkbFreeKeyboard(map_, XkbAllComponentsMask, True);
        if (display_) XCloseDisplay(display_);
    }
    Keyboard(const Keyboard&) = delete;

    bool works() const { return map_ != nullptr; }
    bool modifiers_held() const { return (before_.base_mods & kHeld) != 0; }

    // Chooses the layout that has most of the text, and lifts Caps Lock.
    void prepare(std::u32string_view text) {
        let_go();
        std::ptrdiff_t most = -1;
        for (unsigned turn = 0; turn < XkbNumKbdGroups; ++turn) {
            unsigned group = (before_.group + turn) % XkbNumKbdGroups;  // the user's own when it does as well
            Keys keys = keys_of(group);
            auto known = std::ranges::count_if(text, [&](char32_t character) {
                return keys.contains(character) && !is_spare(keys[character].code);
            });
            if (known <= most) continue;
            most = known;
            group_ = group;
            keys_ = std::move(keys);
        }
        find_spare_keys();
        caps_lifted_ = before_.locked_mods & LockMask;
        if (caps_lifted_) XkbLockModifiers(display_, XkbUseCoreKbd, LockMask, 0);
    }

    // Gives keys to the first characters of the text, before any of them is typed; tells how many have one.
    base::Result<size_t> learn(std::u32string_view text) {
        if (!keys_.contains(text.front()) && free_.empty()) {
            if (lent_.empty()) return base::fail_text(kNoRoom);
            if (!catch_up()) return base::fail_text(kNoAnswer);
            free_ = std::exchange(lent_, {});
            std::erase_if(keys_, [&](const auto& key) { return std::ranges::count(free_, key.second) > 0; });
        }
        int first = 256, last = 0;  // of the changed keys
        size_t known = 0;
        for (; known < text.size(); ++known) {
            if (keys_.contains(text[known])) continue;
            if (free_.empty()) break;
            Key key = keys_[text[known]] = free_.back();
            free_.pop_back();
            lent_.push_back(key);
            define(key, symbol_of(text[known]));
            first = std::min<int>(first, key.code);
            last = std::max<int>(last, key.code);
        }
        if (first > last) return known;
        // All at once: some programs take long to read the map anew.
        XkbMapChangesRec changes{.changed = XkbKeySymsMask};
        changes.first_key_sym = static_cast<KeyCode>(first);
        changes.num_key_syms = static_cast<unsigned char>(last - first + 1);
        XkbChangeMap(display_, map_, &changes);
        if (!catch_up()) return base::fail_text(kNoAnswer);
        return known;
    }

    void type(std::u32string_view characters) {
        in_chosen_layout([&] {
            for (char32_t character : characters) {
                Key key = keys_.at(character);
                tap(key.code, key.shift ? XK_Shift_L : NoSymbol);
            }
        });
    }

    // Programs know their commands by the real keys: on a spare one V is none. Shift+Insert pastes as well.
    bool paste(bool of_selection) {
        KeyCode insert = XKeysymToKeycode(display_, XK_Insert);
        if (!of_selection && keys_.contains('v') && !is_spare(keys_['v'].code))
            in_chosen_layout([&] { tap(keys_['v'].code, XK_Control_L); });
        else if (insert && !down_[insert])
            in_one_go([&] { tap(insert, XK_Shift_L); });
        else
            return false;
        return true;
    }

    // Held modifiers would turn letters into commands. They aren't pressed again: the user may have let go by
    // then.
    void let_go() {
        char down[32];
        XQueryKeymap(display_, down);
        for (size_t key = 0; key < down_.size(); ++key) {
            down_[key] = down[key / 8] & (1 << (key % 8));
            if (down_[key] && (map_->map->modmap[key] & kHeld)) press(static_cast<KeyCode>(key), false);
        }
        if (!sticky_) return;
        XkbLatchModifiers(display_, XkbUseCoreKbd, kHeld, 0);
        XkbLockModifiers(display_, XkbUseCoreKbd, kHeld, 0);
    }

    void pause() {
        XSync(display_, False);
        base::sleep_ms(kPause);
    }
    bool catch_up() {
        XSync(display_, False);
        if (!reader_) reader_.emplace();
        return reader_->catch_up();
    }

private:
    // The server serves nobody else meanwhile. For those who press keys unsurely it can pass over short
    // presses, and over the second one of a key: ours are meant.
    template <class F>
    void in_one_go(F press_keys) {
        XGrabServer(display_);
        if (filters_) XkbChangeEnabledControls(display_, XkbUseCoreKbd, filters_, 0);
        press_keys();
        if (filters_) XkbChangeEnabledControls(display_, XkbUseCoreKbd, filters_, filters_);
        XUngrabServer(display_);
        XFlush(display_);
    }
    // The desktop owns the layout, and some take back at once what others choose; each key event carries the
    // layout that it was pressed in.
    template <class F>
    void in_chosen_layout(F press_keys) {
        in_one_go([&] {
            XkbStateRec users;
            XkbGetState(display_, XkbUseCoreKbd, &users);
            const bool other = users.group != group_;
            if (other) XkbLockGroup(display_, XkbUseCoreKbd, group_);
            press_keys();
            if (other) XkbLockGroup(display_, XkbUseCoreKbd, users.locked_group);
        });
    }
    void press(KeyCode key, bool down) { XTestFakeKeyEvent(display_, key, down, CurrentTime); }
    // XWayland gives our keys a keyboard of their own, whose layouts aren't the user's. They hold from its
    // first key to the user's next one.
    void take_over() {
        for (bool down : {true, false}) press(native::kNoKey, down);
        XSync(display_, False);
    }
    // Sticky keys keep the modifier for the next key, and are switched off where two are down at once.
    void tap(KeyCode key, KeySym modifier) {
        KeyCode held = modifier == NoSymbol ? 0 : XKeysymToKeycode(display_, modifier);
        if (held) press(held, true);
        if (held && sticky_) press(held, false);
        press(key, true);
        press(key, false);
        if (held && !sticky_) press(held, false);
    }

    KeySym symbol_at(int key, unsigned group, int level) {
        unsigned groups = XkbKeyNumGroups(map_, key);
        if (groups == 0 || level >= XkbKeyGroupWidth(map_, key, group % groups)) return NoSymbol;
        return XkbKeySymEntry(map_, key, level, group % groups);
    }

    // Without the keys that are down: a tap would let go of the one that holds the dictation.
    Keys keys_of(unsigned group) {
        Keys keys;
        for (int level : {0, 1})
            for (int key = map_->min_key_code; key <= map_->max_key_code; ++key)
                if (char32_t character = character_of(symbol_at(key, group, level)); character && !down_[key])
                    keys.try_emplace(character, static_cast<KeyCode>(key), level == 1);
        return keys;
    }

    // Keys without a meaning, and those that got theirs from us. What a key does in a layout that it doesn't
    // have makes no difference where there is one only: ours are told by it, also those of an earlier run.
    static constexpr unsigned char kOurs = XkbClampIntoRange | 1;

    bool is_spare(int code) const {
        unsigned char layouts = XkbKeyGroupInfo(map_, code);
        return code != native::kNoKey && (XkbNumGroups(layouts) == 0 || layouts == kOurs);
    }

    void find_spare_keys() {
        for (int code = map_->min_key_code; code <= map_->max_key_code; ++code)
            for (bool shift : {true, false})
                if (is_spare(code))
                    (symbol_at(code, 0, shift) ? lent_ : free_)
                        .push_back({static_cast<KeyCode>(code), shift});
    }

    void define(Key key, KeySym symbol) {
        int type = XkbTwoLevelIndex;
        if (XkbKeyNumGroups(map_, key.code) == 0) {
            XkbChangeTypesOfKey(map_, key.code, 1, XkbGroup1Mask, &type, nullptr);
            map_->map->key_sym_map[key.code].group_info = kOurs;
        }
        XkbKeySymsPtr(map_, key.code)[key.shift] = symbol;
    }

    Display* display_;
    XkbDescPtr map_ = nullptr;
    XkbStateRec before_{};
    unsigned group_ = 0, filters_ = 0;
    bool caps_lifted_ = false, sticky_ = false;
    std::bitset<256> down_;
    Keys keys_;
    std::vector<Key> free_, lent_;
    std::optional<Reader> reader_;
};

// What is typed in one go: a Return alone, or a few other characters.
size_t piece_length(std::u32string_view text) {
    return std::clamp<size_t>(text.find(U'\n'), 1, std::min(text.size(), kAtOnce));
}

}  // namespace

bool modifiers_held() {
    Keyboard keyboard;
    return keyboard.works() && keyboard.modifiers_held();
}

// The server tells nobody who has it: one can only try. On a window that isn't shown nobody gets it, and yet
// the answer names a grab first. One that succeeds tells the window with the focus of having lost it: KWin
// takes that for the truth, and many a field closes.
bool keyboard_is_free() {
    native::XServer server;
    if (!server.works()) return true;
    xcb_connection_t* x = server.get();
    const xcb_window_t hidden = xcb_generate_id(x);  // goes with the connection
    xcb_create_window(x, 0, hidden, server.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    const auto question =
        xcb_grab_keyboard(x, false, hidden, XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
    const native::Answer<xcb_grab_keyboard_reply_t> answer(xcb_grab_keyboard_reply(x, question, nullptr));
    return !answer || answer->status != XCB_GRAB_STATUS_ALREADY_GRABBED;
}

base::Result<> press_paste(bool of_selection) {
    if (auto window = front_window(); window && !window->takes_keys)
        return native::paste_by_portal(of_selection);
    Keyboard keyboard;
    if (!keyboard.works()) return base::fail_text(kNoKeys);
    keyboard.prepare(U"v");
    if (!keyboard.paste(of_selection)) return base::fail("клавиши вставки заняты");
    return {};
}

void wake_front_program() {
    Reader().wake();
}

base::Result<> type_text(std::string_view text, const MayGoOn& may_go_on) {
    Keyboard keyboard;
    if (!keyboard.works()) return base::fail_text(kNoKeys);
    std::u32string characters = base::to_utf32(text);
    std::erase(characters, U'\r');
    keyboard.prepare(characters);
    for (std::u32string_view left = characters; !left.empty();) {
        auto known = keyboard.learn(left);
        if (!known) return base::pass(known);
        if (auto wanted = may_go_on ? may_go_on() : base::Result<>(); !wanted) return wanted;
        keyboard.let_go();
        std::u32string_view piece = left.substr(0, piece_length(left.substr(0, *known)));
        keyboard.type(piece);
        keyboard.pause();
        left.remove_prefix(piece.size());
    }
    return {};
}

}  // namespace platform
