#pragma once

#include <functional>
#include <string>

#include "base/threads.h"

namespace screenrec {

enum class StandbyReport {
    opened,         // there is a camera to show
    picture_ready,  // the preview still moves
    failed,         // there is none: the standby has ended
    refused,        // no permission; it tries again
    problem,        // anything else; it tries again
};

// Keeps the preview still moving before a recording, until the flag is set. "" is the first camera.
void run_camera_standby(const std::string& name, const base::CancelFlag& stop,
                        const std::function<void(StandbyReport)>& report);

}  // namespace screenrec
