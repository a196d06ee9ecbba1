#pragma once

#include "platform/camera.h"

namespace platform::native {

// The camera of KORVEL_TEST_CAMERA; nullptr without that variable and in released programs.
Cameras* file_camera();

}  // namespace platform::native
