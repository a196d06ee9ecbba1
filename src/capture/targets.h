#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "calls/calls.h"
#include "screenrec/screenrec.h"

// What can be recorded: monitors, windows of other programs, cameras.
namespace capture {

base::Result<screenrec::DisplayEntry> find_monitor(std::optional<uint32_t> display);

// The program that the window belongs to: it names the recording. Nothing when it doesn't tell.
std::optional<calls::CallApp> app_of_window(const screenrec::WindowRecord& window);

// Of the windows of a call's program, front to back: the front one, unless it is a mere bar before the
// meeting.
std::optional<screenrec::WindowRecord> pick_call_window(std::vector<screenrec::WindowRecord> windows);

inline constexpr const char* kWindowGone = "Этого окна уже нет. Выберите окно заново.";
base::Json error_view(const base::Error& error);  // for the recording window; technical texts stay in the log

// An ordinary window of another program, big enough to be worth it.
bool is_recordable(const screenrec::WindowRecord& window);

inline platform::Rect rect_of(const screenrec::Area& area) {
    return platform::Rect(area.x, area.y, area.width, area.height);
}

base::Json recordable_windows();          // [{hwnd, pid, exe, app, title, icon}], front to back
base::Json monitor_entries();             // [{index, name, model, x, y, w, h, primary}]
base::Json camera_devices(bool refresh);  // {devices: [{name}], picked}

}  // namespace capture
