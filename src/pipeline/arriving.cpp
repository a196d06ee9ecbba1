#include "pipeline/arriving.h"

#include <fcntl.h>
#include <signal.h>

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "pipeline/pipeline.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

constexpr int64_t kStillMs = 5000, kForgottenMs = 60'000;  // without a change; open all the same
constexpr int64_t kLongAgoMs = 15 * 60'000;

// By the clock of its disk, which may be some minutes off.
int64_t age_ms(const base::FileStamp& stamp) {
    return base::unix_millis() - stamp.modified_ns / 1'000'000;
}

}  // namespace

std::optional<bool> is_being_written(const std::filesystem::path& file) {
    base::Fd opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!opened) return std::nullopt;
    ::fcntl(opened.get(), F_SETSIG, SIGURG);  // sent if somebody opens it for writing now; it does nothing
    // The system refuses a read lease while somebody has the file open for writing.
    if (::fcntl(opened.get(), F_SETLEASE, F_RDLCK) != 0)
        return errno == EAGAIN ? std::optional(true) : std::nullopt;
    ::fcntl(opened.get(), F_SETLEASE, F_UNLCK);
    return false;
}

bool is_whole(const std::filesystem::path& file) {
    const auto stamp = base::file_stamp(file);
    return stamp && (is_being_written(file) == false || age_ms(*stamp) >= kLongAgoMs);
}

void wait_until_written(const std::filesystem::path& file, const base::CancelFlag& cancel,
                        const std::function<void()>& tell, const base::Clock& clock) {
    int64_t changed_at = clock.millis();
    auto stamp = base::file_stamp(file);
    for (bool told = false; stamp && !is_whole(file);) {
        const int64_t still = clock.millis() - changed_at;
        const bool may_be_forgotten = std::max(still, age_ms(*stamp)) >= kForgottenMs;
        if (still >= kStillMs && (may_be_forgotten || !is_being_written(file))) return;
        if (cancel.wait_for(std::chrono::milliseconds(250))) return;
        const auto now = base::file_stamp(file);
        if (now != stamp) changed_at = clock.millis();
        if (!told && (now != stamp || !may_be_forgotten)) tell(), told = true;
        stamp = now;
    }
}

bool is_disk_there(const std::filesystem::path& file) {
    std::error_code unknown;
    const std::filesystem::path folder = file.parent_path();
    return base::is_folder(folder) && !std::filesystem::is_empty(folder, unknown);
}

void wait_for_disk(const std::filesystem::path& file) {
    if (is_disk_there(file)) return;
    base::log_info("задача: диска ещё нет, жду — {}", base::path_text(file));
    while (!is_disk_there(file) && !shell::EXITING) base::sleep_ms(500);
}

}  // namespace pipeline
