#pragma once

#include <filesystem>
#include <string_view>

#include "base/files.h"
#include "base/result.h"

namespace models {

bool is_present(const std::filesystem::path& path);  // anything of that name, links followed

// A file that appears under its name only when it is complete: written beside the target, then moved over it.
// Let go before that, it leaves nothing behind.
class NewFile {
public:
    static base::Result<NewFile> beside(const std::filesystem::path& target, int mode = 0666);
    NewFile(NewFile&&) noexcept = default;
    ~NewFile();

    base::Result<> write(std::string_view bytes);
    base::Result<base::FileStamp> commit();  // flushed and in place

private:
    NewFile() = default;
    std::filesystem::path target_, temporary_;
    base::Fd fd_;
};

// Unfinished files anywhere below the folder whose program was ended in the middle.
void remove_leftovers(const std::filesystem::path& folder);

}  // namespace models
