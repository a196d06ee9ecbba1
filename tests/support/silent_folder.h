#pragma once

#include <fcntl.h>
#include <sys/statvfs.h>

#include <atomic>
#include <filesystem>
#include <string_view>

#include "base/disk.h"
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
    static inline std::atomic<int> questions = 0;  // that had to wait
};

// Goes on by a tenth of a second with each look at it, and stands when a sleeping disk wakes up.
class DiskClock : public base::Clock {
public:
    explicit DiskClock(int64_t sleep = INT64_MAX) : sleep_(sleep) { base::disk_clock = this; }
    ~DiskClock() override { base::disk_clock = &base::steady_clock(); }
    int64_t millis() const override {
        if (now_ >= sleep_)
            SilentFolder::wake();
        else
            now_ += 100;
        return now_;
    }

private:
    const int64_t sleep_;
    mutable int64_t now_ = 0;
};

// Only those who ask the silent disk feel the time go by.
class ImpatientClock : public base::Clock {
public:
    ImpatientClock() { base::disk_clock = this; }
    ~ImpatientClock() override { base::disk_clock = &base::steady_clock(); }
    int64_t millis() const override { return int64_t{100'000} * SilentFolder::questions; }
};

// The system's, in this program.
extern "C" int statvfs(const char* path, struct statvfs* room) noexcept {
    if (SilentFolder::silent && std::string_view(path).starts_with(SilentFolder::path.native())) {
        ++SilentFolder::questions;
        SilentFolder::silent.wait(true);
    }
    const base::Fd folder(::open(path, O_PATH | O_CLOEXEC));
    return ::fstatvfs(folder.get(), room);
}
