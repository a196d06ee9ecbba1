#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace base {

// Every account can read the command lines of all. So that the names of the user's files stay his own, a
// child gets links to them, in a private folder, which go with this object.
class FileLinks {
public:
    FileLinks() = default;
    FileLinks(const FileLinks&) = delete;
    ~FileLinks();

    // In place of each "file:" with a whole path, read or written.
    void replace_files(std::vector<std::string>& arguments);

private:
    std::vector<std::filesystem::path> links_;
    std::vector<Fd> found_;
};

// For a child that writes the file anew, or longer than its parent lives: the file itself.
std::filesystem::path linked_file(std::string_view argument);

}  // namespace base
