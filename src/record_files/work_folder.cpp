#include "record_files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/disk.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "platform/volumes.h"

namespace record_files {

namespace fs = std::filesystem;

namespace {

// Only a work folder holds it. Locked while that is in use: the notes may have been copied to another
// computer that works in the same shared folder.
constexpr const char* kMark = ".korvel-work";

fs::path notes_folder() {
    return config::data_dir() / "unfinished";
}

std::string start_of_our_notes() {
    return fmt::format("{}-", ::getpid());
}

base::Fd open_folder(const fs::path& place) {
    return base::Fd(::open(place.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

base::Fd open_mark(const base::Fd& folder, int flags) {
    return base::Fd(::openat(folder.get(), kMark, flags | O_NOFOLLOW | O_CLOEXEC, 0600));
}

// Somebody may have put another folder in the place of ours. Some disks know us by another number than the
// system does: a file that we have made tells.
bool has_owner_of(const base::Fd& folder, const base::Fd& mark) {
    struct stat of_folder {};
    struct stat of_mark {};
    return ::fstat(folder.get(), &of_folder) == 0 && ::fstat(mark.get(), &of_mark) == 0 &&
           of_folder.st_uid == of_mark.st_uid;
}

bool is_only_ours(const base::Fd& folder) {
    struct stat status {};
    return ::fstat(folder.get(), &status) == 0 && status.st_uid == ::getuid() &&
           base::keeps_others_from_writing(folder);
}

bool is_gone(const base::Fd& folder) {
    struct stat status {};
    return ::fstat(folder.get(), &status) == 0 && status.st_nlink == 0;
}

// A shared drive lets go of the files of a killed converter a little later, and not of what is open. The mark
// is the last to go.
bool remove(const base::Fd& folder, base::Fd mark) {
    mark.reset();
    for (int attempt = 0; attempt < 30; ++attempt) {
        if (attempt > 0) base::sleep_ms(100);
        for (const fs::path& file : base::entries_of(base::path_of(folder)))
            if (file.filename() != kMark) base::remove_with_contents(file);
        if (base::entries_of(base::path_of(folder)).size() > 1) continue;
        ::unlinkat(folder.get(), kMark, 0);
        std::error_code unknown;
        // Some drives tell nothing any more about a folder that is gone.
        if (::rmdir(fs::read_symlink(base::path_of(folder), unknown).c_str()) == 0 || is_gone(folder))
            return true;
    }
    base::log_warn("рабочая папка не удалилась");
    return false;
}

}  // namespace

base::Result<WorkFolder> WorkFolder::make(const fs::path& parent, bool may_be_open) {
    const std::string name = start_of_our_notes() + base::random_hex(8);
    const fs::path place = fs::absolute(parent) / (".korvel-" + name);
    WorkFolder made;
    made.note_ = notes_folder() / name;
    // Without a note the folder would only outlive a kill.
    (void)base::write_atomic(made.note_, place.native());
    if (::mkdir(place.c_str(), 0700) != 0) return platform::failure_at(place);
    base::Fd folder = open_folder(place);
    if (!may_be_open && !is_only_ours(folder)) {
        ::rmdir(place.c_str());
        return make(config::data_dir(), true);
    }
    base::Fd mark = open_mark(folder, O_WRONLY | O_CREAT | O_EXCL);
    if (!mark) {
        auto failure = platform::failure_at(place);
        ::rmdir(place.c_str());
        return failure;
    }
    if (!has_owner_of(folder, mark) || base::entries_of(base::path_of(folder)).size() != 1)
        return base::fail("рабочую папку подменили");
    ::flock(mark.get(), LOCK_EX | LOCK_NB);
    made.folder_ = std::move(folder);
    made.mark_ = std::move(mark);
    return made;
}

WorkFolder::~WorkFolder() {
    if (note_.empty()) return;
    // On a thread apart: the disk may have ceased to answer, and would hold up who called the work off.
    const fs::path note = std::exchange(note_, {});
    const auto left = std::make_shared<WorkFolder>(std::move(*this));
    auto removal = base::Worker<bool>::start("kv-work-folder", [note, left] {
        const bool gone = !left->folder_ || remove(left->folder_, std::move(left->mark_));
        if (gone) base::remove_quietly(note);
        return gone;
    });
    if (removal) removal->wait_for(base::kToAnswer);
}

fs::path WorkFolder::path() const {
    return base::path_of(folder_);
}

void remove_abandoned_work() {
    for (const fs::path& note : base::entries_of(notes_folder())) {
        if (note.filename().native().starts_with(start_of_our_notes())) continue;
        const fs::path place = base::read_file(note).value_or("");
        const base::Fd folder = open_folder(place);
        base::Fd mark = open_mark(folder, O_RDWR | O_NONBLOCK);
        if (mark && has_owner_of(folder, mark)) {
            if (::flock(mark.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) continue;
            base::log_info("убираю брошенные куски прошлой работы");
            if (!remove(folder, std::move(mark))) continue;
        } else if (::rmdir(place.c_str()) != 0 && !base::is_folder(place.parent_path())) {
            continue;  // its disk may come back
        }
        base::remove_quietly(note);
    }
}

namespace {

// 0 or the system's error number, which is EEXIST when the name is taken and mustn't be.
int rename_file(const fs::path& from, const fs::path& to, bool replaces) {
    if (!replaces) {
        if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
        if (errno != EINVAL && errno != ENOSYS) return errno;
        // This volume can't look and rename in one step. A network drive may not know yet what another
        // computer has just put there, but refuses to link over it.
        if (::link(from.c_str(), to.c_str()) == 0) {
            ::unlink(from.c_str());
            return 0;
        }
        if (errno == EEXIST || ::access(to.c_str(), F_OK) == 0) return EEXIST;
    }
    return ::rename(from.c_str(), to.c_str()) == 0 ? 0 : errno;
}

// On a shared drive a file is busy while a player or a scanner holds it.
int rename_when_free(const fs::path& from, const fs::path& to, bool replaces) {
    constexpr int kAttempts = 30;
    for (int attempt = 1;; ++attempt) {
        const int problem = rename_file(from, to, replaces);
        if (problem == 0 && attempt > 1) base::log_info("файл был занят, переименован с попытки {}", attempt);
        if ((problem != EBUSY && problem != EACCES && problem != ETXTBSY) || attempt == kAttempts)
            return problem;
        base::sleep_ms(100);
    }
}

base::Result<> copy_in_blocks(const base::Fd& source, const fs::path& to, const base::CancelFlag& cancel) {
    const base::Fd target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!target) return base::system_failure();
    std::string block(1 << 20, '\0');
    while (!cancel.is_set()) {
        const ssize_t count = ::read(source.get(), block.data(), block.size());
        if (count < 0) return base::system_failure();
        if (count == 0) return base::flush(target.get()) ? base::Result<>() : base::system_failure();
        if (auto written = base::write_all(target.get(), {block.data(), static_cast<size_t>(count)});
            !written)
            return written;
    }
    return base::fail_cancelled();
}

}  // namespace

base::Result<fs::path> place(const fs::path& part, const std::function<base::Result<fs::path>()>& name,
                             const Placing& placing) {
    std::optional<WorkFolder> beside;  // on another disk than the part
    fs::path file = part;
    const base::Fd whole(::open(part.c_str(), O_RDONLY | O_CLOEXEC));
    if (!whole || !base::flush(whole.get())) return base::system_failure();
    for (;;) {
        auto target = name();
        if (!target) return target;
        const int problem = rename_when_free(file, *target, placing.replaces);
        if (problem == EXDEV && !beside) {
            auto folder = WorkFolder::make(target->parent_path(), true);
            if (!folder) return base::pass(folder);
            beside.emplace(std::move(*folder));
            file = beside->path() / "whole";
            if (auto copied = copy_in_blocks(whole, file, placing.cancel); !copied)
                return platform::failure_at(*target, base::pass(copied));
            continue;
        }
        if (problem == EEXIST && !placing.replaces) continue;
        if (problem != 0) return platform::failure_at(*target, base::system_failure(problem));
        if (!base::flush_moved(file, *target) && !placing.sources_stay) return base::system_failure();
        return target;
    }
}

base::Result<> place_over(const fs::path& part, const fs::path& target) {
    auto placed = place(part, [&] { return base::Result<fs::path>(target); }, {.replaces = true});
    return placed ? base::Result<>() : base::pass(placed);
}

}  // namespace record_files
