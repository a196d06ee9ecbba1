#pragma once

#include <webkit2/webkit2.h>

#include "base/result.h"

// The web view's library. Loading it takes longer than all else at the start of a process, and those without
// a page have no use for it: the hosts of plug-ins, a second launch, the tray. So the program isn't linked
// with it. Inside this namespace pointers stand for its functions, under their own names; what the list lacks
// doesn't link.
namespace platform {

#define WEBKIT_FUNCTION(name) inline decltype(&::name) name = nullptr;
#include "platform/linux/webkit_functions.inc"
#undef WEBKIT_FUNCTION

base::Result<> load_webkit();  // before the first of them is called

}  // namespace platform
