#include "screenrec/sources.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/numbers.h"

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

platform::Rect in_pixels(const Area& area) {
    const double scale = platform::desktop_scale();
    return {std::round(area.x * scale), std::round(area.y * scale), std::round(area.width * scale),
            std::round(area.height * scale)};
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

Result<platform::ScreenRequest> request_for(const DisplaySource& source) {
    auto display = platform::screen().display(source.id);
    if (!display) return base::fail_text(kDisplayGone);
    return platform::ScreenRequest{.area = display->area, .display = display->id};
}

Result<platform::ScreenRequest> request_for(const WindowSource& source) {
    auto window = platform::screen().window(source.number);
    if (!window || window->process != source.pid) return base::fail("Окно пропало до начала записи.");
    return platform::ScreenRequest{.window = source.number, .area = window->filmed};
}

Result<platform::ScreenRequest> request_for(const Area& source) {
    auto fitted = area_on_display(display_labels(), source);
    if (!fitted) return base::fail_text(kAreaTooSmall);
    return platform::ScreenRequest{.area = in_pixels(*fitted)};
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

Result<platform::ScreenRequest> screen_request(const ScreenSource& source) {
    return std::visit([](const auto& kind) { return request_for(kind); }, source);
}

const WindowSource kPickedWindow{0, platform::kPickedWindow};

bool desktop_asks_user() {
    return platform::screen().asks_user();
}

Result<Permitted> ask_desktop(const ScreenSource& source, bool pointer) {
    if (!desktop_asks_user()) return Permitted{source, {}};
    const bool picks = source == ScreenSource(kPickedWindow);
    auto request =
        picks ? platform::ScreenRequest{.window = platform::kPickedWindow} : screen_request(source);
    if (!request) return base::pass(request);
    request->pointer = pointer;
    auto permit = platform::screen().permit(*request);
    if (!permit) return base::pass(permit);
    const auto& [x, y, width, height] = permit->area;
    const platform::Rect& area = request->area;
    if (std::holds_alternative<Area>(source) &&
        (area.x < x || area.y < y || area.x + area.width > x + width || area.y + area.height > y + height))
        return base::fail("Область лежит на другом экране. Разрешите рабочему столу показать тот, где она.");
    Permitted permitted{source, permit->held};
    if (picks) permitted.source = WindowSource{0, permit->window};
    if (std::holds_alternative<DisplaySource>(source))
        for (const platform::Display& display : platform::screen().displays())
            if (display.area == permit->area) permitted.source = DisplaySource{display.id};
    return permitted;
}

}  // namespace screenrec
