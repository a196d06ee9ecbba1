#pragma once

#include <memory>
#include <optional>
#include <string>

#include "capture/capture.h"
#include "screenrec/recorder.h"

// The picture of a recording as the recorder sees it, from its start to its record.
namespace capture {

// The recording gives the plan its paths. Null, with a warning, when the picture can't even be started.
std::unique_ptr<calls::VideoSide> start_video_side(Capture& capture, calls::Recording& recording,
                                                   screenrec::VideoPlan plan,
                                                   std::shared_ptr<base::Channel<screenrec::AreaMove>> moves);

// What an earlier run has left: see calls::ScreenHooks.
Json recover_pending_video(const Json& record);
std::optional<std::string> recover_interrupted_video(const Json& record);

}  // namespace capture
