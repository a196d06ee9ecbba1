#include "recwin/region_frame.h"

#include <cmath>
#include <utility>

#include "base/log.h"
#include "base/numbers.h"
#include "base/time.h"
#include "overlay/panels.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"
#include "screenrec/screenrec.h"

namespace recwin {

using platform::Point;
using platform::Rect;
using screenrec::button_is_down;

namespace {

constexpr const char* kFrameWindow = "regionframe";
constexpr double kLine = 3;
constexpr double kTremble = 3;          // a click moves the badge by less
constexpr int kPoll = 30, kRest = 150;  // ms

const char* name_of(FrameLook look) {
    constexpr const char* kNames[] = {"soon", "recording", "paused"};
    return kNames[static_cast<size_t>(look)];
}

overlay::Panel panel_of(FrameLook look, platform::Size size) {
    return {kFrameWindow, fmt::format("frame.html?{}&unit=1", name_of(look)), "Область записи", size};
}

void present(const Rect& region, FrameLook look) {
    const double width = region.width + 2 * kLine, height = region.height + 2 * kLine;
    const overlay::Panel panel = panel_of(look, {width, height});
    if (!overlay::prepare_panel(panel)) return;
    platform::emit("frame:look", name_of(look), kFrameWindow);
    platform::set_click_through(kFrameWindow, true);
    platform::set_outline(kFrameWindow, {{{0, 0, width, kLine}},
                                         {{0, 0, kLine, height}},
                                         {{width - kLine, 0, kLine, height}},
                                         {{0, height - kLine, width, kLine}}});
    overlay::show_panel(panel, Point{region.x - kLine, region.y - kLine});
}

std::optional<Rect> display_of(const Rect& region) {
    const auto displays = screenrec::display_labels();
    const auto whole = base::saturate<int32_t, double>;
    const auto index = screenrec::display_for_rect(
        displays, {whole(region.x), whole(region.y), whole(region.width), whole(region.height)});
    if (!index) return std::nullopt;
    const screenrec::Area& area = displays[*index].area;
    return Rect(area.x, area.y, area.width, area.height);
}

std::string text_of(const Rect& rect) {
    return fmt::format("({}, {}, {}, {})", rect.x, rect.y, rect.width, rect.height);
}

}  // namespace

void RegionFrame::prepare() {
    platform::post([] { overlay::prepare_panel(panel_of(FrameLook::soon, {2 * kLine, 2 * kLine})); });
}

void RegionFrame::show(FrameLook look) {
    platform::post([this, look] {
        if (auto region = badge_.region()) present(drag_ ? drag_->after : *region, look);
    });
}

void RegionFrame::close() {
    badge_.set_region(std::nullopt);
    platform::post([] { platform::destroy_window(kFrameWindow); });
}

void RegionFrame::follow_badge(Point position) {
    const auto region = badge_.region();
    const auto anchor = badge_.anchor();
    if (badge_.counting_down()) return explain("идёт отсчёт — рамку не везём");
    if (!region) return explain("не запись области — рамки нет");
    // The last step of a drag is often told after the button is up.
    if (!drag_ && !button_is_down()) return explain("сдвиг не рукой — рамку не везём");
    if (!anchor) return explain("неизвестно, где мы поставили плашку");
    const double right = std::round(position.x - anchor->x), down = std::round(position.y - anchor->y);
    if (!drag_ && std::abs(right) < kTremble && std::abs(down) < kTremble) return;
    auto display = display_of(*region);
    if (!display) display = display_of({position.x, position.y, 1, 1});  // its own one has gone
    if (!display) return explain("монитор области не найден");

    explain("рамка едет за плашкой");
    if (!drag_) {
        moves_.began();
        platform::post_after(kPoll, [this] { await_release(); });
    }
    const Point corner =
        overlay::kept_inside({region->x + right, region->y + down, region->width, region->height}, *display);
    platform::move_window(kFrameWindow, {corner.x - kLine, corner.y - kLine});
    drag_ = {*region, {corner.x, corner.y, region->width, region->height}, base::steady_millis()};
}

void RegionFrame::await_release() {
    if (button_is_down() || base::steady_millis() - drag_->moved_at < kRest)
        return platform::post_after(kPoll, [this] { await_release(); });
    drop(*std::exchange(drag_, std::nullopt));
}

void RegionFrame::drop(const Drag& drag) {
    const auto region = badge_.region();
    if (region != drag.before)
        return base::log_warn("плашка области отпущена, но область сменилась: была {}, сейчас {}",
                              text_of(drag.before), region ? "Some(" + text_of(*region) + ")" : "None");
    base::log_info("плашка области отпущена: область {} -> {}", text_of(drag.before), text_of(drag.after));
    badge_.set_region(drag.after);
    moves_.dropped(base::saturate<int32_t>(drag.after.x), base::saturate<int32_t>(drag.after.y));
    badge_.place_at_region();
}

// A drag is hundreds of moves: one line for each change of the situation.
void RegionFrame::explain(std::string_view reason) {
    if (std::exchange(last_reason_, reason) != reason) base::log_info("плашка области: {}", reason);
}

}  // namespace recwin
