// Files dropped on a window: the page gets their paths, which the web view itself would keep from it.
#include <memory>
#include <utility>

#include "base/files.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/object.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"

namespace platform::native {

namespace {

constexpr const char* kEvent = "window:drag-drop";
constexpr int kLeaveDelay = 50;  // GTK tells of a leave also right before a drop

struct Drag {
    std::string label;
    base::Json paths = base::Json::array();
    Point position{};
    bool asked = false;   // for the list of files
    bool inside = false;  // the page was told of them
    uint64_t leaves = 0;
};

void tell(const Drag& drag, const char* type) {
    emit(kEvent,
         {{"type", type},
          {"paths", drag.paths},
          {"position", {{"x", drag.position.x}, {"y", drag.position.y}}}},
         drag.label);
}

// Drags of the page's own elements stay with the web view.
GdkAtom file_list(GtkWidget* widget, GdkDragContext* context) {
    GdkAtom wanted = gdk_atom_intern_static_string("text/uri-list");
    if (gtk_drag_get_source_widget(context) == widget) return GDK_NONE;
    for (GList* offered = gdk_drag_context_list_targets(context); offered; offered = offered->next)
        if (offered->data == wanted) return wanted;
    return GDK_NONE;
}

gboolean on_motion(GtkWidget* widget, GdkDragContext* context, gint x, gint y, guint time, gpointer data) {
    GdkAtom files = file_list(widget, context);
    if (files == GDK_NONE) return FALSE;
    auto& drag = *static_cast<Drag*>(data);
    drag.position = {double(x), double(y)};
    ++drag.leaves;
    gdk_drag_status(context, GDK_ACTION_COPY, time);
    if (drag.inside)
        tell(drag, "over");
    else if (!std::exchange(drag.asked, true))
        gtk_drag_get_data(widget, context, files, time);
    return TRUE;
}

void on_data(GtkWidget* widget, GdkDragContext* context, gint, gint, GtkSelectionData* selection, guint,
             guint, gpointer data) {
    auto& drag = *static_cast<Drag*>(data);
    if (!drag.asked || drag.inside || file_list(widget, context) == GDK_NONE) return;
    g_signal_stop_emission_by_name(widget, "drag-data-received");
    drag.paths = base::Json::array();
    char** uris = gtk_selection_data_get_uris(selection);
    for (char** uri = uris; uri && *uri; ++uri) {
        // What lies on a phone or in the network has a path where the desktop has mounted it.
        char* path = g_file_get_path(Object<GFile>(g_file_new_for_uri(*uri)).get());
        if (path) drag.paths.push_back(base::path_text(path));
        g_free(path);
    }
    g_strfreev(uris);
    if (drag.paths.empty()) return;
    drag.inside = true;
    tell(drag, "enter");
}

void end(Drag& drag, const char* type) {
    if (drag.inside) tell(drag, type);
    drag.asked = drag.inside = false;
    ++drag.leaves;
}

void on_leave(GtkWidget* widget, GdkDragContext* context, guint, gpointer data) {
    auto* drag = static_cast<Drag*>(data);
    if (file_list(widget, context) == GDK_NONE) return;
    g_signal_stop_emission_by_name(widget, "drag-leave");
    std::shared_ptr<void> view(g_object_ref(widget), g_object_unref);  // the drag's owner
    post_after(kLeaveDelay, [view, drag, label = drag->label, leave = ++drag->leaves] {
        if (find_window(label) && drag->leaves == leave) end(*drag, "leave");
    });
}

gboolean on_drop(GtkWidget* widget, GdkDragContext* context, gint x, gint y, guint time, gpointer data) {
    if (file_list(widget, context) == GDK_NONE) return FALSE;
    auto& drag = *static_cast<Drag*>(data);
    drag.position = {double(x), double(y)};
    gtk_drag_finish(context, drag.inside, FALSE, time);
    end(drag, "drop");
    return TRUE;
}

}  // namespace

void accept_files(Window& window) {
    auto* drag = new Drag{.label = window.options.label};
    GtkWidget* view = GTK_WIDGET(window.view);
    g_object_set_data_full(G_OBJECT(view), "korvel-drag", drag,
                           [](gpointer data) { delete static_cast<Drag*>(data); });
    g_signal_connect(view, "drag-motion", G_CALLBACK(on_motion), drag);
    g_signal_connect(view, "drag-data-received", G_CALLBACK(on_data), drag);
    g_signal_connect(view, "drag-leave", G_CALLBACK(on_leave), drag);
    g_signal_connect(view, "drag-drop", G_CALLBACK(on_drop), drag);
}

}  // namespace platform::native
