#include <algorithm>
#include <atomic>

#include "platform/linux/gtk_window.h"
#include "platform/screen.h"

namespace platform {

namespace {

std::atomic<double> scale_now = 1;

// A wide screen may be split into monitors; GDK knows only the one that has its output.
void add_parts_of_screens(std::vector<Monitor>& list) {
    for (const auto& [id, area, is_main] : screen().displays()) {
        const Point centre{area.x + area.width / 2, area.y + area.height / 2};
        const bool known = std::ranges::any_of(list, [&](const Monitor& monitor) {
            const Rect& place = monitor.area;
            return centre.x >= place.x && centre.x < place.x + place.width && centre.y >= place.y &&
                   centre.y < place.y + place.height;
        });
        if (!known)
            list.push_back({.name = "", .area = area, .work_area = area, .scale = list.front().scale});
    }
}

}  // namespace

namespace native {

Rect rect_of(const GdkRectangle& area, double scale) {
    return {area.x * scale, area.y * scale, area.width * scale, area.height * scale};
}

Size largest_window(bool framed) {
    GdkDisplay* display = gdk_display_get_default();
    int x, y;
    gdk_device_get_position(gdk_seat_get_pointer(gdk_display_get_default_seat(display)), nullptr, &x, &y);
    GdkRectangle free;
    gdk_monitor_get_workarea(gdk_display_get_monitor_at_point(display, x, y), &free);
    const int title_bar = framed ? 40 : 0;  // as high as they come
    return {static_cast<double>(free.width), static_cast<double>(free.height - title_bar)};
}

void follow_scale() {
    auto read = [](GdkScreen* screen) {
        GdkMonitor* monitor = gdk_display_get_monitor(gdk_screen_get_display(screen), 0);
        if (monitor) scale_now = gdk_monitor_get_scale_factor(monitor);
    };
    GdkScreen* screen = gdk_screen_get_default();
    g_signal_connect(screen, "monitors-changed", G_CALLBACK(+read), nullptr);
    read(screen);
}

}  // namespace native

std::vector<Monitor> monitors() {
    std::vector<Monitor> list;
    GdkDisplay* display = gdk_display_get_default();
    for (int i = 0; display && i < gdk_display_get_n_monitors(display); ++i) {
        GdkMonitor* monitor = gdk_display_get_monitor(display, i);
        GdkRectangle area, work;
        gdk_monitor_get_geometry(monitor, &area);
        gdk_monitor_get_workarea(monitor, &work);
        double scale = gdk_monitor_get_scale_factor(monitor);
        const char* model = gdk_monitor_get_model(monitor);
        list.push_back({.name = model ? model : "",
                        .area = native::rect_of(area, scale),
                        .work_area = native::rect_of(work, scale),
                        .scale = scale,
                        .main = static_cast<bool>(gdk_monitor_is_primary(monitor))});
    }
    if (!list.empty()) add_parts_of_screens(list);
    if (!list.empty() && std::ranges::none_of(list, &Monitor::main)) list.front().main = true;
    std::ranges::stable_partition(list, &Monitor::main);
    return list;
}

double desktop_scale() {
    return scale_now;
}

bool screen_is_composited() {
    GdkScreen* screen = gdk_screen_get_default();
    return screen && gdk_screen_is_composited(screen);
}

}  // namespace platform
