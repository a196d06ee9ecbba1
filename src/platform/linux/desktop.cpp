#include "platform/desktop.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gio/gdesktopappinfo.h>
#include <gio/gio.h>
#include <gtk/gtk.h>

#include <memory>

#include "base/files.h"
#include "base/http.h"
#include "base/text.h"
#include "platform/identity.h"
#include "platform/linux/object.h"
#include "platform/main_loop.h"
#include "platform/programs.h"

namespace platform {

using native::Object;

namespace {

std::unexpected<base::Error> failure(GError* error) {
    std::string text = error ? error->message : "неизвестная ошибка";
    g_clear_error(&error);
    return base::fail_text(std::move(text));
}

Object<GFile> file_of(const std::filesystem::path& path) {
    return Object<GFile>(g_file_new_for_path(path.c_str()));
}

std::string uri_of(const std::filesystem::path& path) {
    char* uri = g_file_get_uri(file_of(path).get());
    std::string text = uri;
    g_free(uri);
    return text;
}

base::Result<> launch(const std::string& uri) {
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(uri.c_str(), nullptr, &error)) return {};
    if (!g_error_matches(error, G_IO_ERROR, G_IO_ERROR_NOT_SUPPORTED)) return failure(error);
    g_error_free(error);
    return base::fail("в системе нет программы, которая это откроет");
}

}  // namespace

void show_failure(const std::string& text) {
    GtkWidget* message = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR,
                                                GTK_BUTTONS_CLOSE, "%s", text.c_str());
    gtk_window_set_title(GTK_WINDOW(message), kApplicationName);
    gtk_dialog_run(GTK_DIALOG(message));
    gtk_widget_destroy(message);
}

namespace {

GtkWidget* work_window = nullptr;
GtkWidget* work_bar = nullptr;

}  // namespace

void show_work(const std::string& text, double part) {
    if (!work_window) {
        work_window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        gtk_window_set_title(GTK_WINDOW(work_window), kApplicationName);
        gtk_window_set_position(GTK_WINDOW(work_window), GTK_WIN_POS_CENTER);
        gtk_window_set_resizable(GTK_WINDOW(work_window), FALSE);
        gtk_container_set_border_width(GTK_CONTAINER(work_window), 24);
        g_signal_connect(work_window, "delete-event", G_CALLBACK(gtk_true), nullptr);  // the work goes on
        GtkWidget* box = gtk_box_new(GTK_ORIENTATION_VERTICAL, 16);
        work_bar = gtk_progress_bar_new();
        gtk_box_pack_start(GTK_BOX(box), gtk_label_new(text.c_str()), FALSE, FALSE, 0);
        gtk_box_pack_start(GTK_BOX(box), work_bar, FALSE, FALSE, 0);
        gtk_container_add(GTK_CONTAINER(work_window), box);
        gtk_widget_show_all(work_window);
    }
    gtk_progress_bar_set_fraction(GTK_PROGRESS_BAR(work_bar), part);
}

void end_work() {
    if (work_window) gtk_widget_destroy(work_window);
    work_window = nullptr;
}

void notify(const std::string& title, const std::string& text) {
    Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return;
    char* markup = g_markup_escape_text(base::repair_utf8(text).c_str(), -1);
    g_dbus_connection_call(bus.get(), "org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                           "org.freedesktop.Notifications", "Notify",
                           g_variant_new("(susssasa{sv}i)", kApplicationName, 0, kApplicationId,
                                         title.c_str(), markup, nullptr, nullptr, -1),
                           nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    g_free(markup);
}

std::optional<std::string> proxy_for(const std::string& address) {
    char** found = g_proxy_resolver_lookup(g_proxy_resolver_get_default(), address.c_str(), nullptr, nullptr);
    if (!found) return std::nullopt;
    const std::string first = *found ? *found : "";
    g_strfreev(found);
    if (first.starts_with("direct:")) return "";
    if (first.starts_with("socks:")) return "socks5" + first.substr(5);
    return first;
}

base::Result<> open_address(std::string_view address) {
    auto url = base::parse_url(address);
    bool allowed = url && (url->scheme == "http" || url->scheme == "https");
    std::string start = base::lower_ascii(address.substr(0, 7));
    allowed = allowed || start == "mailto:" || start.starts_with("tel:");
    if (!allowed) return base::fail("Not allowed to open url {}", address);
    return launch(std::string(address));
}

base::Result<> open_path(const std::filesystem::path& path) {
    std::error_code missing;
    if (!std::filesystem::exists(path, missing)) return base::system_failure(ENOENT);
    return launch(uri_of(path));
}

base::Result<> show_in_folder(const std::filesystem::path& path) {
    std::string uri = uri_of(path);
    const char* uris[] = {uri.c_str(), nullptr};
    if (Object<GDBusConnection> bus{g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)}; bus) {
        GVariant* answer = g_dbus_connection_call_sync(
            bus.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
            "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", uris, ""), nullptr,
            G_DBUS_CALL_FLAGS_NONE, 5000, nullptr, nullptr);
        if (answer) {
            g_variant_unref(answer);
            return {};
        }
    }
    return open_path(path.parent_path());  // no file manager that can select an item
}

base::Result<> move_to_trash(const std::filesystem::path& path) {
    GError* error = nullptr;
    if (!g_file_trash(file_of(path).get(), nullptr, &error)) return failure(error);
    return {};
}

namespace {

// The installed program that a name stands for: its desktop id, its executable, else the beginning of either.
Object<GAppInfo> find_application(const std::string& program) {
    if (GDesktopAppInfo* exact = g_desktop_app_info_new((program + ".desktop").c_str()))
        return Object<GAppInfo>(G_APP_INFO(exact));
    std::string wanted = base::lower(base::file_name(program));
    if (wanted.empty()) return nullptr;
    GAppInfo* candidate = nullptr;
    GList* all = g_app_info_get_all();
    for (GList* item = all; item; item = item->next) {
        auto* info = G_APP_INFO(item->data);
        const char* id = g_app_info_get_id(info);
        const char* executable = g_app_info_get_executable(info);
        const char* name = g_app_info_get_name(info);
        bool exact = false;
        for (std::string known :
             {id ? std::filesystem::path(id).stem().native() : "",
              executable ? base::file_name(executable) : "", std::string(name ? name : "")}) {
            known = base::lower(known);
            exact |= known == wanted;
            if (!candidate && known.starts_with(wanted)) candidate = info;
        }
        if (exact) {
            candidate = info;
            break;
        }
    }
    if (candidate) g_object_ref(candidate);
    g_list_free_full(all, g_object_unref);
    return Object<GAppInfo>(candidate);
}

// Icon themes belong to the main thread; the picture itself is read here.
std::string icon_file(GIcon* icon, int size) {
    auto path = std::make_shared<std::string>();
    g_object_ref(icon);
    bool looked = run_on_main_sync([path, icon, size] {
        GtkIconInfo* info = gtk_icon_theme_lookup_by_gicon(gtk_icon_theme_get_default(), icon, size,
                                                           GTK_ICON_LOOKUP_FORCE_SIZE);
        if (const char* file = info ? gtk_icon_info_get_filename(info) : nullptr) *path = file;
        g_clear_object(&info);
        g_object_unref(icon);
    });
    return looked ? *path : std::string();
}

}  // namespace

std::optional<std::string> program_icon(const std::string& program, int size) {
    Object<GAppInfo> application = find_application(desktop_id(program));
    GIcon* icon = application ? g_app_info_get_icon(application.get()) : nullptr;
    if (!icon) return std::nullopt;
    std::string file = icon_file(icon, size);
    if (file.empty()) return std::nullopt;
    Object<GdkPixbuf> picture(gdk_pixbuf_new_from_file_at_size(file.c_str(), size, size, nullptr));
    char* bytes = nullptr;
    gsize length = 0;
    if (!picture || !gdk_pixbuf_save_to_buffer(picture.get(), &bytes, &length, "png", nullptr, nullptr))
        return std::nullopt;
    std::string png(bytes, length);
    g_free(bytes);
    return png;
}

}  // namespace platform
