#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "platform/camera.h"

namespace platform::native {

// A question to a camera's driver, as ioctl asks it; false when the driver refuses.
using Driver = std::function<bool(unsigned long request, void* data)>;

std::vector<CameraFormat> formats_of(const Driver& driver);
uint32_t code_of(std::string_view pixels);  // V4L2's code of a format's pixels, 0 when unknown

// The system's, by the folder of the devices and the one that tells their names. Where none may be opened
// they are there all the same.
std::vector<Camera> cameras_in(const std::string& devices, const std::string& classes);

}  // namespace platform::native
