#include "platform/linux/library.h"

#include <dlfcn.h>

namespace platform::native {

base::Result<> load_library(const char* file, std::initializer_list<LibraryFunction> functions) {
    void* library = ::dlopen(file, RTLD_NOW | RTLD_LOCAL);
    if (!library) return base::fail("библиотека {} не загрузилась: {}", file, ::dlerror());
    for (const auto& [pointer, name] : functions) {
        void* found = *static_cast<void**>(pointer) = ::dlsym(library, name);
        if (!found) return base::fail("библиотека {} слишком стара: в ней нет {}", file, name);
    }
    return {};
}

}  // namespace platform::native
