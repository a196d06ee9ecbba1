#include "capture/controls.h"

#include "base/log.h"
#include "capture/targets.h"
#include "config/config.h"
#include "platform/main_loop.h"
#include "platform/screen.h"
#include "platform/web_view.h"
#include "recwin/recwin.h"

namespace capture {

namespace {

constexpr int kPanelLeaves = 60, kMainWindowLeaves = 350;  // ms until what lay below is drawn again
constexpr int kPanelShows = 400;                           // ms for which its page has the machine to itself
constexpr int kCoversKept = 60'000;                        // ms

Json view_of(const std::optional<Cover>& cover) {
    const Json settings = config::load();
    const Cover where = cover.value_or(Cover());
    Json view = {{"instant", calls::recording_prefs(settings).region_instant},
                 {"max_h", screenrec::quality_preset(settings).max_height},
                 {"origin", {{"x", where.area.x}, {"y", where.area.y}}},
                 {"top", where.top}};
    if (cover) view.update({{"unit", 1.0}, {"px", platform::desktop_scale()}});
    return view;
}

void reset_selection(const Cover& cover) {
    Json view = view_of(cover);
    view["label"] = cover.label;
    platform::emit("region:reset", std::move(view), cover.label);
}

// Before the user aims at something that this desktop won't give.
bool screen_can_be_recorded() {
    const auto access = screenrec::check_screen_access(screenrec::DisplaySource{});
    if (!access) recwin::show_view(error_view(access.error()));
    return access.has_value();
}

}  // namespace

Controls::Controls(Capture& capture)
    : panel(capture, [this] { return picker.shown() || selection_.shown(); }),
      capture_(capture),
      selection_({"region-", "region.html", "Выделите область", true}) {
    capture.calls.hooks.about_to_film = [this] {
        return panel.shown() || picker.shown() || selection_.shown() || capture_.starting();
    };
}

void Controls::open_panel() {
    if (capture_.calls.is_recording() || capture_.counting_down()) return;
    const bool was_picking = picker.end();
    if (selection_.hide() || was_picking) capture_.restore_main_window();
    panel.open();
    platform::post_after(kPanelShows, [this] {
        capture_.calls.badge.prepare();
        picker.prepare();
        selection_.prepare();
    });
    release_covers_later();
}

// Two pages a monitor, each a process that holds its memory and wakes now and then.
void Controls::release_covers_later() {
    platform::post_after(kCoversKept, [this, use = ++uses_] {
        if (use != uses_) return;
        if (panel.shown() || picker.shown() || selection_.shown()) return release_covers_later();
        picker.release();
        selection_.release();
    });
}

Result<> Controls::pick(const std::string& kind) {
    if (kind != "screen" && kind != "window" && kind != "region") return base::fail("неизвестная цель");
    panel.hide();
    if (!capture_.can_start()) return {};  // the second half of a double click
    if (kind == "region")
        select_region(true);
    else if (kind == "window" && screenrec::desktop_asks_user())
        base::run_on_pool([this] { back_if_cancelled(capture_.start_recording(screenrec::kPickedWindow)); });
    else if (kind == "window")
        show_picker(PickKind::window);
    else if (screenrec::display_labels().size() < 2)
        base::run_on_pool([this] { back_if_cancelled(capture_.start_display_recording(std::nullopt)); });
    else if (screen_can_be_recorded())
        show_picker(PickKind::screen);
    return {};
}

bool Controls::put_away(const std::string& label) {
    if (label == kPanelWindow) panel.close();
    if (label == recwin::kWindow) recwin::hide_window();
    return label == kPanelWindow || label == recwin::kWindow;
}

// Not while Escape is still down: repeating, it would close the panel as well.
void Controls::return_to_panel() {
    while (platform::escape_is_down()) base::sleep_ms(10);
    open_panel();
}

// ---- The picker

void Controls::show_picker(PickKind kind) {
    if (picker.shown()) return;  // the second half of a double click
    selection_.hide();
    // It would hide the windows that can be recorded.
    const bool leaves = kind == PickKind::window && capture_.minimise_main_window();
    picker.show(kind, leaves ? kMainWindowLeaves : kPanelLeaves, [this] { cancel_pick(); });
}

void Controls::click_pick() {
    if (auto target = picker.click()) base::run_on_pool([this, target] { start_picked(*target); });
}

void Controls::cancel_pick() {
    if (!picker.end()) return;
    capture_.restore_main_window();
    return_to_panel();
}

void Controls::start_picked(const ScreenSource& target) {
    if (const auto* window = std::get_if<screenrec::WindowSource>(&target))
        platform::activate_window(window->number);
    back_if_cancelled(capture_.start_recording(target));  // it has shown its failure
}

// In the desktop's own dialog, which comes after our choice.
void Controls::back_if_cancelled(const Result<>& started) {
    if (!started && started.error().cancelled()) return_to_panel();
}

// ---- The region

void Controls::select_region(bool from_panel) {
    panel.hide();
    picker.end();
    if (selection_.shown() || !screen_can_be_recorded()) return;
    selection_from_panel_ = from_panel;
    release_covers_later();
    selection_.show({.leaving_ms = capture_.minimise_main_window() ? kMainWindowLeaves : kPanelLeaves,
                     .reset = reset_selection,
                     .escape = [this] { cancel_region(); }});
}

Json Controls::region_view(const std::string& label) const {
    return view_of(selection_.find(label));
}

void Controls::region_began(const std::string& label) {
    base::log_info("запись области: начали выделять на {}", label);
    capture_.frame.prepare();
    for (const Cover& cover : selection_.all())
        if (cover.label != label) platform::emit("region:clear", {{"from", label}}, cover.label);
    platform::post([this, label] {
        if (selection_.shown()) platform::focus_window(label);  // for Enter
    });
}

void Controls::cancel_region() {
    if (!selection_.hide()) return;
    capture_.restore_main_window();
    if (selection_from_panel_) return_to_panel();
}

Result<> Controls::start_region(const screenrec::Area& area) {
    selection_.hide();
    auto started = capture_.start_region_soon(area);
    if (selection_from_panel_) back_if_cancelled(started);
    return started;
}

}  // namespace capture
