#include "capture/targets.h"

#include <unistd.h>

#include <algorithm>
#include <functional>

#include "appicon/appicon.h"
#include "base/text.h"
#include "config/config.h"
#include "platform/programs.h"
#include "platform/tray.h"

namespace capture {

using screenrec::WindowRecord;

namespace {

constexpr size_t kLongestName = 40;

int64_t size_of(const WindowRecord& window) {
    return int64_t{window.area.width} * window.area.height;
}

}  // namespace

base::Result<screenrec::DisplayEntry> find_monitor(std::optional<uint32_t> display) {
    const auto displays = screenrec::display_labels();
    auto found = std::ranges::find_if(
        displays, [&](const auto& entry) { return display ? entry.id == *display : entry.main; });
    if (found != displays.end()) return *found;
    if (display) return base::fail_text(screenrec::kDisplayGone);
    if (displays.empty()) return base::fail("не найден подключённый экран");
    return displays.front();
}

// Many programs aren't installed with the desktop, but their windows still have a name for them.
std::optional<calls::CallApp> app_of_window(const WindowRecord& window) {
    if (auto program = window.pid > 0 ? platform::program_of(window.pid) : std::nullopt)
        return calls::CallApp{screenrec::shorten_label(program->name, kLongestName), program->id};
    const std::string name = screenrec::shorten_label(base::repair_utf8(window.owner), kLongestName);
    if (name.empty()) return std::nullopt;
    return calls::CallApp{name, base::lower(name)};
}

bool is_recordable(const WindowRecord& window) {
    return window.layer == 0 && window.pid > 0 && window.pid != ::getpid() && window.alpha > 0.01 &&
           window.area.width >= 120 && window.area.height >= 80;
}

std::optional<WindowRecord> pick_call_window(std::vector<WindowRecord> windows) {
    std::erase_if(windows, std::not_fn(is_recordable));
    if (windows.empty()) return std::nullopt;
    const WindowRecord& largest = *std::ranges::max_element(windows.rbegin(), windows.rend(), {}, size_of);
    return size_of(largest) > 4 * size_of(windows.front()) ? largest : windows.front();
}

base::Json error_view(const base::Error& error) {
    const std::string_view first = base::first_chars(error.text, 1);
    std::string text = error.text;
    if (error.busy())
        text = fmt::format("Уже идёт другая запись. Остановите её {} и начните снова.",
                           platform::tray_shows() ? "через значок в трее" : "в окне Korvel");
    else if (base::upper(first) != first || error.text.contains('('))
        text = "Не удалось начать запись. Подробности — в журнале приложения.";
    return {{"view", "error"}, {"text", text}, {"retry_pick", error.text == kWindowGone}};
}

base::Json recordable_windows() {
    base::Json list = base::Json::array();
    for (const WindowRecord& window : screenrec::list_windows()) {
        const auto app = is_recordable(window) ? app_of_window(window) : std::nullopt;
        if (!app) continue;
        const auto icon = appicon::icon_data_url(app->id);
        list.push_back({{"hwnd", window.number},
                        {"pid", window.pid},
                        {"exe", app->id},
                        {"app", app->name},
                        {"title", window.title},
                        {"icon", icon ? base::Json(*icon) : base::Json()}});
    }
    return list;
}

base::Json monitor_entries() {
    base::Json list = base::Json::array();
    for (const screenrec::DisplayEntry& display : screenrec::display_labels())
        list.push_back({{"index", display.id},
                        {"name", display.label},
                        {"model", nullptr},
                        {"x", display.area.x},
                        {"y", display.area.y},
                        {"w", display.area.width},
                        {"h", display.area.height},
                        {"primary", display.main}});
    return list;
}

base::Json camera_devices(bool refresh) {
    const std::string chosen = config::get_str(config::load(), "recording.camera_device");
    base::Json devices = base::Json::array();
    std::string picked;
    for (const platform::Camera& camera : screenrec::camera_devices(refresh)) {
        if (camera.name == chosen || (chosen.empty() && devices.empty())) picked = camera.name;
        devices.push_back({{"name", camera.name}});
    }
    return {{"devices", std::move(devices)}, {"picked", picked}};
}

}  // namespace capture
