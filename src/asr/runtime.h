#pragma once

#include <onnxruntime_c_api.h>

#include "base/result.h"

namespace asr {

struct Runtime {
    const OrtApi* api;
    OrtEnv* environment;       // one for the process, never released
    OrtMemoryInfo* in_memory;  // where our own tensors lie
};

// Loads the library at the first call; an error when it is missing or too old.
base::Result<const Runtime*> runtime();

// For objects that can exist only after a successful runtime().
const Runtime& loaded_runtime();
inline const OrtApi& api() {
    return *loaded_runtime().api;
}

// The library's message, or nothing. Releases the status.
base::Result<> checked(OrtStatus* status);

}  // namespace asr
