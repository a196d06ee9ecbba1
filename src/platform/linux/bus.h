#pragma once

#include <gio/gio.h>

#include "platform/linux/object.h"

namespace platform::native {

// The desktop session's message bus; null without one. From any thread.
inline Object<GDBusConnection> session_bus() {
    return Object<GDBusConnection>(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
}

// A connection of its own to a bus; null when nobody answers there.
Object<GDBusConnection> connect_to_bus(const char* address);

// Asks the bus itself. Null when it refuses.
GVariant* ask_bus(const char* method, GVariant* arguments);
bool is_on_bus(const char* name);

}  // namespace platform::native
