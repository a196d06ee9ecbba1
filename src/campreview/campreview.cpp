#include "campreview/campreview.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "base/disk.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "overlay/panels.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"
#include "screenrec/screenrec.h"
#include "screenrec/standby.h"

namespace campreview {

using namespace std::chrono_literals;
using base::Json;
using screenrec::StandbyReport;

namespace {

constexpr platform::Size kUsual{288, 162}, kSmallest{120, 108}, kLargest{1280, 960};
constexpr double kMargin = 24;
constexpr int64_t kFresh = 2500;  // ms
constexpr int kMisses = 3;

enum class Mode { off, standby, recording };

struct Standby {
    std::string camera;
    base::CancelFlag stop;  // of its feeder and its guard
};

struct State {
    std::mutex mutex;  // events are sent and work is posted under it, which keeps their order
    Mode mode = Mode::off;
    bool user_hidden = false;
    std::string note;
    std::optional<Standby> standby;
};

State& state() {
    static auto* state = new State;
    return *state;
}

// ---- The window. Main thread: by then the wish may be an old one.

bool is_wanted() {
    std::lock_guard lock(state().mutex);
    return state().mode != Mode::off && !state().user_hidden;
}

platform::Size limited(platform::Size size) {
    return {std::clamp(std::round(size.width), kSmallest.width, kLargest.width),
            std::clamp(std::round(size.height), kSmallest.height, kLargest.height)};
}

void show_window() {
    const auto monitors = platform::monitors();
    if (!is_wanted() || platform::window_visible(kWindow) || monitors.empty()) return;
    base::remove_quietly(screenrec::preview_image_path());  // never a picture from before this showing
    const screenrec::Area pointer = screenrec::pointer_area();
    const auto under_pointer = shell::monitor_at_point(monitors, pointer.x, pointer.y);
    const platform::Rect place = window_place(config::load(), shell::monitors_logical(monitors),
                                              shell::monitors_logical({*under_pointer}).front());
    const overlay::Panel panel{.label = kWindow,
                               .page = "campreview.html",
                               .title = "Вы в кадре",
                               .size = {place.width, place.height},
                               .minimum = kSmallest};
    if (overlay::show_panel(panel, platform::Point{place.x, place.y})) shell::place_window(kWindow, place);
}

void save_place(const platform::Rect& place) {
    const platform::Size size = limited({place.width, place.height});
    const Json members = {{"camera_preview_w", size.width},
                          {"camera_preview_h", size.height},
                          {"camera_preview_x", std::lround(place.x)},
                          {"camera_preview_y", std::lround(place.y)}};
    const Json stored = base::json_member(config::load(), "recording");
    if (std::ranges::all_of(members.items(), [&](const auto& member) {
            return base::json_member(stored, member.key().c_str()) == member.value();
        }))
        return;
    (void)config::change([&](Json& settings) {  // it then opens where it did before
        for (const auto& [name, value] : members.items()) config::set(settings, "recording." + name, value);
    });
}

void hide_and_save() {
    if (is_wanted() || !platform::window_visible(kWindow)) return;
    if (auto place = platform::window_place(kWindow)) base::run_on_pool([place] { save_place(*place); });
    platform::hide_window(kWindow);
}

// ---- Under the state's mutex

void emit_mode(Mode mode) {
    constexpr const char* kNames[] = {"off", "standby", "recording"};
    platform::emit("campreview:mode", {{"mode", kNames[static_cast<int>(mode)]}}, kWindow);
}

void set_note(State& preview, std::string text) {
    preview.note = std::move(text);
    platform::emit("campreview:note", {{"text", preview.note}}, kWindow);
}

void stop_standby(State& preview) {
    if (!preview.standby) return;
    std::exchange(preview.standby, std::nullopt)->stop.set();
    set_note(preview, "");
}

void open(State& preview, Mode mode) {
    preview.mode = mode;
    preview.user_hidden = false;
    platform::post(show_window);
    emit_mode(mode);
}

void hide() {
    emit_mode(Mode::off);
    platform::post(hide_and_save);
    base::remove_quietly(screenrec::preview_image_path());
}

void close(State& preview, Mode mode) {
    if (preview.mode != mode) return;
    preview.mode = Mode::off;
    stop_standby(preview);
    hide();
}

// ---- The standby's threads

void report_standby(const base::CancelFlag& stop, StandbyReport report) {
    State& preview = state();
    std::lock_guard lock(preview.mutex);
    if (stop.is_set()) return;
    if (report == StandbyReport::failed)
        close(preview, Mode::standby);
    else if (report == StandbyReport::refused)
        set_note(preview, "Нет доступа к камере. Разрешите её в настройках системы.");
    else if (report == StandbyReport::problem)
        set_note(preview, "Камера не открылась — возможно, её занимает другая программа. Пробую снова…");
    else
        set_note(preview, "");
}

void feed(const Standby& standby) {
    screenrec::run_camera_standby(standby.camera, standby.stop,
                                  [&](StandbyReport report) { report_standby(standby.stop, report); });
    std::lock_guard lock(state().mutex);
    if (state().mode == Mode::off) base::remove_quietly(screenrec::preview_image_path());
}

void guard(const base::CancelFlag& stop, const std::function<bool()>& still_wanted) {
    State& preview = state();
    for (int misses = 0; !stop.wait_for(1s);) {
        misses = still_wanted() ? 0 : misses + 1;
        std::lock_guard lock(preview.mutex);
        if (stop.is_set()) return;
        if (!preview.note.empty()) set_note(preview, preview.note);  // for a page that has loaded since
        if (misses < kMisses) continue;
        base::log_info("камера до старта: панели и записи нет — выключаю");
        close(preview, Mode::standby);
    }
}

}  // namespace

void open_standby(const std::string& camera, std::function<bool()> still_wanted) {
    State& preview = state();
    std::lock_guard lock(preview.mutex);
    if (preview.mode == Mode::recording) return;
    open(preview, Mode::standby);
    if (preview.standby && preview.standby->camera == camera) return;
    stop_standby(preview);
    const Standby standby = preview.standby.emplace(camera);
    if (!base::spawn_detached("kv-campreview-standby", [=] { guard(standby.stop, still_wanted); }) ||
        !base::spawn_detached("kv-camera-standby", [=] { feed(standby); }))
        close(preview, Mode::standby);
}

void close_standby() {
    std::lock_guard lock(state().mutex);
    close(state(), Mode::standby);
}

void open_for_recording() {
    std::lock_guard lock(state().mutex);
    stop_standby(state());
    open(state(), Mode::recording);
}

void close_for_recording() {
    std::lock_guard lock(state().mutex);
    close(state(), Mode::recording);
}

std::string frame() {
    const auto stamp = base::file_stamp(screenrec::preview_image_path());
    const int64_t age = stamp ? base::unix_millis() - stamp->modified_ns / 1'000'000 : -1;
    if (age < 0 || age >= kFresh || !is_wanted()) return "";
    return base::read_file(screenrec::preview_image_path()).value_or("");
}

void hide_by_user() {
    State& preview = state();
    std::lock_guard lock(preview.mutex);
    preview.user_hidden = true;
    if (preview.mode == Mode::standby)
        close(preview, Mode::standby);
    else
        hide();
}

platform::Rect window_place(const Json& settings, const std::vector<shell::LogicalMonitor>& monitors,
                            const shell::LogicalMonitor& under_pointer) {
    auto number = [&](const char* key, double otherwise) {
        return config::get_num(settings, std::string("recording.camera_preview_") + key, otherwise);
    };
    const platform::Size size = limited({number("w", kUsual.width), number("h", kUsual.height)});
    const double x = std::round(number("x", NAN)), y = std::round(number("y", NAN));
    for (const shell::LogicalMonitor& monitor : monitors) {
        const double left = monitor.work_x, top = monitor.work_y;
        const double right = left + monitor.work_width, bottom = top + monitor.work_height;
        if (!(x >= left && x < right && y >= top && y < bottom)) continue;
        const double width = std::min(size.width, right - left), height = std::min(size.height, bottom - top);
        return {std::min(x, right - width), std::min(y, bottom - height), width, height};
    }
    const double bottom = static_cast<double>(under_pointer.work_y) + under_pointer.work_height;
    return {under_pointer.work_x + kMargin, bottom - size.height - kMargin, size.width, size.height};
}

}  // namespace campreview
