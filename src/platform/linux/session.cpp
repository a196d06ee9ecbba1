#include "platform/linux/session.h"

#include <gdk/gdkx.h>
#include <gio/gio.h>

#include <string>
#include <string_view>
#include <utility>

#include "platform/identity.h"
#include "platform/linux/x11.h"

namespace platform::native {

namespace {

constexpr const char* kManager = "org.gnome.SessionManager";
constexpr const char* kClient = "org.gnome.SessionManager.ClientPrivate";

struct Session {
    GDBusConnection* bus = nullptr;
    std::string start;   // by which the manager knows the program that it started at login
    std::string client;  // our object there
    std::function<void()> ending, locked;
    bool waits = false, is_locked = false;
};

Session& session() {
    static auto* session = new Session;
    return *session;
}

void agree() {
    GVariant* answer = g_variant_new("(bs)", TRUE, "");
    g_dbus_connection_call(session().bus, kManager, session().client.c_str(), kClient, "EndSessionResponse",
                           answer, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr, nullptr);
}

void on_signal(GDBusConnection*, const char*, const char*, const char*, const char* name, GVariant*,
               gpointer) {
    std::string_view signal = name;
    if (signal == "QueryEndSession") agree();
    if (signal != "EndSession" && signal != "Stop") return;
    session().waits = signal == "EndSession";
    if (session().ending) session().ending();
}

// Every desktop's lock screen tells it alike, under a name of its own.
void on_lock_screen(GDBusConnection*, const char*, const char*, const char* interface, const char*,
                    GVariant* active, gpointer) {
    gboolean locked = FALSE;
    if (!std::string_view(interface).ends_with(".ScreenSaver")) return;
    if (g_variant_is_of_type(active, G_VARIANT_TYPE("(b)"))) g_variant_get(active, "(b)", &locked);
    session().is_locked = locked;
    if (locked && session().locked) session().locked();
}

// i3lock tells nobody, but its window, which covers all others, bears its name.
GdkFilterReturn on_desktop_event(GdkXEvent* event, GdkEvent*, gpointer) {
    const XMapEvent& shown = static_cast<XEvent*>(event)->xmap;
    if (shown.type != MapNotify || !shown.override_redirect) return GDK_FILTER_CONTINUE;
    static auto* server = new XServer;
    const auto window = static_cast<xcb_window_t>(shown.window);
    if (server->text(window, "WM_CLASS").starts_with("i3lock") && session().locked) session().locked();
    return GDK_FILTER_CONTINUE;
}

void watch_desktop() {
    GdkWindow* root = gdk_get_default_root_window();
    gdk_window_set_events(root,
                          static_cast<GdkEventMask>(gdk_window_get_events(root) | GDK_SUBSTRUCTURE_MASK));
    gdk_window_add_filter(root, on_desktop_event, nullptr);
}

void on_registered(GObject* bus, GAsyncResult* result, gpointer) {
    GVariant* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr);
    if (!answer) return;  // no such manager
    const char* client = "";
    g_variant_get(answer, "(&o)", &client);
    session().client = client;
    g_variant_unref(answer);
    g_dbus_connection_signal_subscribe(session().bus, kManager, kClient, nullptr, session().client.c_str(),
                                       nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_signal, nullptr, nullptr);
}

void on_bus(GObject*, GAsyncResult* result, gpointer) {
    session().bus = g_bus_get_finish(result, nullptr);
    if (!session().bus) return;
    g_dbus_connection_signal_subscribe(session().bus, nullptr, nullptr, "ActiveChanged", nullptr, nullptr,
                                       G_DBUS_SIGNAL_FLAGS_NONE, on_lock_screen, nullptr, nullptr);
    GVariant* who = g_variant_new("(ss)", kApplicationId, session().start.c_str());
    g_dbus_connection_call(session().bus, kManager, "/org/gnome/SessionManager", kManager, "RegisterClient",
                           who, G_VARIANT_TYPE("(o)"), G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr,
                           on_registered, nullptr);
}

}  // namespace

void watch_session(std::function<void()> ending, std::function<void()> locked) {
    session().ending = std::move(ending);
    session().locked = std::move(locked);
    // An editor that is opened from here would be refused under the same name, and not asked to save at the
    // end of the session.
    constexpr const char* kStart = "DESKTOP_AUTOSTART_ID";
    if (const char* start = g_getenv(kStart)) session().start = start;
    g_unsetenv(kStart);
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, on_bus, nullptr);
    watch_desktop();
}

bool screen_is_locked() {
    if (session().is_locked) return true;
    static auto* server = new XServer;  // XScreenSaver tells it here
    if (!server->works()) return false;
    const auto status = server->numbers(server->root(), "_SCREENSAVER_STATUS");
    return !status.empty() && status[0] != 0;
}

void let_session_end() {
    if (!std::exchange(session().waits, false)) return;
    agree();
    g_dbus_connection_flush_sync(session().bus, nullptr, nullptr);
}

}  // namespace platform::native
