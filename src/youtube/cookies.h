#pragma once

#include <string>
#include <vector>

#include "platform/windows.h"

namespace youtube {

// Those of the video site once the user is signed in to it, none before. The others open his whole account.
std::vector<platform::Cookie> site_cookies(const std::vector<platform::Cookie>& cookies);

bool is_signed_in();  // by the cookies that are kept; the downloader takes out what has expired

std::string cookie_file(const std::vector<platform::Cookie>& cookies);  // as the media downloader reads it

}  // namespace youtube
