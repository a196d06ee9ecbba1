#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/web_view.h"

// The pages' files, compressed inside the executable.
namespace lib {

// As pages ask: "/call" is call.html, "/frame.html?soon" is frame.html, what names no file is index.html.
platform::PageFile page_file(std::string_view request);

std::vector<std::string> page_files();  // their paths, "/index.html"

}  // namespace lib
