#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>

#include "base/files.h"

// A file on a disk that doesn't answer: whoever opens it waits until this object goes, or for the 45 s that
// the system allows.
class SilentFile {
public:
    explicit SilentFile(const std::filesystem::path& file) : file_(::open(file.c_str(), O_RDWR | O_CLOEXEC)) {
        ::fcntl(file_.get(), F_SETSIG, SIGURG);  // when somebody waits; it does nothing
        EXPECT_EQ(::fcntl(file_.get(), F_SETLEASE, F_WRLCK), 0) << file;
    }
    ~SilentFile() { ::fcntl(file_.get(), F_SETLEASE, F_UNLCK); }
    SilentFile(const SilentFile&) = delete;

    bool is_awaited() const { return ::fcntl(file_.get(), F_GETLEASE) != F_WRLCK; }

private:
    const base::Fd file_;
};
