#include "base/memory.h"

#include <malloc.h>

namespace base {

void reuse_freed_memory() {
    constexpr int kBytes = 8 << 20;
    mallopt(M_MMAP_THRESHOLD, kBytes);
    mallopt(M_TRIM_THRESHOLD, kBytes);
}

}  // namespace base
