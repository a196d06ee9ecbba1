#include "platform/typing.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/threads.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"

namespace platform {

std::optional<int> front_process() {
    static std::mutex mutex;
    static native::XServer* server = nullptr;
    std::lock_guard lock(mutex);
    if (!server || !server->works()) {
        delete server;
        server = new native::XServer;
    }
    if (!server->works()) return std::nullopt;
    auto active = server->numbers(server->root(), "_NET_ACTIVE_WINDOW");
    int process = active.empty() || active[0] == 0 ? 0 : server->process_of(active[0]);
    return process > 0 ? std::optional(process) : std::nullopt;
}

// The clipboard

namespace {

constexpr auto kClipboardLimit = std::chrono::seconds(1);

struct Reading {
    std::promise<Clipboard> result;
    Clipboard clipboard;
};
using SharedReading = std::shared_ptr<Reading>;

// Files, pictures and documents; formatted text of pages isn't worth typing letter by letter.
bool is_more_than_text(std::string_view type) {
    if (type.starts_with("application/x-gtk-text-buffer")) return false;
    for (std::string_view start :
         {"image/", "audio/", "video/", "application/", "text/uri-list", "text/rtf", "x-special/"})
        if (type.starts_with(start)) return true;
    return false;
}

void on_text(GtkClipboard*, const char* text, gpointer data) {
    std::unique_ptr<SharedReading> reading(static_cast<SharedReading*>(data));
    if (text) (*reading)->clipboard.text = text;
    (*reading)->result.set_value((*reading)->clipboard);
}

void on_types(GtkClipboard* clipboard, GdkAtom* types, int count, gpointer data) {
    for (int i = 0; types && i < count; ++i) {
        char* name = gdk_atom_name(types[i]);
        if (is_more_than_text(name)) (*static_cast<SharedReading*>(data))->clipboard.only_text = false;
        g_free(name);
    }
    gtk_clipboard_request_text(clipboard, on_text, data);
}

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

std::atomic<const std::string*> our_text = nullptr;  // while the clipboard holds it

void on_asked(GtkClipboard*, GtkSelectionData* answer, guint, gpointer text) {
    auto& ours = *static_cast<std::string*>(text);
    gtk_selection_data_set_text(answer, ours.data(), static_cast<int>(ours.size()));
}

void on_replaced(GtkClipboard*, gpointer text) {
    our_text = nullptr;
    delete static_cast<std::string*>(text);
}

bool take_clipboard(std::string text) {
    GtkTargetList* list = gtk_target_list_new(nullptr, 0);
    gtk_target_list_add_text_targets(list, 0);
    int count = 0;
    GtkTargetEntry* types = gtk_target_table_new_from_list(list, &count);
    auto* ours = new std::string(std::move(text));
    bool taken = gtk_clipboard_set_with_data(clipboard(), types, static_cast<guint>(count), on_asked,
                                             on_replaced, ours);
    if (taken)
        our_text = ours;
    else
        delete ours;
    gtk_target_table_free(types, count);
    gtk_target_list_unref(list);
    return taken;
}

}  // namespace

Clipboard read_clipboard() {
    auto reading = std::make_shared<Reading>();
    auto answer = reading->result.get_future();
    post([reading] { gtk_clipboard_request_targets(clipboard(), on_types, new SharedReading(reading)); });
    if (answer.wait_for(kClipboardLimit) != std::future_status::ready) return {};
    return answer.get();
}

base::Result<> write_clipboard(std::string_view text) {
    auto taken = std::make_shared<std::atomic<bool>>(false);
    run_on_main_sync([taken, text = std::string(text)] { *taken = take_clipboard(text); });
    if (!*taken) return base::fail("буфер обмена не принял текст");
    return {};
}

bool clipboard_is_ours() {
    return our_text != nullptr;
}

// Keys

namespace {

constexpr size_t kAtOnce = 24;            // characters between pauses, so that slow programs keep up
constexpr int kPause = 4, kSettle = 300;  // ms
constexpr unsigned kHeld = ShiftMask | ControlMask | Mod1Mask | Mod4Mask;
constexpr const char* kNoRoom = "на клавиатуре не осталось места для знаков этого текста";
constexpr const char* kNoKeys = "вставка текста в программы требует сеанса X11 или XWayland";

struct Key {
    KeyCode code = 0;
    bool shift = false;
    bool operator==(const Key&) const = default;
};
using Keys = std::map<char32_t, Key>;

// Types with the keys of the user's layouts. Characters on none of them get keys that have no meaning yet and
// keep them: a program may read the keyboard map long after the press.
class Keyboard {
public:
    Keyboard() : display_(XOpenDisplay(nullptr)) {
        int event, error, major, minor;
        if (display_ && !XTestQueryExtension(display_, &event, &error, &major, &minor)) {
            XCloseDisplay(display_);
            display_ = nullptr;
        }
        if (display_) XkbGetState(display_, XkbUseCoreKbd, &before_);
    }
    ~Keyboard() {
        if (map_) {
            XkbFreeKeyboard(map_, XkbAllComponentsMask, True);
            if (before_.locked_mods & LockMask) XkbLockModifiers(display_, XkbUseCoreKbd, LockMask, LockMask);
            if (group_ != before_.group) XkbLockGroup(display_, XkbUseCoreKbd, before_.locked_group);
        }
        if (display_) XCloseDisplay(display_);
    }
    Keyboard(const Keyboard&) = delete;

    bool works() const { return display_ != nullptr; }
    bool modifiers_held() const { return (before_.base_mods & kHeld) != 0; }

    // Chooses the layout that has most of the text, lets go of what the user holds.
    void prepare(const std::u32string& text) {
        map_ = XkbGetMap(display_, XkbAllClientInfoMask, XkbUseCoreKbd);
        if (!map_) return;
        std::ptrdiff_t most = -1;
        for (unsigned turn = 0; turn < XkbNumKbdGroups; ++turn) {
            unsigned group = (before_.group + turn) % XkbNumKbdGroups;  // the user's own when it does as well
            Keys keys = keys_of(group);
            auto known =
                std::ranges::count_if(text, [&](char32_t character) { return keys.contains(character); });
            if (known <= most) continue;
            most = known;
            group_ = group;
            keys_ = std::move(keys);
        }
        keys_['\n'] = {XKeysymToKeycode(display_, XK_Return), false};
        keys_['\t'] = {XKeysymToKeycode(display_, XK_Tab), false};
        find_free_keys();
        let_go();
        if (group_ != before_.group) XkbLockGroup(display_, XkbUseCoreKbd, group_);
        if (before_.locked_mods & LockMask) XkbLockModifiers(display_, XkbUseCoreKbd, LockMask, 0);
    }

    // Gives keys to the first characters of the text, before any of them is typed; tells how many have one.
    size_t learn(std::u32string_view text) {
        int first = 256, last = 0;  // of the changed keys
        size_t known = 0;
        for (; known < text.size() && map_; ++known) {
            if (keys_.contains(text[known])) continue;
            if (free_.empty()) break;
            Key key = free_.back();
            free_.pop_back();
            lent_.push_back(key);
            define(key, gdk_unicode_to_keyval(text[known]));
            keys_[text[known]] = key;
            first = std::min<int>(first, key.code);
            last = std::max<int>(last, key.code);
        }
        if (first <= last) {  // all at once: some programs take long to read the map anew
            XkbMapChangesRec changes{.changed = XkbKeySymsMask};
            changes.first_key_sym = static_cast<KeyCode>(first);
            changes.num_key_syms = static_cast<unsigned char>(last - first + 1);
            XkbChangeMap(display_, map_, &changes);
        }
        if (known > 0 || lent_.empty()) return known;
        pause(kSettle);  // the program still reads what was typed with them
        free_ = std::exchange(lent_, {});
        std::erase_if(keys_, [&](const auto& key) { return std::ranges::count(free_, key.second) > 0; });
        return learn(text);
    }

    void type(char32_t character) {
        Key key = keys_.at(character);
        KeyCode shift = XKeysymToKeycode(display_, XK_Shift_L);
        if (key.shift) press(shift, true);
        tap(key.code);
        if (key.shift) press(shift, false);
    }
    void hold_control(bool down) { press(XKeysymToKeycode(display_, XK_Control_L), down); }
    void pause(int milliseconds) {
        XSync(display_, False);
        base::sleep_ms(milliseconds);
    }

private:
    void press(KeyCode key, bool down) { XTestFakeKeyEvent(display_, key, down, CurrentTime); }
    void tap(KeyCode key) {
        press(key, true);
        press(key, false);
    }

    static char32_t character_of(KeySym symbol) {
        bool keypad = symbol >= XK_KP_Space && symbol <= XK_KP_Equal;  // depends on NumLock
        return keypad ? 0 : gdk_keyval_to_unicode(static_cast<guint>(symbol));
    }
    KeySym symbol_at(int key, unsigned group, int level) {
        unsigned groups = XkbKeyNumGroups(map_, key);
        if (groups == 0 || level >= XkbKeyGroupWidth(map_, key, group % groups)) return NoSymbol;
        return XkbKeySymEntry(map_, key, level, group % groups);
    }

    Keys keys_of(unsigned group) {
        Keys keys;
        for (int level : {0, 1})
            for (int key = map_->min_key_code; key <= map_->max_key_code; ++key)
                if (char32_t character = character_of(symbol_at(key, group, level)))
                    keys.try_emplace(character, static_cast<KeyCode>(key), level == 1);
        return keys;
    }

    // Keys without a meaning, and those that got theirs from us. What a key does in a layout that it doesn't
    // have makes no difference where there is one only: ours are told by it, also those of an earlier run.
    static constexpr unsigned char kOurs = XkbClampIntoRange | 1;

    void find_free_keys() {
        for (int code = map_->min_key_code; code <= map_->max_key_code; ++code) {
            unsigned char layouts = XkbKeyGroupInfo(map_, code);
            if (XkbNumGroups(layouts) > 0 && layouts != kOurs) continue;
            for (bool shift : {true, false})
                (symbol_at(code, 0, shift) ? lent_ : free_).push_back({static_cast<KeyCode>(code), shift});
        }
    }

    void define(Key key, KeySym symbol) {
        int type = XkbTwoLevelIndex;
        if (XkbKeyNumGroups(map_, key.code) == 0) {
            XkbChangeTypesOfKey(map_, key.code, 1, XkbGroup1Mask, &type, nullptr);
            map_->map->key_sym_map[key.code].group_info = kOurs;
        }
        XkbKeySymsPtr(map_, key.code)[key.shift] = symbol;
    }

    // Held keys would turn letters into commands. They aren't pressed again: the user may have let go by
    // then.
    void let_go() {
        char down[32];
        XQueryKeymap(display_, down);
        XModifierKeymap* modifiers = XGetModifierMapping(display_);
        for (int modifier : {ShiftMapIndex, ControlMapIndex, Mod1MapIndex, Mod4MapIndex})
            for (int i = 0; i < modifiers->max_keypermod; ++i) {
                KeyCode key = modifiers->modifiermap[modifier * modifiers->max_keypermod + i];
                if (key && (down[key / 8] & (1 << (key % 8)))) press(key, false);
            }
        XFreeModifiermap(modifiers);
    }

    Display* display_;
    XkbDescPtr map_ = nullptr;
    XkbStateRec before_{};
    unsigned group_ = 0;
    Keys keys_;
    std::vector<Key> free_, lent_;
};

}  // namespace

bool modifiers_held() {
    Keyboard keyboard;
    return keyboard.works() && keyboard.modifiers_held();
}

base::Result<> press_paste() {
    Keyboard keyboard;
    if (!keyboard.works()) return base::fail_text(kNoKeys);
    keyboard.prepare(U"v");
    if (!keyboard.learn(U"v")) return base::fail_text(kNoRoom);
    keyboard.hold_control(true);
    keyboard.type('v');
    keyboard.hold_control(false);
    keyboard.pause(0);
    return {};
}

base::Result<> type_text(std::string_view text) {
    Keyboard keyboard;
    if (!keyboard.works()) return base::fail_text(kNoKeys);
    std::u32string characters = base::to_utf32(text);
    std::erase(characters, U'\r');
    keyboard.prepare(characters);
    for (std::u32string_view left = characters; !left.empty();) {
        size_t known = keyboard.learn(left);
        if (known == 0) return base::fail_text(kNoRoom);
        for (size_t i = 0; i < known; ++i) {
            keyboard.type(left[i]);
            if (i % kAtOnce == kAtOnce - 1) keyboard.pause(kPause);
        }
        left.remove_prefix(known);
    }
    keyboard.pause(kPause);
    return {};
}

}  // namespace platform
