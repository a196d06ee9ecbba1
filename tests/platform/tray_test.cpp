#include "platform/tray.h"

#include <gio/gio.h>

#include "desktop_session.h"
#include "platform/resources.h"

namespace {

constexpr const char* kWatcher = R"(<node><interface name='org.kde.StatusNotifierWatcher'>
<method name='RegisterStatusNotifierItem'><arg type='s' direction='in'/></method>
<method name='RegisterStatusNotifierHost'><arg type='s' direction='in'/></method>
<property name='IsStatusNotifierHostRegistered' type='b' access='read'/>
<property name='ProtocolVersion' type='i' access='read'/>
<property name='RegisteredStatusNotifierItems' type='as' access='read'/>
<signal name='StatusNotifierHostRegistered'/></interface></node>)";

// The desktop's side of the tray; keeps "<bus name><object path>" of the item that registers.
struct TrayHost {
    std::string item;
    bool has_panel = true;

    TrayHost() {
        bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(kWatcher, nullptr);
        static const GDBusInterfaceVTable table{on_call, on_property, nullptr, {}};
        g_dbus_connection_register_object(bus, "/StatusNotifierWatcher", node->interfaces[0], &table, this,
                                          nullptr, nullptr);
        name = g_bus_own_name_on_connection(bus, "org.kde.StatusNotifierWatcher", G_BUS_NAME_OWNER_FLAGS_NONE,
                                            nullptr, nullptr, nullptr, nullptr);
    }
    ~TrayHost() { g_bus_unown_name(name); }

    static void on_call(GDBusConnection*, const char* sender, const char*, const char*, const char*,
                        GVariant* arguments, GDBusMethodInvocation* call, gpointer self) {
        const char* path = "";
        g_variant_get(arguments, "(&s)", &path);
        static_cast<TrayHost*>(self)->item = std::string(sender) + " --object-path " + path;
        g_dbus_method_invocation_return_value(call, nullptr);
    }
    static GVariant* on_property(GDBusConnection*, const char*, const char*, const char*,
                                 const char* property, GError**, gpointer self) {
        if (std::string_view(property) == "ProtocolVersion") return g_variant_new_int32(0);
        if (std::string_view(property) == "IsStatusNotifierHostRegistered")
            return g_variant_new_boolean(static_cast<TrayHost*>(self)->has_panel);
        return g_variant_new_strv(nullptr, 0);
    }

    GDBusConnection* bus;
    guint name;
};

bool shows() {
    auto answer = base::Worker<bool>::start("ask", platform::tray_shows);
    EXPECT_TRUE(DesktopSession::wait([&] { return answer->ended(); }));
    return *answer->take();
}

TEST(Tray, ShowsOnceAHostComesAndItsMenuActs) {
    DesktopSession::get();
    std::string chosen;
    platform::create_tray(platform::resource("icons/korvel-32.png"), "Korvel",
                          {{"open", "Открыть"}, {"rec_pause", "Пауза"}},
                          [&](const std::string& id) { chosen = id; });
    platform::set_tray_title("Korvel — идёт запись");
    platform::set_tray_item_text("rec_pause", "Продолжить запись");
    DesktopSession::pause(200);  // nothing fails without a host

    TrayHost host;
    ASSERT_TRUE(DesktopSession::wait([&] { return !host.item.empty(); }));
    auto call = [&](const std::string& more) {
        return DesktopSession::run("gdbus", "call --session --dest " + host.item + more);
    };
    std::string properties =
        call(" --method org.freedesktop.DBus.Properties.GetAll org.kde.StatusNotifierItem");
    for (const char* wanted :
         {"'Title': <'Korvel — идёт запись'>", "'IconName': <'korvel-32'>", "'Status': <'Active'>"})
        EXPECT_NE(properties.find(wanted), std::string::npos) << properties;

    std::string menu = host.item + "/Menu --method com.canonical.dbusmenu.";
    auto call_menu = [&](const std::string& more) {
        return DesktopSession::run("gdbus", "call --session --dest " + menu + more);
    };
    std::string layout = call_menu("GetLayout -- 0 -1 []");
    size_t open = layout.find("'Открыть'");
    ASSERT_NE(open, std::string::npos) << layout << properties;
    EXPECT_NE(layout.find("'Продолжить запись'"), std::string::npos) << layout;
    size_t number = layout.rfind("<(", open) + 2;
    call_menu("Event " + layout.substr(number, layout.find(',', number) - number) + " clicked <0> 0");
    EXPECT_TRUE(DesktopSession::wait([&] { return chosen == "open"; })) << chosen;

    platform::set_tray_menu({{"quit", "Выход"}});
    EXPECT_TRUE(DesktopSession::wait([&] {
        return (layout = call_menu("GetLayout -- 0 -1 []")).contains("'Выход'");
    })) << layout;
    EXPECT_EQ(layout.find("'Открыть'"), std::string::npos) << layout;

    EXPECT_TRUE(shows());
    host.has_panel = false;  // icons are still taken, and nobody sees them
    EXPECT_FALSE(shows());
}

}  // namespace
