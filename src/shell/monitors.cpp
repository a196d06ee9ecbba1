#include <cmath>

#include "base/numbers.h"
#include "shell/shell.h"

namespace shell {

namespace {

double usable_scale(double scale) {
    return scale > 0 ? scale : 1.0;
}

template <class T>
T points(double pixels, double scale) {
    return base::saturate<T>(std::round(pixels / scale));  // halves away from zero
}

}  // namespace

std::vector<LogicalMonitor> monitors_logical(const std::vector<platform::Monitor>& monitors) {
    std::vector<LogicalMonitor> logical;
    for (const auto& monitor : monitors) {
        double scale = usable_scale(monitor.scale);
        logical.push_back({
            .x = points<int32_t>(monitor.area.x, scale),
            .y = points<int32_t>(monitor.area.y, scale),
            .width = points<uint32_t>(monitor.area.width, scale),
            .height = points<uint32_t>(monitor.area.height, scale),
            .work_x = points<int32_t>(monitor.work_area.x, scale),
            .work_y = points<int32_t>(monitor.work_area.y, scale),
            .work_width = points<uint32_t>(monitor.work_area.width, scale),
            .work_height = points<uint32_t>(monitor.work_area.height, scale),
            .scale = scale,
        });
    }
    return logical;
}

std::optional<platform::Monitor> monitor_at_point(const std::vector<platform::Monitor>& monitors, int32_t x,
                                                  int32_t y) {
    auto logical = monitors_logical(monitors);
    for (size_t i = 0; i < logical.size(); ++i) {
        const auto& area = logical[i];
        int64_t right = int64_t(area.x) + area.width, bottom = int64_t(area.y) + area.height;
        if (x >= area.x && x < right && y >= area.y && y < bottom) return monitors[i];
    }
    for (const auto& monitor : monitors)
        if (monitor.main) return monitor;
    return monitors.empty() ? std::nullopt : std::optional(monitors.front());
}

void place_window(const std::string& label, const platform::Rect& place) {
    platform::move_window(label, {place.x, place.y});
    platform::resize_window(label, {place.width, place.height});
    // A window manager may have shifted it while it was too big.
    platform::move_window(label, {place.x, place.y});
}

}  // namespace shell
