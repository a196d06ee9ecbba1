#include "base/files.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "base/new_file.h"
#include "base/text.h"
#include "base/threads.h"

namespace base {

namespace {

Result<fs::path> make_folder_of_user(const fs::path& folder) {
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) return system_failure();
    struct stat status {};
    if (::lstat(folder.c_str(), &status) != 0) return system_failure();
    if (!S_ISDIR(status.st_mode) || status.st_uid != ::getuid())
        return fail("временная папка {} принадлежит не вам", path_text(folder));
    if ((status.st_mode & 0077) != 0 && ::chmod(folder.c_str(), 0700) != 0) return system_failure();
    return folder;
}

// Laid by the user or the system. Windows' drives and shares show all links as the user's own, but where
// others may write, they may be anybody's.
bool is_trusted(const struct stat& link, const struct statfs& disk, const Fd& folder) {
    constexpr uint32_t kNtfs = 0x7366746e;
    constexpr uint32_t kWithoutOwners[] = {FUSE_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC,
                                           SMB2_SUPER_MAGIC, kNtfs};
    if (link.st_uid != ::getuid() && is_person(link.st_uid)) return false;
    return std::ranges::count(kWithoutOwners, static_cast<uint32_t>(disk.f_type)) == 0 ||
           keeps_others_from_writing(folder);
}

}  // namespace

void Fd::reset(int fd) {
    if (fd_ >= 0) ::close(fd_);
    fd_ = fd;
}

std::string system_error_text(int error_number) {
    // What users can mend themselves is said in their language, whatever the system's is.
    switch (error_number) {
        case ENOSPC:
        case EDQUOT:
            return "на диске не осталось места";
        case EACCES:
        case EPERM:
            return "нет прав на запись или чтение";
        case EROFS:
            return "диск доступен только для чтения";
        case EFBIG:
            return "файл слишком большой";
    }
    char buffer[256];
    return strerror_r(error_number, buffer, sizeof buffer);
}

std::unexpected<Error> system_failure(int error_number) {
    ErrorKind kind = ErrorKind::failed;
    if (error_number == ENOSPC || error_number == EDQUOT) kind = ErrorKind::full_disk;
    if (error_number == EFBIG) kind = ErrorKind::too_large;
    return std::unexpected(Error{system_error_text(error_number), kind});
}

std::unexpected<Error> fail_to_write(std::string_view what, const fs::path& file, const Error& cause) {
    return fail_because(cause, "{} {}: {}", what, cause.full_disk() ? file_name(file) : path_text(file),
                        cause.text);
}

// Step by step: who looks at a link and then lets the system follow it may get another one's target.
Fd find(const fs::path& path) {
    constexpr int kMostLinks = 40;
    std::vector<fs::path> ahead;  // the next step last
    auto go = [&](const fs::path& way) {
        for (auto step = way.end(); step != way.begin();) ahead.push_back(*--step);
    };
    go(path);
    Fd here(::open(path.is_absolute() ? "/" : ".", O_PATH | O_CLOEXEC));
    struct stat status {};
    std::vector<struct stat> doubtful;  // links
    for (int links = 0; !ahead.empty();) {
        const fs::path step = std::move(ahead.back());
        ahead.pop_back();
        if (step.empty()) continue;  // behind the last slash
        auto open_step = [&](int flags) {
            return Fd(::openat(here.get(), step.c_str(), O_PATH | O_CLOEXEC | flags));
        };
        // Some drives are mounted when somebody asks for their folder, and only then.
        Fd next = open_step(O_NOFOLLOW | O_DIRECTORY);
        if (!next) next = open_step(O_NOFOLLOW);
        if (!next || ::fstat(next.get(), &status) != 0) return {};
        if (S_ISLNK(status.st_mode)) {
            // Of its folder: asked about the link, a drive that shows another folder follows it, and waits
            // for itself for ever when it leads back.
            struct statfs disk {};
            if (::fstatfs(here.get(), &disk) != 0) return {};
            if (disk.f_type != PROC_SUPER_MAGIC) {
                char target[PATH_MAX];
                const ssize_t length = ::readlinkat(next.get(), "", target, sizeof target);
                if (length < 0) return {};
                if (++links > kMostLinks) return errno = ELOOP, Fd();
                if (!is_trusted(status, disk, here)) doubtful.push_back(status);
                go(std::string(target, static_cast<size_t>(length)));
                continue;
            }
            next = open_step(0);  // the way to an open file, which may have no other name
            if (!next || ::fstat(next.get(), &status) != 0) return {};
        }
        here = std::move(next);
    }
    // Who has laid one may lead us to his own files, and nobody knows who to others of the same drive.
    for (const struct stat& link : doubtful)
        if (link.st_uid != status.st_uid || (link.st_uid == ::getuid() && link.st_dev != status.st_dev))
            return errno = EPERM, Fd();
    return here;
}

Fd find_file(const fs::path& file) {
    Fd found = find(file);
    struct stat status {};
    if (!found || (::fstat(found.get(), &status) == 0 && S_ISREG(status.st_mode))) return found;
    errno = S_ISDIR(status.st_mode) ? EISDIR : EPERM;
    return {};
}

Fd open_file(const fs::path& file) {
    const Fd found = find_file(file);
    return found ? Fd(::open(path_of(found).c_str(), O_RDONLY | O_CLOEXEC)) : Fd();
}

fs::path path_of(const Fd& opened) {
    return fmt::format("/proc/{}/fd/{}", ::getpid(), opened.get());
}

namespace {

// As most systems number them, the user's own has his number.
bool is_group_of_ours(gid_t group) {
    return group == 0 || group == ::getuid();
}

// But for this account and the system, and whom an access list names: desktops let their user in by one.
bool keeps_others_out(const fs::path& folder) {
    struct stat status {};
    return ::stat(folder.c_str(), &status) == 0 && (status.st_mode & S_IXOTH) == 0 &&
           (status.st_uid == ::getuid() || !is_person(status.st_uid)) &&
           ((status.st_mode & S_IXGRP) == 0 || is_group_of_ours(status.st_gid));
}

// So desktops mount a user's disks. To a network drive there are other ways.
bool is_disk_out_of_reach(std::string_view mount) {
    if (!split(mount, " - ").back().contains(" /dev/")) return false;
    fs::path above = split(mount, " ").at(4);
    while (above.has_relative_path())
        if (keeps_others_out(above = above.parent_path())) return true;
    return false;
}

}  // namespace

bool keeps_others_from_writing(const Fd& folder) {
    struct stat status {};
    if (::fstat(folder.get(), &status) != 0) return false;
    const std::string drive = fmt::format(" {}:{} ", major(status.st_dev), minor(status.st_dev));
    const std::string list = read_file("/proc/self/mountinfo").value_or("");
    std::vector<std::string_view> mounts = split(list, "\n");
    std::erase_if(mounts, [&](std::string_view mount) { return !mount.contains(drive); });
    if (!mounts.empty() && std::ranges::all_of(mounts, is_disk_out_of_reach)) return true;
    if ((status.st_mode & (is_group_of_ours(status.st_gid) ? 0002 : 0022)) != 0) return false;
    return std::ranges::none_of(mounts, [](std::string_view mount) {
        return mount.contains(",noperm") ||
               (mount.contains(",allow_other") && !mount.contains(",default_permissions"));
    });
}

bool is_person(uint32_t account) {
    // Services may run under numbers that the system gives out anew at each start.
    constexpr uint32_t kFirst = 1000, kFirstDynamic = 61184, kNobody = 65534;
    return account >= kFirst && !(account >= kFirstDynamic && account <= kNobody);
}

Result<std::string> read_file(const fs::path& file, uint64_t limit) {
    const Fd fd = open_file(file);
    struct stat status {};
    if (!fd || ::fstat(fd.get(), &status) != 0) return system_failure();
    if (static_cast<uint64_t>(status.st_size) > limit) return system_failure(EFBIG);
    std::string bytes;
    size_t filled = 0;
    for (;;) {  // a file may grow, and those of the system tell no size
        if (bytes.size() == filled)
            bytes.resize(filled == 0 ? static_cast<size_t>(status.st_size) + 1 : filled * 2 + 4096);
        ssize_t count = ::read(fd.get(), bytes.data() + filled, bytes.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure();
        if (count == 0) break;
        filled += static_cast<size_t>(count);
        if (filled > limit) return system_failure(EFBIG);
    }
    bytes.resize(filled);
    return bytes;
}

std::string read_start(const fs::path& file, size_t count) {
    const Fd fd = open_file(file);
    std::string bytes(count, '\0');
    const ssize_t there = ::read(fd.get(), bytes.data(), count);
    return bytes.substr(0, static_cast<size_t>(std::max<ssize_t>(there, 0)));
}

std::optional<FileStamp> file_stamp(const fs::path& file) {
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    return FileStamp{static_cast<uint64_t>(status.st_size),
                     status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

bool is_regular_file(const fs::path& path) {
    std::error_code ignored;
    // The system would end the path at such a byte, after its extension has passed a check.
    return !path.native().contains('\0') && fs::is_regular_file(path, ignored);
}

bool is_folder(const fs::path& path) {
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

std::string unique_temp_name(std::string_view suffix) {
    static std::atomic<unsigned> counter{0};
    return fmt::format("{}-{}{}", ::getpid(), counter++, suffix);
}

Result<> write_all(int fd, std::string_view bytes) {
    while (!bytes.empty()) {
        ssize_t count = ::write(fd, bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure();
        bytes.remove_prefix(static_cast<size_t>(count));
    }
    return {};
}

bool flush(int fd) {
    return ::fsync(fd) == 0 || errno == EINVAL || errno == ENOTSUP;
}

Result<> write_atomic(const fs::path& target, std::string_view bytes, int mode) {
    auto file = NewFile::beside(target, mode);
    if (!file) return pass(file);
    if (auto written = file->write(bytes); !written) return written;
    if (auto placed = file->commit(); !placed) return pass(placed);
    return {};
}

Result<> make_private_folder(const fs::path& folder) {
    if (is_folder(folder)) return {};
    if (folder.has_parent_path() && folder.parent_path() != folder)
        if (auto parent = make_private_folder(folder.parent_path()); !parent) return parent;
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) return system_failure();
    if (is_folder(folder)) return {};
    std::error_code ignored;
    if (fs::is_symlink(folder, ignored))
        return fail("диск, на котором лежит папка «{}», не подключён", file_name(folder));
    return system_failure(ENOTDIR);
}

Result<fs::path> user_temp_dir() {
    std::error_code ignored;
    fs::path parent = fs::temp_directory_path(ignored);
    if (parent.empty()) parent = "/tmp";
    auto folder = make_folder_of_user(parent / fmt::format("korvel-{}", ::getuid()));
    const char* home = std::getenv("HOME");
    if (folder || !home) return folder;
    // Another account may have taken that name before us; it can't take one in our home.
    const fs::path caches = fs::path(home) / ".cache";
    if (auto made = make_private_folder(caches); !made) return pass(made);
    return make_folder_of_user(caches / "korvel");
}

Result<fs::path> user_memory_dir() {
    const char* parent = std::getenv("XDG_RUNTIME_DIR");
    if (!parent || *parent != '/') return system_failure(ENOENT);
    return make_folder_of_user(fs::path(parent) / "korvel");
}

std::string file_name(const fs::path& path) {
    return repair_utf8(path.filename().native());
}
std::string path_text(const fs::path& path) {
    return repair_utf8(path.native());
}

std::string extension(const fs::path& path) {
    std::string text = path.extension().native();
    return text.empty() ? text : lower_ascii(std::string_view(text).substr(1));
}

std::optional<fs::path> find_program(std::string_view name) {
    const char* search = std::getenv("PATH");
    if (name.empty() || name.find('/') != std::string_view::npos) return std::nullopt;
    for (std::string_view folder : split(search ? search : "/usr/local/bin:/usr/bin:/bin", ":")) {
        if (!folder.starts_with('/')) continue;
        fs::path candidate = fs::path(folder) / name;
        if (base::is_regular_file(candidate) && ::access(candidate.c_str(), X_OK) == 0) return candidate;
    }
    return std::nullopt;
}

fs::path read_link(const fs::path& link) {
    constexpr std::string_view kReplaced = " (deleted)";
    std::error_code is_none;
    std::string target = fs::read_symlink(link, is_none);
    if (target.ends_with(kReplaced)) target.resize(target.size() - kReplaced.size());
    return target;
}

fs::path own_program() {
    static const fs::path* first_seen = [] {
        fs::path program = read_link("/proc/self/exe");
        if (program.extension() == ".bin")
            program.replace_extension();  // in a package, a script stands before it
        return new fs::path(program);
    }();
    return *first_seen;  // an update moves the running file away
}

}  // namespace base
