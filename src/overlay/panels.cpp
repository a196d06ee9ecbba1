#include "overlay/panels.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/time.h"
#include "config/config.h"
#include "overlay/overlay.h"
#include "platform/screen.h"
#include "shell/shell.h"

namespace overlay {

using platform::Point;
using platform::Rect;
using platform::Size;

namespace {

constexpr double kMargin = 24, kBottomMargin = 16;

Rect in_points(const Rect& pixels, double scale) {
    if (scale <= 0) scale = 1;
    return {pixels.x / scale, pixels.y / scale, pixels.width / scale, pixels.height / scale};
}

bool holds_centre(const Rect& area, const Rect& rect) {
    double x = rect.x + rect.width / 2, y = rect.y + rect.height / 2;
    return x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
}

double overlap(const Rect& a, const Rect& b) {
    return std::max(0.0, std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x)) *
           std::max(0.0, std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y));
}

bool make_window(const Panel& panel, std::optional<Point> position) {
    int64_t begun = base::steady_millis();
    auto made = platform::create_window({
        .label = panel.label,
        .page = panel.page,
        .title = panel.title,
        .size = panel.size,
        .minimum = panel.minimum,
        .position = position,
        .kind = panel.takes_keys ? platform::WindowKind::key_panel : platform::WindowKind::panel,
        .resizable = panel.minimum.width > 0,
        .transparent = true,
        .visible = false,
        .skips_taskbar = !panel.in_switcher,
        .follows_text = panel.follows_text,
        .needs_webgl = panel.needs_webgl,
        .translucent = panel.translucent,
    });
    if (made)
        base::log_info("плашка «{}» создана за {} мс", panel.label, base::steady_millis() - begun);
    else
        base::log_error("плашка «{}» не создалась: {}", panel.label, made.error().text);
    return made.has_value();
}

}  // namespace

Size enlarged(Size size) {
    return {std::ceil(size.width * platform::text_scale()), std::ceil(size.height * platform::text_scale())};
}

bool prepare_panel(const Panel& panel) {
    return platform::window_exists(panel.label) || make_window(panel, std::nullopt);
}

bool show_panel(const Panel& panel, std::optional<Point> position) {
    if (!platform::window_exists(panel.label) && !make_window(panel, position)) return false;
    if (position)
        shell::place_window(panel.label, {position->x, position->y, panel.size.width, panel.size.height});
    else
        platform::resize_window(panel.label, panel.size);
    platform::show_window(panel.label);
    keep_on_top(panel.label, panel.steps_aside);
    return true;
}

std::optional<Point> default_position(Corner corner, Size size) {
    auto monitors = platform::monitors();
    if (monitors.empty()) return std::nullopt;
    Rect area = in_points(monitors[0].work_area, monitors[0].scale);
    double right = area.x + area.width - size.width, bottom = area.y + area.height - size.height;
    const Point corners[] = {{right - kMargin, area.y + kMargin},
                             {right - kMargin, bottom - kBottomMargin},
                             {(area.x + right) / 2, bottom - kBottomMargin},
                             {area.x + kMargin, bottom - kMargin}};
    return corners[static_cast<size_t>(corner)];
}

std::optional<Point> saved_position(const std::string& label, Size size) {
    config::Json settings = config::load();
    const config::Json* saved = config::find(settings, "overlay." + label + "_pos");
    bool usable = saved && saved->is_array() && saved->size() >= 2 && (*saved)[0].is_number_integer() &&
                  (*saved)[1].is_number_integer();
    if (!usable) return std::nullopt;
    for (const platform::Monitor& monitor : platform::monitors()) {
        Rect corner = in_points({(*saved)[0].get<double>(), (*saved)[1].get<double>(), 0, 0}, monitor.scale);
        Rect place{corner.x, corner.y, size.width, size.height},
            area = in_points(monitor.area, monitor.scale);
        if (holds_centre(area, place)) return kept_inside(place, area);
    }
    return std::nullopt;
}

bool is_in_view(const Rect& rect) {
    return std::ranges::any_of(platform::monitors(), [&](const platform::Monitor& monitor) {
        return holds_centre(in_points(monitor.area, monitor.scale), rect);
    });
}

std::optional<Rect> work_area_around(const Rect& rect) {
    std::optional<Rect> best;
    double most = 0;
    for (const platform::Monitor& monitor : platform::monitors()) {
        Rect area = in_points(monitor.area, monitor.scale),
             work = in_points(monitor.work_area, monitor.scale);
        if (holds_centre(area, rect)) return work;
        if (overlap(area, rect) < most) continue;
        most = overlap(area, rect);
        best = work;
    }
    return best;
}

Point kept_clear(const Rect& rect, const std::vector<Rect>& others, const Rect& area) {
    auto covers = [&](double top) {
        return std::ranges::any_of(others, [&](const Rect& other) {
            return overlap({rect.x, top, rect.width, rect.height}, other) > 0;
        });
    };
    if (!covers(rect.y)) return {rect.x, rect.y};
    std::vector<double> tops;
    for (const Rect& other : others) tops.insert(tops.end(), {other.y - rect.height, other.y + other.height});
    std::erase_if(tops, [&](double top) {
        return top < area.y || top + rect.height > area.y + area.height || covers(top);
    });
    auto nearest = std::ranges::min_element(tops, {}, [&](double top) { return std::abs(top - rect.y); });
    return {rect.x, nearest == tops.end() ? rect.y : *nearest};
}

void step_aside(const std::string& label) {
    const auto place = platform::window_place(label);
    const auto area = place ? work_area_around(*place) : std::nullopt;
    if (!area) return;
    const double scale = platform::desktop_scale(), most = area->height / 3;
    if (!platform::screen().meets_low_window(platform::window_number(label), most * scale)) return;
    std::vector<Rect> others;
    for (const platform::ScreenWindow& window : platform::screen().windows()) {
        const Rect other = in_points(window.place, scale);
        if (window.in_front && other.height < most && window.process != ::getpid()) others.push_back(other);
    }
    const Point clear = kept_clear(*place, others, *area);
    if (clear.y == place->y) return;
    const auto pointer = platform::screen().pointer();
    if (pointer && holds_centre(*place, in_points({pointer->place.x, pointer->place.y}, scale))) return;
    platform::move_window(label, clear);
}

Point kept_inside(const Rect& rect, const Rect& area) {
    return {std::max(area.x, std::min(rect.x, area.x + area.width - rect.width)),
            std::max(area.y, std::min(rect.y, area.y + area.height - rect.height))};
}

}  // namespace overlay
