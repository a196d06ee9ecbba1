#pragma once

#include <fcntl.h>
#include <sys/statvfs.h>

#include <atomic>
#include <filesystem>
#include <string_view>

#include "base/files.h"

// A folder on a disk that doesn't answer as long as this object lives, with those in it. For one source of a
// test program.
class SilentFolder {
public:
    explicit SilentFolder(const std::filesystem::path& folder) {
        path = folder;
        silent = true;
    }
    ~SilentFolder() { wake(); }
    SilentFolder(const SilentFolder&) = delete;

    static void wake() {
        silent = false;
        silent.notify_all();
    }

    static inline std::filesystem::path path;
    static inline std::atomic<bool> silent = false;
};

// The system's, in this program.
extern "C" int statvfs(const char* path, struct statvfs* room) noexcept {
    if (std::string_view(path).starts_with(SilentFolder::path.native())) SilentFolder::silent.wait(true);
    const base::Fd folder(::open(path, O_PATH | O_CLOEXEC));
    return ::fstatvfs(folder.get(), room);
}
