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

// "what file: cause". Of a full disk only the file's name is told: its path would push the cause out of
// sight.
inline std::unexpected<Error> fail_to_write(std::string_view what, const fs::path& file, const Error& cause) {
    return fail("{} {}: {}", what, is_full_disk(cause.text) ? file_name(file) : path_text(file), cause.text);
}

}  // namespace base
