#include "base/new_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/disk.h"
#include "base/numbers.h"
#include "base/text.h"

namespace base {

namespace {

// ".<pid>-<n>.tmp" of another run; only one program works at a time.
bool is_abandoned(std::string_view name) {
    if (!name.starts_with('.') || !name.ends_with(".tmp")) return false;
    auto numbers = split(name.substr(1, name.size() - 5), "-");
    auto pid = parse_int<int>(numbers[0]);
    return numbers.size() == 2 && parse_int<uint32_t>(numbers[1]) && pid && *pid != ::getpid();
}

}  // namespace

Result<NewFile> NewFile::beside(const fs::path& target, int mode) {
    if (target.native().contains('\0')) return fail("недопустимое имя файла");
    fs::path folder = target.has_parent_path() ? target.parent_path() : fs::path(".");
    if (auto made = make_private_folder(folder); !made) return pass(made);
    NewFile file;
    file.target_ = target;
    do {  // a crashed process with our number may have left files behind
        file.temporary_ = folder / ("." + unique_temp_name());
        file.fd_.reset(::open(file.temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    } while (!file.fd_ && errno == EEXIST);
    if (!file.fd_) return system_failure();
    return file;
}

NewFile::~NewFile() {
    if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

Result<> NewFile::write(std::string_view bytes) {
    return write_all(fd_.get(), bytes);
}

Result<FileStamp> NewFile::commit() {
    struct stat status {};
    if (!flush(fd_.get()) || ::fstat(fd_.get(), &status) != 0) return system_failure();
    fd_.reset();
    if (::rename(temporary_.c_str(), target_.c_str()) != 0) return system_failure();
    const fs::path folder = std::exchange(temporary_, {}).parent_path();
    // The new name is in place; a folder that can't be flushed (some network drives) doesn't undo that.
    if (Fd directory(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); directory)
        ::fsync(directory.get());
    return FileStamp{static_cast<uint64_t>(status.st_size),
                     status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

void remove_unfinished_files(const fs::path& folder, int levels, std::chrono::minutes untouched) {
    std::error_code problem, ignored;
    for (fs::directory_iterator entry(folder, problem), end; !problem && entry != end;
         entry.increment(problem)) {
        if (is_abandoned(entry->path().filename().native()) && age_of(entry->path()) >= untouched)
            ::unlink(entry->path().c_str());
        else if (levels > 0 && entry->is_directory(ignored))
            remove_unfinished_files(entry->path(), levels - 1, untouched);
    }
}

}  // namespace base
