#include "platform/linux/bus.h"

namespace platform::native {

Object<GDBusConnection> connect_to_bus(const char* address) {
    constexpr auto kFlags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                              G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    return Object<GDBusConnection>(
        g_dbus_connection_new_for_address_sync(address, kFlags, nullptr, nullptr, nullptr));
}

GVariant* ask_bus(const char* method, GVariant* arguments) {
    auto bus = session_bus();
    if (!bus) return nullptr;
    return g_dbus_connection_call_sync(bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                       "org.freedesktop.DBus", method, arguments, nullptr,
                                       G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
}

bool is_on_bus(const char* name) {
    gboolean owned = FALSE;
    GVariant* answer = ask_bus("NameHasOwner", g_variant_new("(s)", name));
    if (answer) g_variant_get(answer, "(b)", &owned);
    g_clear_pointer(&answer, g_variant_unref);
    return owned;
}

}  // namespace platform::native
