#pragma once

#include <filesystem>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace base {

// A file that appears under its name only when it is complete: written beside the target under a short hidden
// name, flushed, then moved over it. Let go before that, it leaves nothing behind.
class NewFile {
public:
    static Result<NewFile> beside(const fs::path& target, int mode);  // missing folders are made
    // The same at the part's path, where it stays when it is let go: the next one goes on at its end.
    static Result<NewFile> part_of(const fs::path& target, int mode);
    NewFile(NewFile&& other) noexcept
        : target_(std::move(other.target_)),
          temporary_(std::exchange(other.temporary_, {})),
          fd_(std::move(other.fd_)),
          stays_(other.stays_) {}
    ~NewFile();

    Result<> write(std::string_view bytes);
    Result<FileStamp> commit();  // flushed and in place

private:
    NewFile() = default;
    fs::path target_, temporary_;
    Fd fd_;
    bool stays_ = false;
};

fs::path part_path(const fs::path& target);

// What earlier runs were writing when they were killed, in a folder of the program's own and so many levels
// below it, and parts that nobody has gone on with for a week.
void remove_unfinished_files(const fs::path& folder, int levels = 0);
// The first in a folder of the user's, where other programs have parts of their own, and other accounts and
// computers may be writing.
void remove_unfinished_copies(const fs::path& folder);

}  // namespace base
