#include "platform/linux/webkit.h"

#include "platform/linux/library.h"

namespace platform {

base::Result<> load_webkit() {
    static const base::Result<> loaded = native::load_library("libwebkit2gtk-4.1.so.0", {
#define WEBKIT_FUNCTION(name) {&name, #name},
#include "platform/linux/webkit_functions.inc"
#undef WEBKIT_FUNCTION
                                                                                        });
    return loaded;
}

}  // namespace platform
