#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/numbers.h"
#include "platform/screen.h"
#include "screenrec/screenrec.h"

namespace screenrec {

namespace {

constexpr int kShortestSide = 64;

// The whole points that hold the pixels.
Area in_points(const platform::Rect& pixels) {
    const double scale = platform::desktop_scale();
    auto down = [=](double value) { return base::saturate<int32_t>(std::floor(value / scale)); };
    auto up = [=](double value) { return base::saturate<int32_t>(std::ceil(value / scale)); };
    const int32_t x = down(pixels.x), y = down(pixels.y);
    return {x, y, up(pixels.x + pixels.width) - x, up(pixels.y + pixels.height) - y};
}

WindowRecord record_of(const platform::ScreenWindow& window) {
    return {.number = window.number,
            .pid = window.process,
            .owner = window.program,
            .title = window.title,
            .area = in_points(window.place),
            .layer = window.ordinary ? 0 : 1,
            .alpha = window.opacity};
}

}  // namespace

Area common(const Area& display, const Area& area) {
    auto across = [&](int64_t x) { return std::clamp<int64_t>(x, display.x, display.x + display.width); };
    auto down = [&](int64_t y) { return std::clamp<int64_t>(y, display.y, display.y + display.height); };
    const int64_t left = across(area.x), right = across(int64_t{area.x} + std::max(area.width, 0));
    const int64_t top = down(area.y), bottom = down(int64_t{area.y} + std::max(area.height, 0));
    return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(right - left),
            static_cast<int32_t>(bottom - top)};
}

bool holds(const Area& area, int64_t x, int64_t y) {
    return x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
}

Area pointer_area() {
    const platform::Point place = platform::screen().pointer().value_or(platform::Pointer()).place;
    return in_points({place.x, place.y, 1, 1});
}

bool button_is_down() {
    const auto pointer = platform::screen().pointer();
    return pointer && (pointer->left || pointer->right || pointer->middle);
}

std::vector<DisplayEntry> display_labels() {
    std::vector<DisplayEntry> entries;
    for (const platform::Display& display : platform::screen().displays())
        entries.push_back({.id = display.id,
                           .area = in_points(display.area),
                           .pixel_width = base::saturate<int>(display.area.width),
                           .pixel_height = base::saturate<int>(display.area.height),
                           .main = display.is_main});
    std::ranges::sort(entries, {}, [](const DisplayEntry& entry) {
        return std::tuple(entry.area.x, entry.area.y, entry.id);
    });
    for (int n = 0; DisplayEntry & entry : entries)
        entry.label = fmt::format("Экран {} · {}×{}{}", ++n, entry.pixel_width, entry.pixel_height,
                                  entry.main ? " · основной" : "");
    return entries;
}

std::optional<size_t> display_for_rect(const std::vector<DisplayEntry>& displays, const Area& area) {
    std::optional<size_t> best;
    int64_t most = 1;
    for (size_t i = 0; i < displays.size(); ++i) {
        if (holds(displays[i].area, int64_t{area.x} + area.width / 2, int64_t{area.y} + area.height / 2))
            return i;
        const Area part = common(displays[i].area, area);
        if (int64_t size = int64_t{part.width} * part.height; size >= most) {
            most = size;
            best = i;
        }
    }
    return best;
}

std::optional<Area> area_on_display(const std::vector<DisplayEntry>& displays, const Area& area) {
    auto index = display_for_rect(displays, area);
    if (!index) return std::nullopt;
    const Area part = common(displays[*index].area, area);
    if (part.width < kShortestSide || part.height < kShortestSide) return std::nullopt;
    return Area{part.x, part.y, part.width & ~1, part.height & ~1};
}

std::vector<WindowRecord> list_windows() {
    std::vector<WindowRecord> records;
    for (const platform::ScreenWindow& window : platform::screen().windows())
        records.push_back(record_of(window));
    return records;
}

std::optional<WindowRecord> window_by_id(uint64_t number) {
    auto window = platform::screen().window(number);
    return window ? std::optional(record_of(*window)) : std::nullopt;
}

Result<> check_screen_access(const ScreenSource& source) {
    if (!std::holds_alternative<WindowSource>(source) && !platform::screen().records_areas())
        return base::fail(
            "В сеансе Wayland экран не записывается: этот рабочий стол не показывает его программам. "
            "Записать "
            "можно окна программ X11, а экран и область — в сеансе X11.");
    return {};
}

}  // namespace screenrec
