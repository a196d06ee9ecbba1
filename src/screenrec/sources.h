#pragma once

#include "platform/screen.h"
#include "screenrec/screenrec.h"

namespace screenrec {

Result<platform::ScreenRequest> screen_request(const ScreenSource& source);  // its area: where it is now

}  // namespace screenrec
