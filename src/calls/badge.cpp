#include "calls/badge.h"

#include <algorithm>
#include <cmath>

#include "config/config.h"
#include "overlay/panels.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"
#include "shell/shell.h"

namespace calls {

using overlay::Corner;
using overlay::enlarged;
using platform::Point;
using platform::Rect;
using platform::Size;

namespace {

constexpr Size kCard{380, 128}, kLine{332, 56}, kRegionLine{240, 56};
constexpr Size kTranscript{380, 320}, kWarning{380, 104}, kSaving{380, 84};
constexpr double kFrame = 3;  // the region's frame lies outside of it
constexpr double kMargin = 24;

overlay::Panel panel_of(Size size) {
    return {
        .label = kBadgeWindow, .page = "call.html", .title = "Созвон", .size = size, .follows_text = true};
}

void cut_to_card(Size size) {
    const double inset = 6 * platform::text_scale(), radius = 16 * platform::text_scale();
    platform::set_outline(kBadgeWindow,
                          {{{inset, inset, size.width - 2 * inset, size.height - 2 * inset}, radius}});
}

// The editor's «Выгрузить», in the lower right corner of our own window.
Point clear_of_main_button(const Rect& badge) {
    constexpr double kLeft = 480, kTop = 96, kBottom = 32;
    const auto window = platform::window_place(shell::kMainWindow);
    const auto area = overlay::work_area_around(badge);
    if (!window || !area) return {badge.x, badge.y};
    const double right = window->x + window->width, bottom = window->y + window->height;
    return overlay::kept_clear(badge, {{right - kLeft, bottom - kTop, kLeft, kTop - kBottom}}, *area);
}

void place_badge(const Rect& place) {
    cut_to_card({place.width, place.height});
    shell::place_window(kBadgeWindow, place);
}

}  // namespace

bool badge_shows(bool video) {
    return video || config::get_str(config::load(), "calls.indicator") != "tray";
}

Point place_by_region(const Rect& region, Size size, const Rect& area) {
    double below = region.y + region.height + kFrame, above = region.y - size.height - kFrame;
    double y = below + size.height <= area.y + area.height ? below
               : above >= area.y                           ? above
                                                           : below - size.height;
    double x = region.x - kFrame + std::trunc((region.width - size.width + 2 * kFrame) / 2);
    return overlay::kept_inside({x, y, size.width, size.height}, area);
}

Point place_grown(const Rect& from, Size size, const Rect& area) {
    auto margin = [](double distance) { return std::clamp(distance, 0.0, kMargin); };
    double left = margin(from.x - area.x), top = margin(from.y - area.y);
    double right = margin(area.x + area.width - from.x - from.width);
    double bottom = margin(area.y + area.height - from.y - from.height);
    return overlay::kept_inside(
        {from.x, from.y + from.height - size.height, size.width, size.height},
        {area.x + left, area.y + top, area.width - left - right, area.height - top - bottom});
}

void Badge::prepare() {
    platform::post([] { overlay::prepare_panel(panel_of(kLine)); });
}

void Badge::show_card(Card card) {
    platform::post([this, card] {
        if (handover_)
            handover_ = {std::nullopt, card};
        else if (!recording_)
            present(card);
    });
}

void Badge::show_recording(bool video) {
    {
        std::lock_guard lock(mutex_);
        counting_down_ = false;
    }
    bool shown = badge_shows(video);
    platform::post([this, video, shown] {
        handover_.reset();
        recording_ = line_size();
        shown ? present_line(video) : platform::hide_window(kBadgeWindow);
    });
}

void Badge::follow_setting(bool video) {
    platform::post([this, video, shown = badge_shows(video)] {
        if (recording_ && shown != platform::window_visible(kBadgeWindow))
            shown ? present_line(video) : platform::hide_window(kBadgeWindow);
    });
}

void Badge::reshape(Shape shape) {
    platform::post([this, shape] {
        const Size sizes[] = {line_size(), enlarged(kTranscript), enlarged(kWarning)};
        if (recording_) resize(*(recording_ = sizes[static_cast<size_t>(shape)]));
    });
}

void Badge::show_saving() {
    platform::post([this] {
        if (std::exchange(recording_, std::nullopt)) resize(enlarged(kSaving));
    });
}

void Badge::hide() {
    platform::post([this] {
        if (handover_)
            handover_ = Handover{};
        else
            platform::hide_window(kBadgeWindow);
    });
}

void Badge::begin_countdown() {
    {
        std::lock_guard lock(mutex_);
        counting_down_ = true;
    }
    platform::post([this] {
        if (!handover_) {
            handover_ = Handover{};
            if (platform::window_visible(kBadgeWindow))
                handover_->place = platform::window_place(kBadgeWindow);
        }
        present_line(true);
    });
}

void Badge::end_countdown() {
    {
        std::lock_guard lock(mutex_);
        if (!std::exchange(counting_down_, false)) return;
    }
    set_region(std::nullopt);
    platform::post([this] {
        auto back = std::exchange(handover_, std::nullopt);
        if (!back) return;
        platform::emit("countdown:end", {{"keep", back->card || back->place}}, kBadgeWindow);
        if (back->card)
            present(*back->card);
        else if (back->place)
            place_badge(*back->place);
        else
            platform::hide_window(kBadgeWindow);
    });
}

bool Badge::counting_down() const {
    std::lock_guard lock(mutex_);
    return counting_down_;
}

void Badge::set_region(std::optional<Rect> region) {
    std::lock_guard lock(mutex_);
    region_ = region;
    if (!region) anchor_.reset();
}

std::optional<Rect> Badge::region() const {
    std::lock_guard lock(mutex_);
    return region_;
}

void Badge::place_at_region() {
    platform::post([this] {
        auto place = platform::window_place(kBadgeWindow);
        auto position = place ? position_at_region({place->width, place->height}) : std::nullopt;
        if (position) platform::move_window(kBadgeWindow, *position);
    });
}

std::optional<Point> Badge::anchor() const {
    std::lock_guard lock(mutex_);
    return anchor_;
}

void Badge::show(const Size& size, std::optional<Point> position) {
    grown_.reset();
    overlay::Panel panel = panel_of(size);
    panel.steps_aside = !region();  // a region goes where its badge does
    if (!overlay::prepare_panel(panel)) return;
    cut_to_card(size);
    overlay::show_panel(panel, position);
}

void Badge::present(Card card) {
    Corner corner = card == Card::saved_video ? Corner::bottom_right : Corner::top_right;
    const Size size = enlarged(kCard);
    show(size, overlay::default_position(corner, size));
}

void Badge::present_line(bool video) {
    Size size = line_size();
    auto position = video ? position_at_region(size) : overlay::saved_position(kBadgeWindow, size);
    if (!position) {
        position = overlay::default_position(Corner::bottom_right, size);
        if (position && platform::window_visible(shell::kMainWindow))
            position = clear_of_main_button({position->x, position->y, size.width, size.height});
    }
    show(size, position);
    if (position && recording_ && *recording_ != size)
        grow({position->x, position->y, size.width, size.height}, *recording_);
}

// Unless it was dragged meanwhile, it shrinks back to where it stood.
void Badge::resize(Size size) {
    auto place = platform::window_place(kBadgeWindow);
    if (!place || !platform::window_visible(kBadgeWindow)) return;
    bool untouched = grown_ && grown_->to.x == place->x && grown_->to.y == place->y;
    grow(untouched ? grown_->from : *place, size);
}

void Badge::grow(const Rect& from, Size size) {
    Point position = position_at_region(size).value_or(
        place_grown(from, size, overlay::work_area_around(from).value_or(from)));
    place_badge({position.x, position.y, size.width, size.height});
    grown_ = {from, position};
}

Size Badge::line_size() const {
    return enlarged(region() ? kRegionLine : kLine);
}

std::optional<Point> Badge::position_at_region(Size size) {
    std::lock_guard lock(mutex_);
    auto area = region_ ? overlay::work_area_around(*region_) : std::nullopt;
    if (!area) return std::nullopt;
    return anchor_ = place_by_region(*region_, size, *area);
}

}  // namespace calls
