#pragma once

#include "base/disk.h"
#include "base/numbers.h"

// The process that has the file open, whose command line doesn't name it; 0 when there is none.
inline int child_that_writes(const std::filesystem::path& file) {
    std::error_code gone;
    for (const auto& entry : std::filesystem::directory_iterator("/proc"))
        for (const std::filesystem::path& open : base::entries_of(entry.path() / "fd"))
            if (std::filesystem::read_symlink(open, gone) == file)
                return base::parse_int<int>(entry.path().filename().native()).value_or(0);
    return 0;
}
