#include "record_files/folder_watch.h"

#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

namespace record_files {

namespace {
constexpr uint32_t kChanges = IN_CREATE | IN_DELETE | IN_MODIFY | IN_ATTRIB | IN_MOVED_FROM | IN_MOVED_TO |
                              IN_DELETE_SELF | IN_MOVE_SELF;
}

bool FolderWatch::changed() {
    struct stat status {};
    bool exists = ::stat(folder_.c_str(), &status) == 0;
    std::pair folder{status.st_dev, status.st_ino};
    bool changed = !exists || !events_ || folder != watched_;
    char events[16 * 1024];
    while (events_ && ::read(events_.get(), events, sizeof events) > 0) changed = true;
    if (!changed) return false;

    // Watching again is harmless, and needed when the folder was made anew.
    if (!events_ || folder != watched_) events_.reset(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (::inotify_add_watch(events_.get(), folder_.c_str(), kChanges) < 0) events_.reset();
    watched_ = folder;
    return true;
}

}  // namespace record_files
