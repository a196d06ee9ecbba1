#pragma once

#include <filesystem>
#include <functional>
#include <utility>

#include "base/files.h"
#include "base/threads.h"

namespace record_files {

// Other accounts may write to a folder of the user's, too: lay links and pipes under every name that can be
// foretold, and move what they find. So all that is unfinished there lies in a folder made for it just now,
// where nobody else may write. What is whole is moved out of it. The rest goes with this object, or after a
// kill at the next start.
class WorkFolder {
public:
    // Where the drive lets others write, as many of Windows' do, it is made among our own files, unless it
    // may be open.
    static base::Result<WorkFolder> make(const std::filesystem::path& parent, bool may_be_open = false);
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

struct Placing {
    bool replaces = false;         // what has the name already
    base::CancelFlag cancel = {};  // of a copy to another disk
    bool sources_stay = false;     // so a folder that can't be flushed is no failure
};

// Gives what is whole its name, on the disk, too. Another one is asked for when somebody has just taken it.
base::Result<std::filesystem::path> place(const std::filesystem::path& part,
                                          const std::function<base::Result<std::filesystem::path>()>& name,
                                          const Placing& placing = {});
base::Result<> place_over(const std::filesystem::path& part, const std::filesystem::path& target);

}  // namespace record_files
