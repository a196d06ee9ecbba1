#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

#include "overlay/panels.h"
#include "platform/main_loop.h"
#include "platform/typing.h"
#include "platform/web_view.h"
#include "recwin/recwin.h"
#include "shell/shell.h"

namespace recwin {

namespace {

constexpr platform::Size kList{420, 560}, kMessage{400, 210};
constexpr double kLowest = 140, kHighest = 480, kRadius = 20;
constexpr int kFitLimit = 1500;  // ms after which a message shows unfitted

std::mutex view_mutex;
Json& stored_view() {
    static auto* view = new Json;
    return *view;
}
std::atomic<Instant> asked_at;  // for what the view is about

void store(Json view) {
    std::lock_guard lock(view_mutex);
    stored_view() = std::move(view);
}

Json stored() {
    std::lock_guard lock(view_mutex);
    return stored_view();
}

bool is_list(const Json& view) {
    return base::json_member(view, "view") == "pick";
}

bool is_about_recording(const Json& view) {
    const Json& phase = base::json_member(view, "phase");
    return phase == "running" || phase == "call";
}

// ---- Main thread: by then the view may be another one, or gone.

overlay::Panel panel_of(platform::Size size) {
    return {.label = kWindow,
            .page = "rec.html",
            .title = "Запись",
            .size = size,
            .takes_keys = true,
            .in_switcher = true,
            .follows_text = true};
}

// Of the monitor that the user is looking at.
std::optional<platform::Rect> free_area() {
    const screenrec::Area pointer = screenrec::pointer_area();
    return overlay::work_area_around(platform::Rect(pointer.x, pointer.y, 0, 0));
}

void present(platform::Size size) {
    const Json view = stored();
    if (view.is_null() || !platform::window_exists(kWindow)) return;
    size = overlay::enlarged(is_list(view) ? kList : size);
    std::optional<platform::Point> centred;
    if (const auto area = free_area()) {
        size.height = std::min(size.height, area->height);
        centred = {area->x + (area->width - size.width) / 2, area->y + (area->height - size.height) / 2};
    }
    platform::set_outline(kWindow,
                          {{{1, 1, size.width - 2, size.height - 2}, kRadius * platform::text_scale()}});
    overlay::show_panel(panel_of(size), centred);
    if (!is_about_recording(view) && !platform::works_elsewhere_since(asked_at))
        platform::focus_window(kWindow);
}

void send_view() {
    const Json view = stored();
    if (view.is_null() || !overlay::prepare_panel(panel_of(is_list(view) ? kList : kMessage))) return;
    platform::emit("rec:view", view, kWindow);
    if (is_list(view)) return present(kList);
    platform::post_after(kFitLimit, [] {
        if (!platform::window_visible(kWindow)) present(kMessage);
    });
}

}  // namespace

void show_view(Json view, Instant asked) {
    asked_at = asked;
    store(std::move(view));
    platform::post(send_view);
}

void hide_window() {
    store({});
    platform::post([] { platform::hide_window(kWindow); });
}

void hide_when_about_recording() {
    if (is_about_recording(stored())) hide_window();
}

Json current_view() {
    const Json view = stored();
    return view.is_null() ? Json{{"view", "pick"}} : view;
}

void fit(double height) {
    if (!std::isfinite(height)) return;
    platform::post([height] { present({kMessage.width, std::clamp(std::ceil(height), kLowest, kHighest)}); });
}

void open_settings() {
    hide_window();
    shell::show_main_window("окно записи: сменить папку",
                            Json{{"screen", "settings"}, {"page", "recording"}});
}

}  // namespace recwin
