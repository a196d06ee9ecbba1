#pragma once

#include <sys/types.h>

#include <filesystem>
#include <utility>

#include "base/files.h"

namespace record_files {

// Tells whether anything in a folder may have changed since the last question. Looking at thousands of files
// to learn that nothing happened takes most of the time of a page. Where the system can't watch: yes.
class FolderWatch {
public:
    explicit FolderWatch(std::filesystem::path folder) : folder_(std::move(folder)) {}
    bool changed();

private:
    std::filesystem::path folder_;
    base::Fd events_;
    std::pair<dev_t, ino_t> watched_;
};

}  // namespace record_files
