#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/disk.h"
#include "base/hash.h"

// A folder on another disk where all folders have the same rights, like many of Windows'. For one source of a
// test program.
class DriveWithoutRights {
public:
    explicit DriveWithoutRights(mode_t rights_of_all = 0777) {
        rights = rights_of_all;
        std::filesystem::create_directory(inserted = folder);
    }
    ~DriveWithoutRights() { base::remove_with_contents(std::exchange(inserted, {})); }
    DriveWithoutRights(const DriveWithoutRights&) = delete;

    static inline std::filesystem::path inserted;
    static inline mode_t rights;
    const std::filesystem::path folder = "/dev/shm/korvel-drive-" + base::random_hex(8);
};

// The system's, in this program.
extern "C" int mkdir(const char* folder, mode_t rights) noexcept {
    const int failed = ::mkdirat(AT_FDCWD, folder, rights);
    if (DriveWithoutRights::rights != 0 &&  // else it may be called before the path was made
        std::filesystem::path(folder).parent_path() == DriveWithoutRights::inserted)
        ::chmod(folder, DriveWithoutRights::rights);
    return failed;
}
