#pragma once

#include <chrono>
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
    NewFile(NewFile&& other) noexcept
        : target_(std::move(other.target_)),
          temporary_(std::exchange(other.temporary_, {})),
          fd_(std::move(other.fd_)) {}
    ~NewFile();

    Result<> write(std::string_view bytes);
    Result<FileStamp> commit();  // flushed and in place

private:
    NewFile() = default;
    fs::path target_, temporary_;
    Fd fd_;
};

// What earlier runs were writing when they were killed, in the folder and so many levels below it. Where
// other accounts or computers may write, too, only what nobody has touched for a while.
void remove_unfinished_files(const fs::path& folder, int levels = 0, std::chrono::minutes untouched = {});

}  // namespace base
