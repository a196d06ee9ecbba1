#pragma once

#include <fcntl.h>
#include <sys/statvfs.h>

#include <atomic>
#include <filesystem>

#include "base/files.h"

// A folder on a disk that doesn't answer as long as this object lives. For one source of a test program.
class SilentFolder {
public:
    explicit SilentFolder(const std::filesystem::path& folder) {
        path = folder;
        silent = true;
    }
    ~SilentFolder() {
        silent = false;
        silent.notify_all();
    }
    SilentFolder(const SilentFolder&) = delete;

    static inline std::filesystem::path path;
    static inline std::atomic<bool> silent = false;
};

// The system's, in this program.
extern "C" int statvfs(const char* path, struct statvfs* room) noexcept {
    if (path == SilentFolder::path) SilentFolder::silent.wait(true);
    const base::Fd folder(::open(path, O_PATH | O_CLOEXEC));
    return ::fstatvfs(folder.get(), room);
}
