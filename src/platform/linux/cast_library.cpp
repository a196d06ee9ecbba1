#include "platform/linux/cast_library.h"

#include "platform/linux/library.h"

namespace platform::native {

base::Result<> load_pipewire() {
    static const base::Result<> loaded = [] {
        auto result = load_library("libpipewire-0.3.so.0", {
#define PIPEWIRE_FUNCTION(name) {&name, #name},
#include "platform/linux/cast_functions.inc"
#undef PIPEWIRE_FUNCTION
                                                           });
        if (result) pw_init(nullptr, nullptr);
        return result;
    }();
    return loaded;
}

}  // namespace platform::native
