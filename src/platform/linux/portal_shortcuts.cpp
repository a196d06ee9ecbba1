#include "platform/linux/portal_shortcuts.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "platform/identity.h"
#include "platform/linux/portals.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

namespace platform::native {

namespace {

constexpr const char* kPortal = "GlobalShortcuts";
constexpr guint kGather = 200;       // ms; the desktop takes all keys at once
constexpr int kReleased = 1000;      // ms
constexpr int kComesBack = 1000;     // ms
constexpr guint kRepeatGap = 400;    // ms without a repeat: the key is up
constexpr guint kDelayMargin = 400;  // ms that the first repeat may be late

// The names that the portals use where the browser's differ.
constexpr std::string_view kNames =
    "Space space Enter Return Backspace BackSpace PageUp Page_Up PageDown Page_Down ArrowUp Up ArrowDown "
    "Down "
    "ArrowLeft Left ArrowRight Right PrintScreen Print ScrollLock Scroll_Lock CapsLock Caps_Lock "
    "NumLock Num_Lock Backquote grave Minus minus Equal equal BracketLeft bracketleft "
    "BracketRight bracketright Backslash backslash Semicolon semicolon Quote apostrophe Comma comma "
    "Period period Slash slash NumpadAdd KP_Add NumpadSubtract KP_Subtract NumpadMultiply KP_Multiply "
    "NumpadDivide KP_Divide NumpadDecimal KP_Decimal NumpadEnter KP_Enter NumpadEqual KP_Equal";

std::string key_name(const std::string& key) {
    if (key.starts_with("Key")) return base::lower_ascii(key.substr(3));
    if (key.starts_with("Digit")) return key.substr(5);
    auto names = base::split(kNames, " ");
    for (size_t i = 0; i + 1 < names.size(); i += 2)
        if (names[i] == key) return std::string(names[i + 1]);
    return key.starts_with("Numpad") ? "KP_" + key.substr(6) : key;
}

std::string trigger_of(const Shortcut& shortcut) {
    std::string text;
    for (auto [modifier, name] :
         {std::pair{kControl, "CTRL+"}, {kAlt, "ALT+"}, {kShift, "SHIFT+"}, {kSuper, "LOGO+"}})
        if (shortcut.modifiers & modifier) text += name;
    return text + key_name(shortcut.key);
}

struct Held {
    Shortcut shortcut;
    std::string id, trigger, title;
    bool down = false;
    guint release_check = 0;  // while its repeats may tell whether it is held
};

struct {
    std::vector<Held> keys;
    ShortcutHandler report;
    std::string session;
    int round = 0;  // answers to an earlier one come too late
    guint gathering = 0;
    bool started = false;
    bool asked_for = false;  // and not yet answered
    std::function<void()> next;
    std::set<std::string> given;  // ids that the desktop has bound once
} shortcuts;

std::atomic<int> keys_down = 0;

void set_down(Held& key, bool down, guint ago = 0) {
    if (key.release_check) g_source_remove(std::exchange(key.release_check, 0));
    if (std::exchange(key.down, down) == down) return;
    keys_down += down ? 1 : -1;
    shortcuts.report(Shortcut(key.shortcut), down, static_cast<int>(ago));
}

Held* find(const char* id) {
    auto key = std::ranges::find(shortcuts.keys, id, &Held::id);
    return key == shortcuts.keys.end() ? nullptr : &*key;
}

// GNOME tells nothing when Ctrl is let go before the key. It repeats the press of a held one, though, this
// long after it; 0: the user has switched that off. Nothing: a desktop that tells of every release.
std::optional<guint> repeat_delay() {
    constexpr const char* kSettings = "org.gnome.desktop.peripherals.keyboard";
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    if (!desktop || !std::string_view(desktop).contains("GNOME")) return std::nullopt;
    GSettingsSchema* known =
        g_settings_schema_source_lookup(g_settings_schema_source_get_default(), kSettings, TRUE);
    if (!known) return 500;
    g_settings_schema_unref(known);
    GSettings* settings = g_settings_new(kSettings);
    guint delay = g_settings_get_boolean(settings, "repeat") ? g_settings_get_uint(settings, "delay") : 0;
    g_object_unref(settings);
    return delay;
}

// Its repeats have ended, or none came: then it was only tapped.
void expect_repeat(Held& key, guint within) {
    struct Check {
        std::string id;
        guint within;
    };
    key.release_check = g_timeout_add_full(
        G_PRIORITY_DEFAULT, within,
        [](gpointer data) -> gboolean {
            const auto& check = *static_cast<Check*>(data);
            if (Held* held = find(check.id.c_str())) {
                held->release_check = 0;
                set_down(*held, false, check.within);
            }
            return G_SOURCE_REMOVE;
        },
        new Check{key.id, within}, [](gpointer data) { delete static_cast<Check*>(data); });
}

void on_activated(const char* id) {
    Held* key = find(id);
    if (!key) return;
    const bool again = key->down;
    const auto delay = repeat_delay();
    if (again && delay == 0u) set_down(*key, false);  // nobody has told that it was up
    if ((key = find(id))) set_down(*key, true);
    if (!delay || delay == 0u || !(key = find(id))) return;  // who hears of it may change the keys
    expect_repeat(*key, again ? kRepeatGap : *delay + kDelayMargin);
}

std::mutex remarks_mutex;
std::map<Shortcut, std::string> remarks;

struct Trigger {
    std::set<std::string> modifiers;
    std::string key;
    bool operator==(const Trigger&) const = default;
};

// From what a desktop shows its user: "Press <Shift><Control>space" or "Ctrl+Shift+Space".
Trigger read_trigger(std::string text) {
    static const std::map<std::string, std::string> kModifiers{
        {"control", "ctrl"}, {"ctrl", "ctrl"},   {"primary", "ctrl"}, {"shift", "shift"},
        {"alt", "alt"},      {"super", "super"}, {"meta", "super"},   {"logo", "super"}};
    if (size_t start = text.find('<'); start != std::string::npos)
        text = base::replace_all(base::replace_all(text.substr(start), "<", ""), ">", "+");
    Trigger trigger;
    for (std::string_view part : base::split(text, "+")) {
        std::string word = base::lower_ascii(base::trim(part));
        auto modifier = kModifiers.find(word);
        if (modifier == kModifiers.end())
            trigger.key = word;
        else
            trigger.modifiers.insert(modifier->second);
    }
    return trigger;
}

// A name in the user's language isn't known here, nor is a sign.
bool is_the_same(const Trigger& bound, const Trigger& wanted) {
    const bool plain = std::ranges::all_of(bound.key, [](char c) { return std::isalnum(c) || c == '_'; });
    return bound.modifiers == wanted.modifiers && (!plain || bound.key == wanted.key);
}

std::string remark_on(const Held& key, const std::string* description) {
    constexpr const char* kWhere = "Сменить: в настройках рабочего стола, у приложения Korvel.";
    if (!description) return "Рабочий стол не дал этой клавиши. Назначьте её ещё раз — он спросит снова.";
    if (description->empty()) return fmt::format("На рабочем столе клавиша снята. {}", kWhere);
    const Trigger bound = read_trigger(*description);
    if (is_the_same(bound, read_trigger(key.trigger))) return "";
    std::string keys;
    for (const char* modifier : {"ctrl", "alt", "shift", "super"})
        if (bound.modifiers.contains(modifier)) keys += fmt::format("{}+", modifier);
    return fmt::format("На рабочем столе здесь стоит «{}{}». {}", keys, bound.key, kWhere);
}

void settle() {
    shortcuts.asked_for = false;
    if (auto next = std::exchange(shortcuts.next, nullptr)) next();
}

// What the desktop says that it has bound.
void take_answer(GVariant* list) {
    std::map<std::string, std::string> bound;
    for (size_t i = 0; i < g_variant_n_children(list); ++i) {
        const char *id = "", *trigger = "";
        Variant one(g_variant_get_child_value(list, i));
        Variant details(g_variant_get_child_value(one.get(), 1));
        g_variant_get_child(one.get(), 0, "&s", &id);
        g_variant_lookup(details.get(), "trigger_description", "&s", &trigger);
        bound[id] = trigger;
        shortcuts.given.insert(id);
    }
    {
        std::lock_guard lock(remarks_mutex);
        remarks.clear();
        for (const Held& key : shortcuts.keys) {
            auto found = bound.find(key.id);
            remarks[key.shortcut] = remark_on(key, found == bound.end() ? nullptr : &found->second);
        }
    }
    tell_decision();
    settle();
}

bool has_given_keys() {
    return std::ranges::any_of(shortcuts.keys,
                               [](const Held& key) { return shortcuts.given.contains(key.id); });
}

void listen() {
    static const auto heard = [](bool pressed) {
        return [pressed](GVariant* arguments) {
            const char *session = "", *id = "";
            g_variant_get_child(arguments, 0, "&o", &session);
            g_variant_get_child(arguments, 1, "&s", &id);
            if (session != shortcuts.session) return;
            if (pressed) return on_activated(id);
            if (Held* key = find(id)) set_down(*key, false);
        };
    };
    Portals::get().listen(kPortal, "Activated", heard(true));
    Portals::get().listen(kPortal, "Deactivated", heard(false));
    Portals::get().listen(kPortal, "ShortcutsChanged", [](GVariant* arguments) {
        Variant list(g_variant_get_child_value(arguments, 1));
        take_answer(list.get());
    });
}

void open_session(bool only_given);

void bind_keys(const std::string& session, bool only_given) {
    shortcuts.session = session;
    bool leaves_out = false;
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("a(sa{sv})"));
    for (const Held& key : shortcuts.keys) {
        const bool given = shortcuts.given.contains(key.id);
        leaves_out |= !given;
        if (only_given && !given) continue;
        g_variant_builder_open(&list, G_VARIANT_TYPE("(sa{sv})"));
        g_variant_builder_add(&list, "s", key.id.c_str());
        g_variant_builder_open(&list, G_VARIANT_TYPE_VARDICT);
        g_variant_builder_add(&list, "{sv}", "description", g_variant_new_string(key.title.c_str()));
        g_variant_builder_add(&list, "{sv}", "preferred_trigger", g_variant_new_string(key.trigger.c_str()));
        g_variant_builder_close(&list);
        g_variant_builder_close(&list);
    }
    Portals::get().ask(
        kPortal, "BindShortcuts",
        {g_variant_new_object_path(session.c_str()), g_variant_builder_end(&list), g_variant_new_string("")},
        {}, [session, asks = leaves_out && !only_given](base::Result<Variant> details) {
            if (session != shortcuts.session) return;
            if (!details) base::log_warn("горячие клавиши: {}", details.error().text);
            // Who refuses a new key has refused all of them; the others need no question.
            if (!details && asks && has_given_keys()) return open_session(true);
            Variant list(details ? g_variant_lookup_value(details->get(), "shortcuts", nullptr) : nullptr);
            if (!list) list.reset(g_variant_ref_sink(g_variant_new("a(sa{sv})", nullptr)));
            take_answer(list.get());
        });
}

// The desktop has dropped its keys, or crashed: it is given time to come back.
void open_again_soon() {
    base::log_warn("горячие клавиши: рабочий стол их отпустил — прошу снова");
    post_after(kComesBack, [round = shortcuts.round] {
        if (round == shortcuts.round && has_given_keys()) open_session(true);
    });
}

void open_session(bool only_given) {
    if (!shortcuts.session.empty()) Portals::get().close_session(std::exchange(shortcuts.session, ""));
    const int round = ++shortcuts.round;
    Portals::get().open_session(
        kPortal, {},
        [round, only_given](base::Result<std::string> session) {
            if (!session) {
                base::log_warn("горячие клавиши: {}", session.error().text);
                return settle();
            }
            if (round == shortcuts.round)
                bind_keys(*session, only_given);
            else
                Portals::get().close_session(*session);
        },
        [round](SessionEnd) {
            if (round == shortcuts.round) open_again_soon();
        });
}

// What GNOME has bound in earlier runs. As soon as one key is new it asks about all, and none works until
// then.
void read_given_keys() {
    constexpr const char* kSettings = "org.gnome.settings-daemon.global-shortcuts.application";
    GSettingsSchema* known =
        g_settings_schema_source_lookup(g_settings_schema_source_get_default(), kSettings, TRUE);
    if (!known) return;
    g_settings_schema_unref(known);
    GSettings* settings = g_settings_new_with_path(
        kSettings, fmt::format("/org/gnome/settings-daemon/global-shortcuts/{}/", kApplicationId).c_str());
    Variant list(g_settings_get_value(settings, "shortcuts"));
    g_object_unref(settings);
    for (size_t i = 0; i < g_variant_n_children(list.get()); ++i) {
        const char* id = "";
        Variant one(g_variant_get_child_value(list.get(), i));
        g_variant_get_child(one.get(), 0, "&s", &id);
        shortcuts.given.insert(id);
    }
}

// At the start nobody is asked about keys that were refused before: only when they are set anew.
gboolean on_gathered(gpointer) {
    shortcuts.gathering = 0;
    const bool starts = !std::exchange(shortcuts.started, true);
    if (starts) read_given_keys();
    open_session(starts && has_given_keys());
    return G_SOURCE_REMOVE;
}

}  // namespace

void after_portal_shortcuts(std::function<void()> next) {
    if (!shortcuts.asked_for) return next();
    shortcuts.next = std::move(next);
}

bool portal_shortcut_is_down() {
    return keys_down > 0;
}

std::string portal_shortcut_remark(const Shortcut& shortcut) {
    std::lock_guard lock(remarks_mutex);
    auto found = remarks.find(shortcut);
    return found == remarks.end() ? "" : found->second;
}

bool portal_holds_shortcuts() {
    if (!is_wayland_session()) return false;
    static const bool offered = Portals::get().offer(kPortal) && (listen(), true);
    return offered;
}

void hold_by_portal(const Shortcut& shortcut, const std::string& title, ShortcutHandler report) {
    shortcuts.report = std::move(report);
    // An id keeps the keys that it got first, so each combination has its own.
    const std::string trigger = trigger_of(shortcut);
    shortcuts.keys.push_back({shortcut, fmt::format("{}-{}", title, trigger), trigger, title});
    shortcuts.asked_for = true;
    if (!shortcuts.gathering) shortcuts.gathering = g_timeout_add(kGather, on_gathered, nullptr);
}

void release_portal_shortcuts() {
    if (shortcuts.gathering) g_source_remove(std::exchange(shortcuts.gathering, 0));
    ++shortcuts.round;
    if (!shortcuts.session.empty()) Portals::get().close_session(std::exchange(shortcuts.session, ""));
    for (Held& key : std::exchange(shortcuts.keys, {})) set_down(key, false);
    if (std::exchange(shortcuts.asked_for, false))  // mostly they are asked for again at once
        post_after(kReleased, [] {
            if (!shortcuts.asked_for) settle();
        });
}

}  // namespace platform::native
