#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "platform/windows.h"
#include "shell/shell.h"

// The small window in which the user sees themself: before a recording fed by a standby of the camera, during
// one by its converter. From any thread; nothing waits.
namespace campreview {

inline constexpr const char* kWindow = "campreview";

// Shows the camera ("" is the first one) unless a recording has it. Asked once a second from a thread of its
// own, still_wanted ends the standby by saying no three times in a row.
void open_standby(const std::string& camera, std::function<bool()> still_wanted);
void close_standby();  // leaves the preview of a recording alone

void open_for_recording();   // ends a standby, so that the recording gets the camera
void close_for_recording();  // leaves a standby alone

// The page's commands.
std::string frame();  // a JPEG; empty when there is no fresh one
void hide_by_user();  // for the rest of a recording, which goes on with the camera

// Where the settings put the window, in points.
platform::Rect window_place(const base::Json& settings, const std::vector<shell::LogicalMonitor>& monitors,
                            const shell::LogicalMonitor& under_pointer);

}  // namespace campreview
