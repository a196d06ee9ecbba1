#include "models/new_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/numbers.h"
#include "base/text.h"

namespace models {

namespace fs = std::filesystem;

bool is_present(const fs::path& path) {
    std::error_code ignored;
    return fs::exists(path, ignored);
}

base::Result<NewFile> NewFile::beside(const fs::path& target, int mode) {
    if (!target.has_filename()) return base::fail("missing file name");
    if (auto made = base::make_private_folder(target.parent_path()); !made) return base::pass(made);
    NewFile file;
    file.target_ = target;
    while (!file.fd_) {
        file.temporary_ = target.native() + "." + base::unique_temp_name();
        file.fd_.reset(::open(file.temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        if (!file.fd_ && errno != EEXIST && errno != EINTR)
            return base::fail_text(base::system_error_text(errno));
    }
    ::flock(file.fd_.get(), LOCK_EX | LOCK_NB);  // tells remove_leftovers that somebody is at it
    return file;
}

NewFile::~NewFile() {
    if (fd_) ::unlink(temporary_.c_str());
}

base::Result<> NewFile::write(std::string_view bytes) {
    return base::write_all(fd_.get(), bytes);
}

base::Result<base::FileStamp> NewFile::commit() {
    struct stat status {};
    if (::fsync(fd_.get()) != 0 || ::fstat(fd_.get(), &status) != 0 ||
        ::rename(temporary_.c_str(), target_.c_str()) != 0)
        return base::fail_text(base::system_error_text(errno));
    fd_.reset();
    base::Fd folder(::open(target_.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder) ::fsync(folder.get());
    return base::FileStamp{static_cast<uint64_t>(status.st_size),
                           status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

void remove_leftovers(const fs::path& folder) {
    std::error_code problem;
    for (fs::recursive_directory_iterator entry(folder, problem), end; !problem && entry != end;
         entry.increment(problem)) {
        const std::string name = entry->path().filename();
        auto parts = base::split(name, ".");
        if (parts.size() < 3 || parts.back() != "tmp") continue;
        auto numbers = base::split(parts[parts.size() - 2], "-");
        if (numbers.size() != 2 || !base::parse_int<int64_t>(numbers[1])) continue;
        auto writer = base::parse_int<int>(numbers[0]);
        if (!writer || *writer == ::getpid()) continue;
        base::Fd file(::open(entry->path().c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
        if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) == 0) ::unlink(entry->path().c_str());
    }
}

}  // namespace models
