#include "overlay/overlay.h"

#include <algorithm>
#include <mutex>

#include "base/threads.h"
#include "config/config.h"
#include "overlay/on_top_list.h"
#include "overlay/panels.h"
#include "platform/main_loop.h"
#include "platform/windows.h"

namespace overlay {

namespace {

constexpr int kPeriodMs = 750;
constexpr std::string_view kMovable[] = {"call", "capture", "campreview", "dictation", "rec"};

std::mutex list_mutex;
OnTopList list;
bool running = false;  // guarded by list_mutex too, so that the thread never ends beside a new entry

// Its monitor may have gone, or be smaller now.
void bring_back(const std::string& label) {
    const auto place = platform::window_place(label);
    if (!place || is_in_view(*place)) return;
    if (const auto area = work_area_around(*place)) platform::move_window(label, kept_inside(*place, *area));
}

Outcome raise(const OnTopList::Entry& panel) {
    const std::string& label = panel.label;
    if (!platform::window_exists(label)) return Outcome::gone;
    if (!platform::window_visible(label)) return Outcome::hidden;
    if (std::ranges::count(kMovable, label) > 0) bring_back(label);
    if (panel.steps_aside) step_aside(label);
    platform::raise_window(label);
    return Outcome::raised;
}

// On the main thread. Always all of them, so that none comes before one that belongs in front of it.
void raise_all() {
    std::vector<OnTopList::Entry> entries;
    {
        std::lock_guard lock(list_mutex);
        entries = list.entries();
    }
    for (const auto& entry : entries) {
        Outcome outcome = raise(entry);
        std::lock_guard lock(list_mutex);
        list.apply(entry, outcome);
    }
}

void keep_raising() {
    for (;;) {
        base::sleep_ms(kPeriodMs);
        {
            std::lock_guard lock(list_mutex);
            if (list.entries().empty()) {
                running = false;
                return;
            }
        }
        platform::run_on_main_sync(raise_all);
    }
}

}  // namespace

void keep_on_top(const std::string& label, bool steps_aside) {
    bool start = false;
    {
        std::lock_guard lock(list_mutex);
        list.add(label, steps_aside);
        start = !std::exchange(running, true);
    }
    platform::post(raise_all);
    if (start && !base::spawn_detached("kv-on-top", keep_raising)) {
        std::lock_guard lock(list_mutex);
        running = false;
    }
}

base::Result<> save_position(const std::string& label, int x, int y) {
    constexpr int kOffScreen = -10000;  // where some systems keep minimised windows
    if (std::ranges::count(kMovable, label) == 0) return base::fail("неизвестное окно «{}»", label);
    if (x < kOffScreen || y < kOffScreen) return {};
    return config::change([&](config::Json& document) {
        config::set(document, "overlay." + label + "_pos", config::Json::array({x, y}));
    });
}

}  // namespace overlay
