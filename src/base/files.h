#pragma once

#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace base {

namespace fs = std::filesystem;

// A file descriptor that closes itself.
class Fd {
public:
    Fd() = default;
    explicit Fd(int fd) : fd_(fd) {}
    ~Fd() { reset(); }
    Fd(Fd&& other) noexcept : fd_(other.release()) {}
    Fd& operator=(Fd&& other) noexcept {
        if (this != &other) reset(other.release());
        return *this;
    }
    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }
    int release() {
        int fd = fd_;
        fd_ = -1;
        return fd;
    }
    void reset(int fd = -1);

private:
    int fd_ = -1;
};

// What tells one state of a file from another.
struct FileStamp {
    uint64_t size = 0;
    int64_t modified_ns = 0;
    bool operator==(const FileStamp&) const = default;
};

std::string system_error_text(int error_number);  // strerror, for "не удалось …: {}"
std::unexpected<Error> system_failure(int error_number = errno);
// "what file: cause". Of a full disk only the file's name is told: its path would push the cause out of
// sight.
std::unexpected<Error> fail_to_write(std::string_view what, const fs::path& file, const Error& cause);

// In place of the user's files and of the folders above them other people may lay pipes, which would hold us
// for ever, and links to what only he can read. Those are refused; his own links are followed, and those of
// others to their own files: network drives may know him by another number. errno tells why not.
Fd find(const fs::path& path);       // not to be read itself, but by its path_of
Fd find_file(const fs::path& file);  // the same, of files only
Fd open_file(const fs::path& file);
fs::path path_of(const Fd& opened);  // for this program and its children, whoever moves the file
bool is_person(uint32_t account);    // not the system, nor one of its services
// By its rights, unless the drive only shows them: some network drives let all accounts do what one may. Or
// nobody else gets to its disk.
bool keeps_others_from_writing(const Fd& folder);

Result<std::string> read_file(const fs::path& file, uint64_t limit = UINT64_MAX);
std::string read_start(const fs::path& file, size_t count);  // shorter where the file is; "" when unreadable
Result<> write_all(int fd, std::string_view bytes);
bool flush(int fd);  // to the disk; some network drives can't at all, and that is no failure
std::optional<FileStamp> file_stamp(const fs::path& file);  // of regular files, links followed
bool is_regular_file(const fs::path& path);                 // links followed, never throws
bool is_folder(const fs::path& path);

// The whole file at once (see NewFile). On failure the old one stays.
Result<> write_atomic(const fs::path& target, std::string_view bytes, int mode = 0600);

Result<> make_private_folder(const fs::path& folder);  // with its parents; 0700
Result<fs::path> user_temp_dir();    // 0700, owned by this user, never a link; mostly the same one
Result<fs::path> user_memory_dir();  // such a one in memory; not every session has it
std::string unique_temp_name(std::string_view suffix = ".tmp");  // short: "<pid>-<n><suffix>"

std::string file_name(const fs::path& path);  // last component, repaired to UTF-8
std::string path_text(const fs::path& path);  // repaired to UTF-8, for messages and JSON
std::string extension(const fs::path& path);  // lower case, without the stop; "" for ".name"

// An executable regular file on the search path; empty and relative entries of PATH are skipped.
std::optional<fs::path> find_program(std::string_view name);
// Where it leads; "" without a link. One of the system's to an open file gives the name also when another
// file has that now.
fs::path read_link(const fs::path& link);
fs::path own_program();  // this executable, also after it was replaced on disk

}  // namespace base
