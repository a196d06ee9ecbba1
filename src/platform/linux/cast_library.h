#pragma once

#include <pipewire/pipewire.h>

#include "base/result.h"

// PipeWire's library, which only recordings in a Wayland session use: the program starts without it. Inside
// this namespace pointers stand for its functions, under their own names; what the list lacks doesn't link.
namespace platform::native {

#define PIPEWIRE_FUNCTION(name) inline decltype(&::name) name = nullptr;
#include "platform/linux/cast_functions.inc"
#undef PIPEWIRE_FUNCTION

base::Result<> load_pipewire();  // before the first of them is called

}  // namespace platform::native
