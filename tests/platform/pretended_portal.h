#pragma once

#include <gio/gio.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/text.h"
#include "desktop_session.h"
#include "platform/linux/bus.h"

// The desktop's portals, and the services beside them, as far as a test answers for them.
class PretendedPortal {
public:
    static constexpr const char* kPath = "/org/freedesktop/portal/desktop";
    static constexpr const char* kSession =
        "/org/freedesktop/portal/desktop/session/1";  // the one that can be closed

    struct Call {
        GDBusMethodInvocation* invocation;
        std::string method, interface;
        GVariant* arguments;

        void answer(GVariant* values = nullptr) const {
            g_dbus_method_invocation_return_value(invocation, values);
        }
        GVariant* options() const {
            return g_variant_get_child_value(arguments, g_variant_n_children(arguments) - 1);
        }
        std::string option(const char* name) const {
            const char* text = "";
            g_variant_lookup(options(), name, "&s", &text);
            return text;
        }
        std::string request() const {
            const std::string sender = g_dbus_method_invocation_get_sender(invocation) + 1;
            return fmt::format("{}/request/{}/{}", kPath, base::replace_all(sender, ".", "_"),
                               option("handle_token"));
        }
        // What takes the user's decision is answered by a signal.
        void decide(GVariant* details, guint32 code = 0) const {
            g_dbus_connection_emit_signal(g_dbus_method_invocation_get_connection(invocation),
                                          g_dbus_method_invocation_get_sender(invocation), request().c_str(),
                                          "org.freedesktop.portal.Request", "Response",
                                          g_variant_new("(u@a{sv})", code, details), nullptr);
            answer(g_variant_new("(o)", request().c_str()));
        }
    };

    // The calls come on a thread of its own.
    PretendedPortal(const std::string& interfaces, std::function<void(const Call&)> on_call)
        : node_(g_dbus_node_info_new_for_xml(("<node>" + interfaces + "</node>").c_str(), nullptr)),
          on_call_(std::move(on_call)) {
        thread_ = std::thread([this] {
            g_main_context_push_thread_default(context_);
            appear();
            g_main_loop_run(loop_);
            for (const auto& bus : buses_)
                g_dbus_connection_close_sync(bus.get(), nullptr, nullptr);  // and the names are free
            g_main_context_pop_thread_default(context_);
        });
        EXPECT_TRUE(DesktopSession::wait([&] { return ready_.load(); }));
    }
    ~PretendedPortal() {
        g_main_loop_quit(loop_);
        thread_.join();
    }

    void signal(const char* path, const std::string& interface, const char* name,
                GVariant* arguments = nullptr) {
        g_dbus_connection_emit_signal(buses_.back().get(), nullptr, path, interface.c_str(), name, arguments,
                                      nullptr);
    }

    // Another one takes its place at once.
    void crash() {
        ready_ = false;
        g_main_context_invoke(
            context_,
            [](gpointer self) -> gboolean {
                static_cast<PretendedPortal*>(self)->appear();
                return G_SOURCE_REMOVE;
            },
            this);
        EXPECT_TRUE(DesktopSession::wait([&] { return ready_.load(); }));
    }

    // Only the side that the portals ask.
    static void crash_desktop() {
        char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        const auto bus = platform::native::connect_to_bus(address);
        g_free(address);
        g_variant_unref(g_dbus_connection_call_sync(
            bus.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", "org.freedesktop.impl.portal.desktop.test", 0), nullptr,
            G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        g_dbus_connection_close_sync(bus.get(), nullptr, nullptr);
    }

private:
    void appear() {
        char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        buses_.push_back(platform::native::connect_to_bus(address));
        g_free(address);
        for (GDBusInterfaceInfo** each = node_->interfaces; *each; ++each) offer(*each);
        own("org.freedesktop.portal.Desktop", [](GDBusConnection*, const char*, gpointer self) {
            static_cast<PretendedPortal*>(self)->ready_ = true;
        });
    }

    void own(const char* name, GBusNameAcquiredCallback owned) {
        constexpr auto kFlags = static_cast<GBusNameOwnerFlags>(G_BUS_NAME_OWNER_FLAGS_ALLOW_REPLACEMENT |
                                                                G_BUS_NAME_OWNER_FLAGS_REPLACE);
        g_bus_own_name_on_connection(buses_.back().get(), name, kFlags, owned, nullptr, this, nullptr);
    }

    void offer(GDBusInterfaceInfo* interface) {
        static const GDBusInterfaceVTable table{
            [](GDBusConnection*, const char*, const char*, const char* interface, const char* method,
               GVariant* arguments, GDBusMethodInvocation* invocation, gpointer self) {
                static_cast<PretendedPortal*>(self)->on_call_({invocation, method, interface, arguments});
            },
            [](GDBusConnection*, const char*, const char*, const char*, const char*, GError**, gpointer) {
                return g_variant_new_uint32(7);  // a version, or all that there is
            },
            nullptr,
            {}};
        const std::string name = interface->name;
        std::string path = name.ends_with(".Session") ? kSession : kPath;
        if (!name.contains(".portal.") || name.contains(".impl.")) {  // a service of its own
            path = "/" + base::replace_all(name, ".", "/");
            own(name.c_str(), nullptr);
        }
        g_dbus_connection_register_object(buses_.back().get(), path.c_str(), interface, &table, this, nullptr,
                                          nullptr);
    }

    GDBusNodeInfo* const node_;
    const std::function<void(const Call&)> on_call_;
    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, FALSE);
    std::vector<platform::native::Object<GDBusConnection>> buses_;  // the last one has the names
    std::atomic<bool> ready_ = false;
    std::thread thread_;
};
