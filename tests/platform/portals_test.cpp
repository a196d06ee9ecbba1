#include "platform/linux/portals.h"

#include <gmock/gmock.h>

#include <mutex>

#include "platform/identity.h"
#include "platform/linux/portal_keys.h"
#include "platform/shortcuts.h"
#include "platform/typing.h"
#include "pretended_portal.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr const char* kInterfaces = R"(<interface name='org.freedesktop.portal.GlobalShortcuts'>
<method name='CreateSession'><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<method name='BindShortcuts'><arg type='o' direction='in'/><arg type='a(sa{sv})' direction='in'/>
<arg type='s' direction='in'/><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<property name='version' type='u' access='read'/></interface>
<interface name='org.freedesktop.portal.RemoteDesktop'>
<method name='CreateSession'><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<method name='SelectDevices'><arg type='o' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='o' direction='out'/></method>
<method name='Start'><arg type='o' direction='in'/><arg type='s' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='o' direction='out'/></method>
<method name='NotifyKeyboardKeycode'><arg type='o' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='i' direction='in'/><arg type='u' direction='in'/></method>
<property name='version' type='u' access='read'/></interface>
<interface name='org.freedesktop.host.portal.Registry'><method name='Register'><arg type='s' direction='in'/>
<arg type='a{sv}' direction='in'/></method></interface>
<interface name='org.freedesktop.portal.Session'><method name='Close'/></interface>)";
constexpr const char* kShortcuts = "/org/freedesktop/portal/desktop/session/2";

// Answers as GNOME does: at once, and with a refusal's number for keys that it grants.
class Desktop {
public:
    void key(const char* signal, const std::string& id) {
        portal.signal(
            PretendedPortal::kPath, "org.freedesktop.portal.GlobalShortcuts", signal,
            g_variant_new("(ost@a{sv})", kShortcuts, id.c_str(), 0, g_variant_new("a{sv}", nullptr)));
    }
    template <class T>
    T take(T& news) {
        std::lock_guard lock(mutex);
        return std::exchange(news, {});
    }

    std::mutex mutex;
    std::string knows;                       // the program that asks
    std::vector<std::string> ids, triggers;  // that it was asked for last
    std::vector<std::string> keys;           // that were pressed, and where the session was closed
    // What it tells of the keys: the third it doesn't give.
    const std::vector<const char*> descriptions{"Press <Shift><Control>space", "Press <Alt>d"};
    std::atomic<bool> refuses_shortcuts = false;  // when one of them is new

    std::atomic<int> questions = 0;  // whether the program may press keys
    std::atomic<bool> refuses = true;

private:
    void on_call(const PretendedPortal::Call& call) {
        std::lock_guard lock(mutex);
        if (call.method == "CreateSession")
            return call.decide(g_variant_new_parsed(
                "{'session_handle': <%s>}",
                call.interface.ends_with("Shortcuts") ? kShortcuts : PretendedPortal::kSession));
        if (call.method == "BindShortcuts") return bind(call);
        if (call.method == "SelectDevices") {
            knows_us_ = call.option("restore_token") == "token";
            return call.decide(g_variant_new("a{sv}", nullptr));
        }
        if (call.method == "Start") {
            questions += !knows_us_;
            if (refuses && !knows_us_) return call.decide(g_variant_new("a{sv}", nullptr), 1);
            return call.decide(g_variant_new_parsed("{'restore_token': <'token'>}"));
        }
        if (call.method == "Register") {
            const char* program = "";
            g_variant_get_child(call.arguments, 0, "&s", &program);
            knows = program;
        } else if (call.method == "Close") {
            keys.push_back("closed");
        } else {
            gint32 key = 0;
            guint32 down = 0;
            g_variant_get_child(call.arguments, 2, "i", &key);
            g_variant_get_child(call.arguments, 3, "u", &down);
            keys.push_back(fmt::format("{}{}", key, down ? "+" : "-"));
        }
        call.answer();
    }

    void bind(const PretendedPortal::Call& call) {
        GVariantBuilder answer;
        g_variant_builder_init(&answer, G_VARIANT_TYPE("a(sa{sv})"));
        GVariant* list = g_variant_get_child_value(call.arguments, 1);
        ids.clear();
        triggers.clear();
        for (size_t i = 0; i < g_variant_n_children(list); ++i) {
            GVariant* one = g_variant_get_child_value(list, i);
            const char *id = "", *trigger = "";
            g_variant_get_child(one, 0, "&s", &id);
            g_variant_lookup(g_variant_get_child_value(one, 1), "preferred_trigger", "&s", &trigger);
            ids.push_back(id);
            triggers.push_back(trigger);
            if (i < descriptions.size())
                g_variant_builder_add_parsed(&answer, "(%s, {'trigger_description': <%s>})", id,
                                             descriptions[i]);
        }
        if (refuses_shortcuts && ids.size() > descriptions.size())
            return call.decide(g_variant_new("a{sv}", nullptr), 1);
        call.decide(g_variant_new_parsed("{'shortcuts': <%*>}", g_variant_builder_end(&answer)), 2);
    }

    bool knows_us_ = false;

public:
    PretendedPortal portal{kInterfaces, [this](const auto& call) { on_call(call); }};
};

class Portals : public testing::Test {
protected:
    Portals() {
        ::setenv("WAYLAND_DISPLAY", "wayland-test", 1);
        ::setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    }
    ~Portals() override {
        ::unsetenv("WAYLAND_DISPLAY");
        ::unsetenv("XDG_CURRENT_DESKTOP");
    }

    static void SetUpTestSuite() {
        DesktopSession::get();
        made = new Desktop;
    }
    static void TearDownTestSuite() { delete made; }

    static inline Desktop* made = nullptr;
    Desktop& desktop = *made;
};

TEST_F(Portals, LearnTheProgramsName) {
    new platform::native::Portals;  // for the rest of the program's life, like the one that all use
    EXPECT_EQ(desktop.knows, platform::kApplicationId);
}

TEST_F(Portals, HoldTheShortcutsAndTellWhatTheDesktopMadeOfThem) {
    const platform::Shortcut dictate{platform::kControl | platform::kShift, "Space"},
        record{platform::kSuper, "KeyR"}, stop{platform::kControl, "F13"};
    std::vector<std::string> seen;
    int late = 0;
    platform::set_shortcut_handler([&](const platform::Shortcut& shortcut, bool pressed, int ago) {
        seen.push_back(shortcut.key + (pressed ? "+" : "-"));
        late = ago;
    });
    bool decided = false;
    platform::set_decision_handler([&] { decided = true; });
    auto wait_for = [&](size_t events) {
        EXPECT_TRUE(DesktopSession::wait([&] { return seen.size() >= events; }));
        return std::exchange(seen, {});
    };
    for (const auto& shortcut : {dictate, record, stop})
        EXPECT_TRUE(platform::register_shortcut(shortcut, "Действие"));
    ASSERT_TRUE(DesktopSession::wait([&] { return decided; }));
    EXPECT_THAT(desktop.triggers, ElementsAre("CTRL+SHIFT+space", "LOGO+r", "CTRL+F13"));
    EXPECT_EQ(platform::shortcut_remark(dictate), "");
    EXPECT_THAT(platform::shortcut_remark(record), HasSubstr("«alt+d»"));
    EXPECT_THAT(platform::shortcut_remark(stop), HasSubstr("не дал"));
    DesktopSession::run("setxkbmap", "-layout us,ru -option -option grp:ctrl_shift_toggle");
    EXPECT_THAT(platform::shortcut_remark(dictate), HasSubstr("переключают раскладку"));
    DesktopSession::run("setxkbmap", "-layout us -option");

    desktop.key("Activated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space+"));
    desktop.key("Deactivated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space-"));
    EXPECT_EQ(late, 0);
    // When its modifiers are let go first, nobody tells of the release: the key only stops repeating.
    for (int i = 0; i < 3; ++i) desktop.key("Activated", desktop.ids[1]);
    EXPECT_THAT(wait_for(2), ElementsAre("KeyR+", "KeyR-"));
    EXPECT_GT(late, 0);

    // After a crash nobody is asked again, nor is a key given up that has been given because another one
    // wasn't.
    auto holds_given_keys = [&] {
        return DesktopSession::wait([&] {
            std::lock_guard lock(desktop.mutex);
            return desktop.triggers == std::vector<std::string>{"CTRL+SHIFT+space", "LOGO+r"};
        });
    };
    desktop.take(desktop.knows);
    desktop.portal.crash();
    EXPECT_TRUE(holds_given_keys());
    EXPECT_EQ(desktop.take(desktop.knows), platform::kApplicationId);
    desktop.take(desktop.triggers);
    desktop.portal.crash_desktop();
    EXPECT_TRUE(holds_given_keys());
    desktop.refuses_shortcuts = true;
    desktop.take(desktop.triggers);
    platform::unregister_all_shortcuts();
    for (const auto& shortcut : {dictate, record, stop})
        EXPECT_TRUE(platform::register_shortcut(shortcut, "Действие"));
    EXPECT_TRUE(holds_given_keys());

    platform::unregister_all_shortcuts();
    platform::set_shortcut_handler(nullptr);
    platform::set_decision_handler(nullptr);
}

TEST_F(Portals, PressTheKeysThatPasteOnceTheUserHasAgreed) {
    using enum platform::TypingRight;
    auto press = [](auto keys) {
        auto worker = base::Worker<bool>::start("press", [=] { return keys().has_value(); });
        EXPECT_TRUE(DesktopSession::wait([&] { return worker->ended(); }));
        return *worker->take();
    };
    auto paste = [&] { return press([] { return platform::native::paste_by_portal(false); }); };
    auto decides = [](platform::TypingRight wanted) {
        return DesktopSession::wait([&] { return platform::typing_right() == wanted; });
    };
    EXPECT_FALSE(paste());
    EXPECT_EQ(desktop.questions, 0) << "in the middle of a sentence";
    platform::prepare_typing(true);
    EXPECT_TRUE(decides(refused));
    desktop.refuses = false;
    platform::prepare_typing(true);
    EXPECT_TRUE(decides(given));
    EXPECT_EQ(desktop.questions, 2);
    auto keys = [&](size_t count) {
        EXPECT_TRUE(DesktopSession::wait([&] {
            std::lock_guard lock(desktop.mutex);
            return desktop.keys.size() >= count;
        }));
        std::lock_guard lock(desktop.mutex);
        return std::exchange(desktop.keys, {});
    };
    // The desktop warns of whoever may press keys, so nobody may for longer than it takes.
    EXPECT_THAT(keys(2), ElementsAre("closed", "closed"));
    EXPECT_TRUE(paste());
    EXPECT_THAT(keys(5), ElementsAre("29+", "47+", "47-", "29-", "closed"));
    EXPECT_EQ(desktop.questions, 2);
    DesktopSession::run("setxkbmap", "ru");
    EXPECT_TRUE(paste());
    EXPECT_THAT(keys(5), ElementsAre("42+", "110+", "110-", "42-", "closed")) << "no layout has a V";
    DesktopSession::run("setxkbmap", "us");
}

}  // namespace
