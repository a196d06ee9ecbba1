#include "platform/linux/portals.h"

#include <gio/gio.h>
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "desktop_session.h"
#include "platform/identity.h"
#include "platform/linux/portal_keys.h"
#include "platform/shortcuts.h"
#include "platform/typing.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr const char* kInterfaces = R"(<node><interface name='org.freedesktop.portal.GlobalShortcuts'>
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
<interface name='org.freedesktop.portal.Session'><method name='Close'/></interface></node>)";
constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr const char* kSession = "/org/freedesktop/portal/desktop/session/1";  // that may press keys
constexpr const char* kShortcuts = "/org/freedesktop/portal/desktop/session/2";

// A desktop that answers as GNOME does: at once, and with a refusal's number for keys that it grants.
class Desktop {
public:
    Desktop() {
        std::atomic<bool> ready = false;
        thread_ = std::thread([this, &ready] {
            g_main_context_push_thread_default(context_);
            char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
            bus_ = g_dbus_connection_new_for_address_sync(
                address,
                static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                  G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
                nullptr, nullptr, nullptr);
            g_free(address);
            static const GDBusInterfaceVTable table{on_call, on_property, nullptr, {}};
            static GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(kInterfaces, nullptr);
            for (int i = 0; i < 4; ++i)
                g_dbus_connection_register_object(bus_, i < 3 ? kPath : kSession, node->interfaces[i], &table,
                                                  this, nullptr, nullptr);
            g_bus_own_name_on_connection(
                bus_, "org.freedesktop.portal.Desktop", G_BUS_NAME_OWNER_FLAGS_REPLACE,
                [](GDBusConnection*, const char*, gpointer ready) {
                    *static_cast<std::atomic<bool>*>(ready) = true;
                },
                nullptr, &ready, nullptr);
            g_main_loop_run(loop_);
            g_main_context_pop_thread_default(context_);
        });
        EXPECT_TRUE(DesktopSession::wait([&] { return ready.load(); }));
    }

    ~Desktop() {
        g_main_loop_quit(loop_);
        thread_.join();
        g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_object_unref(bus_);
    }

    void key(const char* signal, const std::string& id) {
        g_dbus_connection_emit_signal(
            bus_, nullptr, kPath, "org.freedesktop.portal.GlobalShortcuts", signal,
            g_variant_new("(ost@a{sv})", kShortcuts, id.c_str(), 0, g_variant_new("a{sv}", nullptr)),
            nullptr);
    }

    std::string knows;                       // the program that asks
    std::vector<std::string> ids, triggers;  // once the shortcuts are bound
    // What it tells of the keys: the third it doesn't give.
    const std::vector<const char*> descriptions{"Press <Shift><Control>space", "Press <Alt>d"};

    std::atomic<int> questions = 0;  // whether the program may press keys
    std::atomic<bool> refuses = true;
    std::mutex mutex;
    std::vector<std::string> keys;  // and where the session was closed

private:
    void press(GVariant* arguments) {
        gint32 key = 0;
        guint32 down = 0;
        g_variant_get_child(arguments, 2, "i", &key);
        g_variant_get_child(arguments, 3, "u", &down);
        std::lock_guard lock(mutex);
        keys.push_back(fmt::format("{}{}", key, down ? "+" : "-"));
    }
    static GVariant* on_property(GDBusConnection*, const char*, const char*, const char*, const char*,
                                 GError**, gpointer) {
        return g_variant_new_uint32(1);
    }
    static void on_call(GDBusConnection* bus, const char* sender, const char*, const char* interface,
                        const char* method, GVariant* arguments, GDBusMethodInvocation* call, gpointer data) {
        auto& self = *static_cast<Desktop*>(data);
        const std::string_view name = method;
        if (name == "Register") {
            const char* program = "";
            g_variant_get_child(arguments, 0, "&s", &program);
            self.knows = program;
            return g_dbus_method_invocation_return_value(call, nullptr);
        }
        if (name == "Close" || name == "NotifyKeyboardKeycode") {
            if (name == "Close") {
                std::lock_guard lock(self.mutex);
                self.keys.push_back("closed");
            } else {
                self.press(arguments);
            }
            return g_dbus_method_invocation_return_value(call, nullptr);
        }
        const bool binds = name == "BindShortcuts";
        GVariant* options = g_variant_get_child_value(arguments, g_variant_n_children(arguments) - 1);
        const char* token = "";
        g_variant_lookup(options, "handle_token", "&s", &token);
        std::string request = fmt::format("{}/request/{}/{}", kPath,
                                          base::replace_all(std::string(sender).substr(1), ".", "_"), token);
        GVariantBuilder details;
        g_variant_builder_init(&details, G_VARIANT_TYPE_VARDICT);
        guint32 code = binds ? 2 : 0;
        if (name == "SelectDevices") {
            const char* kept = "";
            g_variant_lookup(options, "restore_token", "&s", &kept);
            self.knows_us_ = kept == std::string_view("token");
        } else if (name == "Start") {
            self.questions += !self.knows_us_;
            code = self.refuses && !self.knows_us_;
            if (code == 0)
                g_variant_builder_add(&details, "{sv}", "restore_token", g_variant_new_string("token"));
        } else if (binds) {
            GVariantBuilder answer;
            g_variant_builder_init(&answer, G_VARIANT_TYPE("a(sa{sv})"));
            GVariant* list = g_variant_get_child_value(arguments, 1);
            for (size_t i = 0; i < g_variant_n_children(list); ++i) {
                GVariant* one = g_variant_get_child_value(list, i);
                const char *id = "", *trigger = "";
                g_variant_get_child(one, 0, "&s", &id);
                g_variant_lookup(g_variant_get_child_value(one, 1), "preferred_trigger", "&s", &trigger);
                self.ids.push_back(id);
                self.triggers.push_back(trigger);
                if (i >= self.descriptions.size()) continue;
                g_variant_builder_open(&answer, G_VARIANT_TYPE("(sa{sv})"));
                g_variant_builder_add(&answer, "s", id);
                g_variant_builder_open(&answer, G_VARIANT_TYPE_VARDICT);
                g_variant_builder_add(&answer, "{sv}", "trigger_description",
                                      g_variant_new_string(self.descriptions[i]));
                g_variant_builder_close(&answer);
                g_variant_builder_close(&answer);
            }
            g_variant_builder_add(&details, "{sv}", "shortcuts", g_variant_builder_end(&answer));
        } else {
            g_variant_builder_add(
                &details, "{sv}", "session_handle",
                g_variant_new_string(std::string_view(interface).ends_with("Shortcuts") ? kShortcuts
                                                                                        : kSession));
        }
        g_dbus_connection_emit_signal(bus, sender, request.c_str(), "org.freedesktop.portal.Request",
                                      "Response", g_variant_new("(ua{sv})", code, &details), nullptr);
        g_dbus_method_invocation_return_value(call, g_variant_new("(o)", request.c_str()));
    }

    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, FALSE);
    GDBusConnection* bus_ = nullptr;
    std::thread thread_;
    bool knows_us_ = false;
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
    platform::native::Portals fresh;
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

    desktop.key("Activated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space+"));
    desktop.key("Deactivated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space-"));
    EXPECT_EQ(late, 0);
    // When its modifiers are let go first, nobody tells of the release: the key only stops repeating.
    for (int i = 0; i < 3; ++i) desktop.key("Activated", desktop.ids[1]);
    EXPECT_THAT(wait_for(2), ElementsAre("KeyR+", "KeyR-"));
    EXPECT_GT(late, 0);

    platform::unregister_all_shortcuts();
    platform::set_shortcut_handler(nullptr);
    platform::set_decision_handler(nullptr);
}

TEST_F(Portals, PressTheKeysThatPasteOnceTheUserHasAgreed) {
    using enum platform::TypingRight;
    auto paste = [] {
        auto worker = base::Worker<bool>::start(
            "paste", [] { return platform::native::paste_by_portal(false).has_value(); });
        EXPECT_TRUE(DesktopSession::wait([&] { return worker->ended(); }));
        return *worker->take();
    };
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
