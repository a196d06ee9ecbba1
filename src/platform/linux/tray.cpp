#include "platform/tray.h"

#include <gtk/gtk.h>
#include <libayatana-appindicator/app-indicator.h>

#include <filesystem>
#include <map>

#include "platform/identity.h"
#include "platform/linux/bus.h"
#include "platform/linux/x11.h"
#include "platform/web_view.h"

namespace platform {

namespace {

constexpr const char* kWatcher = "org.kde.StatusNotifierWatcher";
constexpr int kAnswerLimit = 1000;  // ms

struct Tray {
    AppIndicator* indicator = nullptr;
    std::function<void(const std::string&)> chosen;
    std::map<std::string, GtkWidget*> items;  // of the menu that shows
};

Tray& tray() {
    static auto* tray = new Tray;
    return *tray;
}

void on_chosen(GtkMenuItem* item, gpointer) {
    std::string id = static_cast<const char*>(g_object_get_data(G_OBJECT(item), "id"));
    if (tray().chosen) tray().chosen(id);
}

void tell_change() {
    emit("tray:changed", {{"tray", tray_shows()}});
}

// The watcher takes icons also while no panel has a place for them. One that doesn't answer has the benefit
// of the doubt.
bool watcher_has_host() {
    auto bus = native::session_bus();
    GVariant* answer = g_dbus_connection_call_sync(
        bus.get(), kWatcher, "/StatusNotifierWatcher", "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", kWatcher, "IsStatusNotifierHostRegistered"), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NO_AUTO_START, kAnswerLimit, nullptr, nullptr);
    if (!answer) return true;
    GVariant* value = nullptr;
    g_variant_get(answer, "(v)", &value);
    bool has = !g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) || g_variant_get_boolean(value);
    g_variant_unref(value);
    g_variant_unref(answer);
    return has;
}

void follow_hosts() {
    auto bus = native::session_bus();
    if (!bus) return;
    for (const char* change : {"StatusNotifierHostRegistered", "StatusNotifierHostUnregistered"})
        g_dbus_connection_signal_subscribe(
            bus.get(), nullptr, kWatcher, change, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
            [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*, gpointer) {
                tell_change();
            },
            nullptr, nullptr);
}

// Where no watcher listens on the message bus, the library puts the icon there.
bool has_old_tray() {
    native::XServer server;
    if (!server.works()) return false;
    xcb_atom_t tray = server.atom("_NET_SYSTEM_TRAY_S0");
    native::Answer<xcb_get_selection_owner_reply_t> owner(
        xcb_get_selection_owner_reply(server.get(), xcb_get_selection_owner(server.get(), tray), nullptr));
    return owner && owner->owner != XCB_NONE;
}

GtkWidget* make_item(const MenuItem& item) {
    GtkWidget* widget = gtk_menu_item_new_with_label(item.text.c_str());
    g_object_set_data_full(G_OBJECT(widget), "id", g_strdup(item.id.c_str()), g_free);
    g_signal_connect(widget, "activate", G_CALLBACK(on_chosen), nullptr);
    tray().items[item.id] = widget;
    return widget;
}

}  // namespace

void create_tray(const std::string& icon_file, const std::string& title, const Menu& menu,
                 std::function<void(const std::string&)> chosen) {
    tray().chosen = std::move(chosen);
    const std::filesystem::path icon = icon_file, icons = icon.parent_path();
    // Without a tray host the library looks for this folder among GTK's, and reads past their end if it is
    // missing.
    gtk_icon_theme_append_search_path(gtk_icon_theme_get_default(), icons.c_str());
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"  // its successor is no part of Debian 12
    tray().indicator = app_indicator_new(kApplicationId, "", APP_INDICATOR_CATEGORY_APPLICATION_STATUS);
#pragma GCC diagnostic pop
    g_signal_connect(tray().indicator, APP_INDICATOR_SIGNAL_CONNECTION_CHANGED, G_CALLBACK(tell_change),
                     nullptr);
    follow_hosts();
    app_indicator_set_icon_theme_path(tray().indicator, icons.c_str());
    app_indicator_set_icon_full(tray().indicator, icon.stem().c_str(), kApplicationName);
    set_tray_title(title);
    set_tray_menu(menu);
    app_indicator_set_status(tray().indicator, APP_INDICATOR_STATUS_ACTIVE);
}

bool tray_shows() {
    return native::is_on_bus(kWatcher) ? watcher_has_host() : has_old_tray();
}

void set_tray_menu(const Menu& menu) {
    if (!tray().indicator) return;
    tray().items.clear();
    GtkWidget* widget = gtk_menu_new();
    for (const MenuItem& item : menu) gtk_menu_shell_append(GTK_MENU_SHELL(widget), make_item(item));
    gtk_widget_show_all(widget);
    app_indicator_set_menu(tray().indicator, GTK_MENU(widget));
}

void set_tray_item_text(const std::string& id, const std::string& text) {
    auto item = tray().items.find(id);
    if (item != tray().items.end()) gtk_menu_item_set_label(GTK_MENU_ITEM(item->second), text.c_str());
}

void set_tray_title(const std::string& title) {
    if (tray().indicator) app_indicator_set_title(tray().indicator, title.c_str());
}

}  // namespace platform
