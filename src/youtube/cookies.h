#pragma once

#include <string>
#include <vector>

#include "platform/windows.h"

namespace youtube {

std::string cookie_file(const std::vector<platform::Cookie>& cookies);  // as the media downloader reads it

}  // namespace youtube
