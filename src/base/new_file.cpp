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

bool is_old_part(const fs::path& file) {
    const std::string name = file.filename();
    return (name.ends_with(".part") || name.ends_with(".part.json")) && age_of(file) > std::chrono::days(7);
}

// ".<pid>-<n>.tmp" of another run; only one program works at a time.
bool is_abandoned(const fs::path& file) {
    const std::string name = file.filename();
    if (!name.starts_with('.') || !name.ends_with(".tmp")) return false;
    auto numbers = split(std::string_view(name).substr(1, name.size() - 5), "-");
    auto pid = parse_int<int>(numbers[0]);
    return numbers.size() == 2 && parse_int<uint32_t>(numbers[1]) && pid && *pid != ::getpid();
}

Result<fs::path> make_folder_of(const fs::path& target) {
    if (target.native().contains('\0')) return fail("недопустимое имя файла");
    fs::path folder = target.has_parent_path() ? target.parent_path() : fs::path(".");
    if (auto made = make_private_folder(folder); !made) return pass(made);
    return folder;
}

}  // namespace

Result<NewFile> NewFile::beside(const fs::path& target, int mode) {
    auto folder = make_folder_of(target);
    if (!folder) return pass(folder);
    NewFile file;
    file.target_ = target;
    do {  // a crashed process with our number may have left files behind
        file.temporary_ = *folder / ("." + unique_temp_name());
        file.fd_.reset(::open(file.temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    } while (!file.fd_ && errno == EEXIST);
    if (!file.fd_) return system_failure();
    return file;
}

Result<NewFile> NewFile::part_of(const fs::path& target, int mode) {
    if (auto folder = make_folder_of(target); !folder) return pass(folder);
    NewFile file;
    file.target_ = target;
    file.temporary_ = part_path(target);
    file.stays_ = true;
    file.fd_.reset(::open(file.temporary_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, mode));
    if (!file.fd_) return system_failure();
    return file;
}

NewFile::~NewFile() {
    if (!temporary_.empty() && !stays_) ::unlink(temporary_.c_str());
}

Result<> NewFile::write(std::string_view bytes) {
    return write_all(fd_.get(), bytes);
}

Result<FileStamp> NewFile::commit() {
    struct stat status {};
    if (!flush(fd_.get()) || ::fstat(fd_.get(), &status) != 0) return system_failure();
    fd_.reset();
    if (::rename(temporary_.c_str(), target_.c_str()) != 0) return system_failure();
    // The new name is in place; a folder that can't be flushed (some network drives) doesn't undo that.
    (void)flush_moved(std::exchange(temporary_, {}), target_);
    return FileStamp{static_cast<uint64_t>(status.st_size),
                     status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

fs::path part_path(const fs::path& target) {
    return target.native() + ".part";
}

void remove_unfinished_files(const fs::path& folder, int levels) {
    std::error_code problem, ignored;
    for (fs::directory_iterator entry(folder, problem), end; !problem && entry != end;
         entry.increment(problem)) {
        if (is_abandoned(entry->path()) || is_old_part(entry->path()))
            ::unlink(entry->path().c_str());
        else if (levels > 0 && entry->is_directory(ignored))
            remove_unfinished_files(entry->path(), levels - 1);
    }
}

void remove_unfinished_copies(const fs::path& folder) {
    for (const fs::path& file : entries_of(folder))
        if (is_abandoned(file) && age_of(file) > std::chrono::hours(1)) ::unlink(file.c_str());
}

}  // namespace base
