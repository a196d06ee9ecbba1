#pragma once

#include <string>
#include <string_view>

namespace youtube {

// What the downloader's errors mean, as a sentence for the user. outdated: it may fail only for its age.
std::string reason_for(std::string_view errors, bool outdated);

}  // namespace youtube
