#pragma once

#include "calls/calls.h"
#include "calls/recorder.h"
#include "sinks/sinks.h"

namespace calls {

// What became of a recording.
struct Ending {
    std::optional<base::Json> summary;  // for the badge; nothing when the recording was thrown away
    bool has_text = false;              // which is still to be delivered
};

// Turns a stopped recording into its files and its record. Whatever broke, what was heard is kept.
Ending finish(Calls& calls, Recording& recording, Recorder& recorder, std::unique_ptr<VideoSide> video);

// The summary of one that went wrong; tells the pages and the log.
base::Json report_failure(Calls& calls, const Recording& recording, const std::string& message);

// For a start that no page waits for: unless the desktop is told, the user believes that it records.
void report_failed_start(const Calls& calls, std::string_view what, const base::Error& error);

}  // namespace calls
