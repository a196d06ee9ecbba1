#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "screenrec/screenrec.h"

// The recording window: the list of windows, a warning of low disk space, the reason why a recording didn't
// start, or a notice. The frame of a recorded region is in region_frame.h. From any thread; nothing waits for
// the window.
namespace recwin {

using base::Json;
using Instant = std::chrono::steady_clock::time_point;

inline constexpr const char* kWindow = "rec";

// {"view": "pick" | "low_disk" | "error" | "notice", …}. All but the list show once their page has told their
// height; those of the phases "running" and "call" leave the keyboard where it is. The others do so when the
// user has gone on in another program since he asked for what they are about.
void show_view(Json view, Instant asked = std::chrono::steady_clock::now());
void hide_window();
Json current_view();  // the list when there is none
void fit(double height);
void open_settings();

// phase: "start", "running" or "call". The button of a running recording stops only the one with that number.
void show_low_disk(const std::string& phase, screenrec::Volume volume, std::optional<double> minutes,
                   std::optional<uint64_t> recording = {}, Instant asked = std::chrono::steady_clock::now());
void hide_when_about_recording();  // a view of a recording goes with it

// For the settings: the switches, the folders and how long their disks will last.
Json recording_info(const Json& settings);

struct Disk {
    std::string label;
    std::optional<uint64_t> free_bytes;
};
Json time_left(const Disk& recordings, const Disk& app,
               const screenrec::QualityPreset& preset);  // part of that
Json low_disk_view(const std::string& phase, screenrec::Volume volume, const Disk& disk,
                   std::optional<double> minutes);

}  // namespace recwin
