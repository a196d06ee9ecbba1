#pragma once

#include <string_view>

#include "base/result.h"

namespace youtube {

// What the downloader's errors mean, as a sentence for the user. outdated: it may fail only for its age. The
// kind is no_answer where there is no line.
base::Error reason_for(std::string_view errors, bool outdated);

}  // namespace youtube
