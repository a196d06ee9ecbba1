#include "platform/linux/webkit.h"

#include <dlfcn.h>

namespace platform {

namespace {

constexpr const char* kLibrary = "libwebkit2gtk-4.1.so.0";

base::Result<> load() {
    void* library = ::dlopen(kLibrary, RTLD_NOW | RTLD_LOCAL);
    if (!library) return base::fail("библиотека {} не загрузилась: {}", kLibrary, ::dlerror());
    const char* missing = nullptr;
    auto find = [&]<class Function>(Function& function, const char* name) {
        function = reinterpret_cast<Function>(::dlsym(library, name));
        if (!function) missing = name;
    };
#define WEBKIT_FUNCTION(name) find(name, #name);
#include "platform/linux/webkit_functions.inc"
#undef WEBKIT_FUNCTION
    if (missing) return base::fail("библиотека {} слишком стара: в ней нет {}", kLibrary, missing);
    return {};
}

}  // namespace

base::Result<> load_webkit() {
    static const base::Result<> loaded = load();
    return loaded;
}

}  // namespace platform
