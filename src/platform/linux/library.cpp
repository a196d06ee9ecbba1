#include "platform/linux/library.h"

#include <gmodule.h>

namespace platform::native {

base::Result<> load_library(const char* file, std::initializer_list<LibraryFunction> functions) {
    // Never by dlopen itself: while libraries of the web view's begin they ask for a lock of GLib's, and a
    // thread that holds it, as GLib loads a module (for proxies, for pictures), waits for the loader.
    // GLib looks for a bare name in the current folder first, as FILE.so and FILE.la, too, and others may
    // write there. The loader knows what $LIB is.
    const std::string place = fmt::format("/usr/$LIB/{}", file);
    GModule* library = g_module_open(place.c_str(), G_MODULE_BIND_LOCAL);
    if (!library) return base::fail("библиотека {} не загрузилась: {}", file, g_module_error());
    for (const auto& [pointer, name] : functions)
        if (!g_module_symbol(library, name, static_cast<void**>(pointer)))
            return base::fail("библиотека {} слишком стара: в ней нет {}", file, name);
    return {};
}

}  // namespace platform::native
