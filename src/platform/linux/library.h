#pragma once

#include <initializer_list>

#include "base/result.h"

// Libraries that the program isn't linked with: most of its starts have no use for them.
namespace platform::native {

struct LibraryFunction {
    void* pointer;  // to the pointer that will stand for it
    const char* name;
};
base::Result<> load_library(const char* file, std::initializer_list<LibraryFunction> functions);

}  // namespace platform::native
