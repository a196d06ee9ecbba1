#include "pipeline/arriving.h"

#include <fcntl.h>
#include <signal.h>

#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/time.h"

namespace pipeline {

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

void wait_until_written(const std::filesystem::path& file, const base::CancelFlag& cancel,
                        const std::function<void()>& tell) {
    constexpr std::chrono::seconds kStill{5}, kForgotten{60};  // without a change; open all the same
    auto stamp = base::file_stamp(file);
    if (!stamp) return;
    // A file that came long ago needn't be watched. Its time may lie in the future.
    const auto age =
        std::chrono::seconds(base::unix_seconds()) - std::chrono::nanoseconds(stamp->modified_ns);
    auto changed = std::chrono::steady_clock::now() - std::max<std::chrono::nanoseconds>(age, {});
    for (bool told = false;; told = true) {
        const auto written = is_being_written(file);
        const auto still = std::chrono::steady_clock::now() - changed;
        if (written == false || still >= (written ? kForgotten : kStill)) return;
        if (!told) tell();
        if (cancel.wait_for(std::chrono::milliseconds(250))) return;
        const auto now = base::file_stamp(file);
        if (!now) return;
        if (*now != *stamp) changed = std::chrono::steady_clock::now();
        stamp = now;
    }
}

}  // namespace pipeline
