#include "pipeline/arriving.h"

#include <fcntl.h>
#include <signal.h>

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/time.h"
#include "pipeline/pipeline.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

using Clock = std::chrono::steady_clock;

bool is_whole_after(std::optional<bool> written, Clock::duration still) {
    constexpr std::chrono::seconds kStill{5}, kForgotten{60};  // without a change; open all the same
    return written == false || still >= (written ? kForgotten : kStill);
}

// A file that came long ago needn't be watched. Its time may lie in the future.
Clock::time_point last_change(const base::FileStamp& stamp) {
    const auto age = std::chrono::seconds(base::unix_seconds()) - std::chrono::nanoseconds(stamp.modified_ns);
    return Clock::now() - std::max<std::chrono::nanoseconds>(age, {});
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
    return stamp && is_whole_after(is_being_written(file), Clock::now() - last_change(*stamp));
}

void wait_until_written(const std::filesystem::path& file, const base::CancelFlag& cancel,
                        const std::function<void()>& tell) {
    auto stamp = base::file_stamp(file);
    if (!stamp) return;
    auto changed = last_change(*stamp);
    for (bool told = false;; told = true) {
        if (is_whole_after(is_being_written(file), Clock::now() - changed)) return;
        if (!told) tell();
        if (cancel.wait_for(std::chrono::milliseconds(250))) return;
        const auto now = base::file_stamp(file);
        if (!now) return;
        if (*now != *stamp) changed = Clock::now();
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

bool disk_answers(AppState& state, const std::filesystem::path& file) {
    // What the file is like the system may know from before.
    return state.queue.answers(file, [=] { (void)base::read_start(file, 1); });
}

}  // namespace pipeline
