// What a window is made of before its page joins it.
#include <algorithm>
#include <mutex>

#include "platform/linux/gtk_window.h"
#include "platform/linux/object.h"
#include "platform/main_loop.h"
#include "platform/resources.h"

namespace platform::native {

namespace {

// The window manager knows nothing of a plain panel: only so it stays over other programs' full screens, on
// all desktops and without the focus. One that may take the keyboard needs the manager's help for that.
GtkWidget* plain_window(const WindowOptions& options) {
    if (options.kind == WindowKind::panel) return gtk_window_new(GTK_WINDOW_POPUP);
    GtkWidget* widget = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWindow* window = GTK_WINDOW(widget);
    gtk_window_set_focus_on_map(window, !options.is_panel() && !options.aside);
    if (!options.is_panel()) return widget;
    // Desktops list no utility among the windows to switch to.
    gtk_window_set_type_hint(
        window, options.skips_taskbar ? GDK_WINDOW_TYPE_HINT_UTILITY : GDK_WINDOW_TYPE_HINT_DIALOG);
    gtk_window_set_keep_above(window, TRUE);
    gtk_window_stick(window);
    return widget;
}

// What shows until the page has drawn for the first time.
void paint_dark(GtkWidget* window) {
    static GtkCssProvider* style = [] {
        GtkCssProvider* made = gtk_css_provider_new();
        gtk_css_provider_load_from_data(made, "window { background: #020a0d; }", -1, nullptr);
        return made;
    }();
    gtk_style_context_add_provider(gtk_widget_get_style_context(window), GTK_STYLE_PROVIDER(style),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

// The pages' titles show in the toolkit's own hints: those get the colours of the pages' ones.
void dress_hints() {
    GtkCssProvider* style = gtk_css_provider_new();
    gtk_css_provider_load_from_data(
        style,
        "tooltip.background { background: #181f24; border: 1px solid #343a3f; border-radius: 0; }"
        "tooltip label { color: #eaf9ff; }",
        -1, nullptr);
    gtk_style_context_add_provider_for_screen(gdk_screen_get_default(), GTK_STYLE_PROVIDER(style),
                                              GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    g_object_unref(style);
}

void make_transparent(GtkWidget* window) {
    if (GdkVisual* visual = gdk_screen_get_rgba_visual(gtk_widget_get_screen(window))) {
        gtk_widget_set_visual(window, visual);
        gtk_widget_set_app_paintable(window, TRUE);
    }
}

// After the first window, which needn't wait for pictures.
void set_own_icon() {
    GList* icons = nullptr;
    for (const char* name : {"icons/korvel-32.png", "icons/korvel-128.png"})
        if (GdkPixbuf* icon = gdk_pixbuf_new_from_file(resource(name).c_str(), nullptr))
            icons = g_list_append(icons, icon);
    gtk_window_set_default_icon_list(icons);
    for (Window* window : native::all_windows()) gtk_window_set_icon_list(window->window, icons);
    g_list_free_full(icons, g_object_unref);
}

Size that_fits(Size wanted, const WindowOptions& options) {
    if (options.is_panel()) return wanted;
    const Size most = largest_window(options.framed);
    return {std::min(wanted.width, most.width), std::min(wanted.height, most.height)};
}

}  // namespace

GtkWindow* new_window(const WindowOptions& options) {
    static std::once_flag first;
    std::call_once(first, [] {
        dress_hints();
        post(set_own_icon);
    });
    GtkWidget* widget = plain_window(options);
    GtkWindow* window = GTK_WINDOW(widget);
    if (options.is_panel()) {  // else a dialog of the main window takes the clicks on its buttons
        const Object<GtkWindowGroup> own(gtk_window_group_new());
        gtk_window_group_add_window(own.get(), window);
    }
    gtk_window_set_title(window, options.title.c_str());
    gtk_window_set_decorated(window, options.framed);
    const Size size = that_fits(options.size, options), minimum = that_fits(options.minimum, options);
    gtk_window_set_default_size(window, static_cast<int>(size.width), static_cast<int>(size.height));
    gtk_window_set_skip_taskbar_hint(window, options.skips_taskbar);
    gtk_window_set_skip_pager_hint(window, options.skips_taskbar);
    if (minimum.width > 0)
        gtk_widget_set_size_request(widget, static_cast<int>(minimum.width),
                                    static_cast<int>(minimum.height));
    if (options.transparent)
        make_transparent(widget);
    else if (options.foreign_address.empty())
        paint_dark(widget);
    if (options.position)
        gtk_window_move(window, static_cast<int>(options.position->x), static_cast<int>(options.position->y));
    else
        gtk_window_set_position(window, GTK_WIN_POS_CENTER);
    return window;
}

}  // namespace platform::native
