#include "platform/linux/cast_tokens.h"

#include <algorithm>
#include <vector>

#include "base/log.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/bus.h"
#include "platform/linux/portals.h"
#include "platform/linux/x11.h"
#include "platform/secrets.h"

namespace platform::native {

namespace {

Variant ask_service(const char* name, const char* path, const char* method, GVariant* arguments,
                    std::string* refusal = nullptr) {
    constexpr int kPatience = 2000;  // ms
    const auto bus = session_bus();
    GError* error = nullptr;
    Variant answer(bus ? g_dbus_connection_call_sync(bus.get(), name, path, name, method, arguments, nullptr,
                                                     G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, &error)
                       : nullptr);
    if (error && refusal) *refusal = error->message;
    g_clear_error(&error);
    return answer;
}

std::string connector_of(uint32_t display) {
    XServer server;
    if (!server.works()) return "";
    const Answer<xcb_get_atom_name_reply_t> name(
        xcb_get_atom_name_reply(server.get(), xcb_get_atom_name(server.get(), display), nullptr));
    return name ? std::string(xcb_get_atom_name_name(name.get()),
                              static_cast<size_t>(xcb_get_atom_name_name_length(name.get())))
                : "";
}

// What stands on the monitor's back: docks give it another connector each time. Other desktops than GNOME
// tell only the connector.
std::string monitor_name(uint32_t display) {
    const std::string connector = connector_of(display);
    const Variant state = ask_service("org.gnome.Mutter.DisplayConfig", "/org/gnome/Mutter/DisplayConfig",
                                      "GetCurrentState", nullptr);
    if (!state) return connector;
    const Variant monitors(g_variant_get_child_value(state.get(), 1));
    std::vector<std::string> names;
    std::string own;
    for (size_t i = 0; i < g_variant_n_children(monitors.get()); ++i) {
        const Variant monitor(g_variant_get_child_value(monitors.get(), i));
        const char *place = "", *vendor = "", *product = "", *serial = "";
        g_variant_get_child(monitor.get(), 0, "(&s&s&s&s)", &place, &vendor, &product, &serial);
        names.push_back(fmt::format("{} {} {}", vendor, product, serial));
        if (place == connector) own = names.back();
    }
    return std::ranges::count(names, own) == 1 ? own : fmt::format("{} {}", own, connector);
}

// The desktop would then ask its user anew.
bool is_revoked(const std::string& token) {
    std::string refusal;
    const Variant entry = ask_service("org.freedesktop.impl.portal.PermissionStore",
                                      "/org/freedesktop/impl/portal/PermissionStore", "Lookup",
                                      g_variant_new("(ss)", "screencast", token.c_str()), &refusal);
    if (!entry) return refusal.contains("NotFound");
    const Variant programs(g_variant_get_child_value(entry.get(), 0));
    const Variant ours(g_variant_lookup_value(programs.get(), kApplicationId, nullptr));
    return !ours;
}

std::string secret_name(uint32_t display) {
    return fmt::format("screen-cast {}", monitor_name(display));
}

}  // namespace

std::string read_cast_token(uint32_t display) {
    const auto kept = read_secret(kApplicationId, secret_name(display));
    const std::string token = kept ? kept->value_or("") : "";
    return token.empty() || is_revoked(token) ? "" : token;
}

void keep_cast_token(uint32_t display, const std::string& token) {
    if (token.empty()) return;
    base::run_on_pool([=] {  // the user may be asked for a password first
        if (auto kept = set_secret(kApplicationId, secret_name(display), token); !kept)
            base::log_warn("разрешение на запись экрана придётся дать и в следующий раз: {}",
                           kept.error().text);
    });
}

}  // namespace platform::native
