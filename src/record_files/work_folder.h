#pragma once

#include <filesystem>
#include <functional>
#include <utility>

#include "base/files.h"

namespace record_files {

// Other accounts may write to a folder of the user's, too: lay links and pipes under every name that can be
// foretold, and move what they find. So all that is unfinished there lies in a folder made for it just now,
// which nobody else may enter. What is whole is moved out of it. The rest goes with this object, or after a
// kill at the next start.
class WorkFolder {
public:
    static base::Result<WorkFolder> make(const std::filesystem::path& parent);
    WorkFolder(WorkFolder&& other) noexcept
        : folder_(std::move(other.folder_)),
          mark_(std::move(other.mark_)),
          note_(std::exchange(other.note_, {})) {}
    ~WorkFolder();

    // Leads there for this program and its children, whoever moves it.
    std::filesystem::path path() const;

private:
    WorkFolder() = default;
    base::Fd folder_, mark_;
    std::filesystem::path note_;  // among our own files: where it was made
};

void remove_abandoned_work();  // at start; may wait for disks

// 0 or the system's error number, which is EEXIST when the name is taken and mustn't be.
int rename_file(const std::filesystem::path& from, const std::filesystem::path& to, bool replaces);
// Gives what is whole its name, on the disk, too. Another one is asked for when somebody has just taken it.
base::Result<std::filesystem::path> place(
    const std::filesystem::path& part, const std::function<base::Result<std::filesystem::path>()>& free_name);

}  // namespace record_files
