// Frameless windows are moved and resized from their pages.
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "platform/linux/gtk_window.h"

namespace platform::native {

namespace {

// Where a frameless window is taken hold of to resize it; the pages show the fitting pointer there.
constexpr double kEdge = 4, kCorner = 8;
constexpr double kStart = 3;  // a click that trembles isn't a drag
constexpr double kSmallest = 40;

const std::map<std::string, GdkWindowEdge, std::less<>> kEdges{{"North", GDK_WINDOW_EDGE_NORTH},
                                                               {"South", GDK_WINDOW_EDGE_SOUTH},
                                                               {"West", GDK_WINDOW_EDGE_WEST},
                                                               {"East", GDK_WINDOW_EDGE_EAST},
                                                               {"NorthWest", GDK_WINDOW_EDGE_NORTH_WEST},
                                                               {"NorthEast", GDK_WINDOW_EDGE_NORTH_EAST},
                                                               {"SouthWest", GDK_WINDOW_EDGE_SOUTH_WEST},
                                                               {"SouthEast", GDK_WINDOW_EDGE_SOUTH_EAST}};

// The name of the edge under a point of the window, empty in its middle.
std::string edge_at(const Window& window, double x, double y) {
    double width = gtk_widget_get_allocated_width(GTK_WIDGET(window.window));
    double height = gtk_widget_get_allocated_height(GTK_WIDGET(window.window));
    bool corner = std::min(x, width - x) < kCorner && std::min(y, height - y) < kCorner;
    double reach = corner ? kCorner : kEdge;
    std::string name = y < reach ? "North" : height - y <= reach ? "South" : "";
    return name + (x < reach ? "West" : width - x <= reach ? "East" : "");
}

bool has_own_edges(const Window& window) {
    const std::string& label = window.options.label;
    return !window.options.framed && window.options.resizable && !window.options.is_panel() &&
           !window_maximised(label) && !window_fullscreen(label);
}

// The window manager takes the pointer for the drag: the page gets its release from us.
void release_in_page(Window& window) {
    GdkEvent* event = gdk_event_new(GDK_BUTTON_RELEASE);
    GdkWindow* gdk = gtk_widget_get_window(GTK_WIDGET(window.view));
    event->button = window.press;
    event->button.type = GDK_BUTTON_RELEASE;
    event->button.window = GDK_WINDOW(g_object_ref(gdk));
    event->button.state |= GDK_BUTTON1_MASK;
    event->button.axes = nullptr;
    gdk_event_set_device(event,
                         gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_window_get_display(gdk))));
    gtk_widget_event(GTK_WIDGET(window.view), event);
    gdk_event_free(event);
}

void hand_to_manager(Window& window) {
    std::string edge = *std::exchange(window.drag, std::nullopt);
    release_in_page(window);
    window.pressed = false;
    auto button = static_cast<int>(window.press.button);
    auto x = static_cast<int>(window.press.x_root), y = static_cast<int>(window.press.y_root);
    if (edge.empty())
        gtk_window_begin_move_drag(window.window, button, x, y, window.press.time);
    else
        gtk_window_begin_resize_drag(window.window, kEdges.at(edge), button, x, y, window.press.time);
}

// Panels are unknown to the window manager.
void drag_panel(Window& window, double right, double down) {
    Rect place = window.drag_start;
    std::string_view edge = *window.drag;
    Size least{std::max(kSmallest, window.options.minimum.width),
               std::max(kSmallest, window.options.minimum.height)};
    if (edge.ends_with("East")) place.width = std::max(least.width, place.width + right);
    if (edge.ends_with("West")) place.width = std::max(least.width, place.width - right);
    if (edge.starts_with("South")) place.height = std::max(least.height, place.height + down);
    if (edge.starts_with("North")) place.height = std::max(least.height, place.height - down);
    place.x += edge.empty() ? right : edge.ends_with("West") ? window.drag_start.width - place.width : 0;
    place.y += edge.empty() ? down : edge.starts_with("North") ? window.drag_start.height - place.height : 0;
    move_window(window.options.label, {place.x, place.y});
    if (!edge.empty()) resize_window(window.options.label, {place.width, place.height});
}

gboolean on_press(GtkWidget*, GdkEventButton* event, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    window.press = *event;
    window.pressed = true;
    window.drag.reset();
    if (event->button != GDK_BUTTON_PRIMARY || !has_own_edges(window)) return GDK_EVENT_PROPAGATE;
    std::string edge = edge_at(window, event->x, event->y);
    if (edge.empty()) return GDK_EVENT_PROPAGATE;
    begin_drag(window, std::move(edge));
    return GDK_EVENT_STOP;
}

gboolean on_release(GtkWidget*, GdkEventButton*, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    window.pressed = false;
    window.drag.reset();
    return GDK_EVENT_PROPAGATE;
}

gboolean on_motion(GtkWidget*, GdkEventMotion* event, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    if (!window.drag || !window.pressed) return GDK_EVENT_PROPAGATE;
    double right = event->x_root - window.press.x_root, down = event->y_root - window.press.y_root;
    if (window.options.kind == WindowKind::panel)
        drag_panel(window, right, down);
    else if (std::hypot(right, down) >= kStart)
        hand_to_manager(window);
    return GDK_EVENT_STOP;
}

}  // namespace

void begin_drag(Window& window, std::string edge) {
    if (!window.pressed || (!edge.empty() && !kEdges.contains(edge))) return;
    window.drag = std::move(edge);
    window.drag_start = window_place(window.options.label).value_or(Rect{});
}

void listen_for_drags(Window& window) {
    g_signal_connect(window.view, "button-press-event", G_CALLBACK(on_press), &window);
    g_signal_connect(window.view, "button-release-event", G_CALLBACK(on_release), &window);
    g_signal_connect(window.view, "motion-notify-event", G_CALLBACK(on_motion), &window);
}

}  // namespace platform::native
