#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "platform/windows.h"

// What the features use of the application shell: main window, monitors, the tray of a recording, sounds.
namespace shell {

using base::Json;

// ---- Main window. From any thread.

inline constexpr const char* kMainWindow = "main";

// Opens the main window or brings it back; the reason goes to the log. A new page starts on the screen that
// navigation names, {"screen": …, "page": …}; a page that exists is told by the event "navigate".
void show_main_window(std::string_view reason, std::optional<Json> navigation = std::nullopt);
void close_main_window();       // without asking its page; where there is no tray, the window waits minimised
bool main_window_exists();      // with its page
uint64_t main_window_number();  // the system's number of the last main window, 0 before the first

// ---- Monitors. Main thread only.

// A monitor in logical points; scale turns them into pixels.
struct LogicalMonitor {
    int32_t x = 0, y = 0;
    uint32_t width = 0, height = 0;
    int32_t work_x = 0, work_y = 0;
    uint32_t work_width = 0, work_height = 0;
    double scale = 1;
};
std::vector<LogicalMonitor> monitors_logical(const std::vector<platform::Monitor>& monitors);
// The monitor that shows the logical point, else the main one; nothing without monitors.
std::optional<platform::Monitor> monitor_at_point(const std::vector<platform::Monitor>& monitors, int32_t x,
                                                  int32_t y);
void place_window(const std::string& label, const platform::Rect& place);

// ---- Tray. From any thread.

// The recording that the tray shows: its menu gets pause and stop. Without a name no recording runs.
void show_recording_in_tray(std::optional<std::string> name, bool video);
void show_pause_in_tray(bool paused);

// ---- Sounds. From any thread, never waits.

enum class UiSound { start, stop, done };
void play_ui_sound(UiSound sound);
void play_ui_sound_if_on(UiSound sound);  // by the setting "sounds.enabled"

// The program is ending: work that can go on at the next start neither begins nor ends any more.
extern std::atomic<bool> EXITING;

// ---- Media files that the program takes, by their extension.
bool is_supported_media(const std::filesystem::path& file);

}  // namespace shell
