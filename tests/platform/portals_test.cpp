#include <gio/gio.h>
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "desktop_session.h"
#include "platform/shortcuts.h"

using testing::ElementsAre;

namespace {

constexpr const char* kInterfaces = R"(<node><interface name='org.freedesktop.portal.GlobalShortcuts'>
<method name='CreateSession'><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<method name='BindShortcuts'><arg type='o' direction='in'/><arg type='a(sa{sv})' direction='in'/>
<arg type='s' direction='in'/><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<property name='version' type='u' access='read'/></interface></node>)";
constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr const char* kSession = "/org/freedesktop/portal/desktop/session/1";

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
            g_dbus_connection_register_object(
                bus_, kPath, g_dbus_node_info_new_for_xml(kInterfaces, nullptr)->interfaces[0], &table, this,
                nullptr, nullptr);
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
        g_object_unref(bus_);
    }

    void key(const char* signal, const std::string& id) {
        g_dbus_connection_emit_signal(
            bus_, nullptr, kPath, "org.freedesktop.portal.GlobalShortcuts", signal,
            g_variant_new("(ost@a{sv})", kSession, id.c_str(), 0, g_variant_new("a{sv}", nullptr)), nullptr);
    }

    std::atomic<bool> bound = false;
    std::vector<std::string> ids, triggers;  // once it is bound

private:
    static GVariant* on_property(GDBusConnection*, const char*, const char*, const char*, const char*,
                                 GError**, gpointer) {
        return g_variant_new_uint32(1);
    }
    static void on_call(GDBusConnection* bus, const char* sender, const char*, const char*,
                        const char* method, GVariant* arguments, GDBusMethodInvocation* call, gpointer data) {
        auto& self = *static_cast<Desktop*>(data);
        const bool binds = std::string_view(method) == "BindShortcuts";
        GVariant* options = g_variant_get_child_value(arguments, g_variant_n_children(arguments) - 1);
        const char* token = "";
        g_variant_lookup(options, "handle_token", "&s", &token);
        std::string request = fmt::format("{}/request/{}/{}", kPath,
                                          base::replace_all(std::string(sender).substr(1), ".", "_"), token);
        GVariantBuilder details;
        g_variant_builder_init(&details, G_VARIANT_TYPE_VARDICT);
        if (binds) {
            GVariant* list = g_variant_get_child_value(arguments, 1);
            for (size_t i = 0; i < g_variant_n_children(list); ++i) {
                GVariant* one = g_variant_get_child_value(list, i);
                const char *id = "", *trigger = "";
                g_variant_get_child(one, 0, "&s", &id);
                g_variant_lookup(g_variant_get_child_value(one, 1), "preferred_trigger", "&s", &trigger);
                self.ids.push_back(id);
                self.triggers.push_back(trigger);
            }
            g_variant_builder_add(&details, "{sv}", "shortcuts", list);
        } else {
            g_variant_builder_add(&details, "{sv}", "session_handle", g_variant_new_string(kSession));
        }
        g_dbus_connection_emit_signal(bus, sender, request.c_str(), "org.freedesktop.portal.Request",
                                      "Response", g_variant_new("(ua{sv})", binds ? 2 : 0, &details),
                                      nullptr);
        g_dbus_method_invocation_return_value(call, g_variant_new("(o)", request.c_str()));
        if (binds) self.bound = true;
    }

    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, FALSE);
    GDBusConnection* bus_ = nullptr;
    std::thread thread_;
};

TEST(Portals, HoldTheShortcutsOfAWaylandSession) {
    DesktopSession::get();
    Desktop desktop;
    ::setenv("WAYLAND_DISPLAY", "wayland-test", 1);
    ::setenv("KORVEL_PORTALS", "1", 1);
    std::vector<std::string> seen;
    platform::set_shortcut_handler([&](const platform::Shortcut& shortcut, bool pressed) {
        seen.push_back(shortcut.key + (pressed ? "+" : "-"));
    });
    auto wait_for = [&](size_t events) {
        EXPECT_TRUE(DesktopSession::wait([&] { return seen.size() >= events; }));
        return std::exchange(seen, {});
    };
    EXPECT_TRUE(platform::register_shortcut({platform::kControl | platform::kShift, "Space"}, "Диктовка"));
    EXPECT_TRUE(platform::register_shortcut({platform::kSuper, "KeyR"}, "Захват видео"));
    ASSERT_TRUE(DesktopSession::wait([&] { return desktop.bound.load(); }));
    EXPECT_THAT(desktop.triggers, ElementsAre("CTRL+SHIFT+space", "LOGO+r"));

    desktop.key("Activated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space+"));
    desktop.key("Deactivated", desktop.ids[0]);
    EXPECT_THAT(wait_for(1), ElementsAre("Space-"));
    // Let go in another order, the key only stops repeating.
    for (int i = 0; i < 3; ++i) desktop.key("Activated", desktop.ids[1]);
    EXPECT_THAT(wait_for(2), ElementsAre("KeyR+", "KeyR-"));

    platform::unregister_all_shortcuts();
    platform::set_shortcut_handler(nullptr);
    ::unsetenv("WAYLAND_DISPLAY");
    ::unsetenv("KORVEL_PORTALS");
}

}  // namespace
