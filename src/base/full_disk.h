#pragma once

#include <cerrno>
#include <string_view>

#include "base/files.h"

// A full disk is the failure that passes: what it has stopped is worth another try.
namespace base {

inline std::unexpected<Error> fail_full_disk() {
    return fail_text(system_error_text(ENOSPC));
}

// Whatever was put before the cause.
inline bool is_full_disk(std::string_view error) {
    return error.ends_with(system_error_text(ENOSPC));
}

}  // namespace base
