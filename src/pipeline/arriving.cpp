#include "pipeline/arriving.h"

#include <fcntl.h>
#include <signal.h>

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "pipeline/events.h"
#include "pipeline/pipeline.h"
#include "platform/volumes.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

constexpr int64_t kStillMs = 5000, kForgottenMs = 60'000;  // without a change; open all the same
constexpr int64_t kLongAgoMs = 15 * 60'000;
constexpr int64_t kLookEveryMs = 250;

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

bool is_whole(AppState& state, const std::filesystem::path& file) {
    const auto stamp = base::file_stamp(file);
    const auto written = is_being_written(file);
    if (!stamp || written == false || age_ms(*stamp) >= kLongAgoMs) return stamp.has_value();
    const int64_t now = state.clock->millis();
    const auto look = state.first_looks.get(file);
    if (!look || look->stamp != *stamp) return state.first_looks.put(file, {*stamp, now}), false;
    const int64_t still = now - look->at;
    return still >= kStillMs && (!written || std::max(still, age_ms(*stamp)) >= kForgottenMs);
}

bool is_unfinished(AppState& state, const std::filesystem::path& file) {
    const auto first = base::file_stamp(file);
    while (state.queue.holds(file) && base::is_regular_file(file) && !is_whole(state, file)) {
        if (is_being_written(file).value_or(false) || base::file_stamp(file) != first) return true;
        base::sleep_ms(kLookEveryMs);
    }
    return false;
}

void wait_until_written(AppState& state, const std::string& file, const std::string& record) {
    const auto was_deleted = [&] { return !record.empty() && !record_files::is_there(record); };
    while (state.queue.holds(file) && base::is_regular_file(file) && !is_whole(state, file) &&
           !was_deleted() && !shell::EXITING)
        base::sleep_ms(kLookEveryMs);
    if (was_deleted() && !cancel_job(state, file).empty()) Events(state, file).send("job:cancelled");
}

bool is_unplugged(const QueuedJob& job) {
    return !job.disk.empty() && !base::is_regular_file(job.path) &&
           platform::mount_point(job.disk) != job.disk;
}

bool is_disk_there(const std::filesystem::path& file) {
    std::error_code unknown;
    const std::filesystem::path folder = file.parent_path();
    return base::is_folder(folder) && !std::filesystem::is_empty(folder, unknown);
}

void wait_for_disk(const std::filesystem::path& file) {
    const std::filesystem::path disk = platform::mount_point(file);
    if (is_disk_there(file)) return;
    base::log_info("задача: диска ещё нет, жду — {}", base::path_text(file));
    while (!base::is_regular_file(file) && platform::mount_point(file) == disk && !shell::EXITING)
        base::sleep_ms(2000);  // there may be hundreds
}

}  // namespace pipeline
