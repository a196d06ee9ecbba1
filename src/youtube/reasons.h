#pragma once

#include <string>
#include <string_view>

namespace youtube {

// What the downloader's errors mean, as a sentence for the user. outdated: it may fail only for its age.
// disk_is_full: that explains what nothing else does.
std::string reason_for(std::string_view errors, bool outdated, bool disk_is_full);

}  // namespace youtube
