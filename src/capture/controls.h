#pragma once

#include <optional>
#include <string>

#include "capture/capture.h"

// What the start of a recording shows. From any thread but the main one.
namespace capture {

// The recording window.
void show_view(Capture& capture, const Json& view);
void hide_view(Capture& capture);
// phase: "start", "running" or "call"
void show_low_disk(Capture& capture, const std::string& phase, screenrec::Volume volume,
                   std::optional<double> minutes);

// Blocks for its three seconds. False: the user has cancelled. The badge is given back by the start.
bool run_countdown(Capture& capture, const std::string& title, const std::optional<screenrec::Area>& area);

void show_region_frame(Capture& capture, const screenrec::Area& area);  // in its recording look
void close_region_frame(Capture& capture);                              // must return at once
void hide_region_selection(Capture& capture);

}  // namespace capture
