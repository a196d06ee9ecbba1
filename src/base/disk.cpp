#include "base/disk.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"

namespace base {

namespace {

constexpr std::string_view kRefusedSigns = "<>:\"\\|?*";

// Tried, as drivers answer differently, and a network drive doesn't tell what lies behind it.
bool takes_all_signs(const fs::path& folder) {
    const fs::path probe = folder / ("." + unique_temp_name(kRefusedSigns));
    const Fd file(::open(probe.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file) ::unlink(probe.c_str());
    return static_cast<bool>(file);
}

}  // namespace

bool disk_answers(const fs::path& path, std::chrono::seconds patience) {
    struct Questions {
        std::mutex mutex;
        std::condition_variable answered;
        std::map<fs::path, int64_t> asked;  // folders, and since when
    };
    static Questions& questions = *new Questions;  // the program may end while a disk is waited for
    const fs::path folder = path.parent_path();
    std::unique_lock lock(questions.mutex);
    const auto [question, is_new] = questions.asked.try_emplace(folder, disk_clock->millis());
    const int64_t end = question->second + std::chrono::milliseconds(patience).count();
    if (is_new)
        run_on_pool([path, folder] {
            // What lies there the system may know from before.
            struct statvfs room {};
            ::statvfs(folder.c_str(), &room);
            (void)read_start(path, 1);
            std::lock_guard lock(questions.mutex);
            questions.asked.erase(folder);
            questions.answered.notify_all();
        });
    while (questions.asked.contains(folder)) {
        if (disk_clock->millis() >= end) return false;
        questions.answered.wait_for(lock, std::chrono::milliseconds(100));
    }
    return true;
}

bool is_folder_in_reach(const fs::path& folder) {
    return disk_answers(folder / "", kToWakeUp) && is_folder(folder);
}

uint64_t size_of(const fs::path& file) {
    auto stamp = file_stamp(file);
    return stamp ? stamp->size : 0;
}

void remove_quietly(const fs::path& file) {
    std::error_code ignored;
    fs::remove(file, ignored);
}

void remove_with_contents(const fs::path& path) {
    std::error_code ignored;
    fs::remove_all(path, ignored);
}

bool lies_in(const fs::path& path, const fs::path& folder) {
    return std::ranges::mismatch(folder, path).in1 == folder.end();
}

std::vector<fs::path> entries_of(const fs::path& folder) {
    std::vector<fs::path> entries;
    std::error_code failure;
    for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        entries.push_back(entry->path());
    return entries;
}

void remove_leavings(const fs::path& folder, std::string_view start) {
    for (const fs::path& entry : entries_of(folder)) {
        const std::string name = entry.filename();
        if (!name.starts_with(start)) continue;
        const std::string rest = name.substr(start.size());
        const auto pid = parse_int<int>(rest.substr(0, rest.find('-')));
        if (pid && (*pid == ::getpid() || ::kill(*pid, 0) != 0)) remove_with_contents(entry);
    }
}

std::string portable_name(std::string_view name) {
    std::string portable;
    for (char32_t c : to_utf32(name)) {
        const bool refused =
            is_control(c) || c == '/' || (c < 128 && kRefusedSigns.contains(static_cast<char>(c)));
        append_utf8(portable, refused ? U'_' : c);
    }
    return portable;
}

std::string name_for(const fs::path& folder, const std::string& wanted) {
    const std::string portable = portable_name(wanted);
    return portable == wanted || takes_all_signs(folder) ? wanted : portable;
}

std::chrono::nanoseconds age_of(const fs::path& path) {
    std::error_code failure;
    auto changed = fs::last_write_time(path, failure);
    if (failure) return std::chrono::nanoseconds::max();
    return std::max(fs::file_time_type::clock::now() - changed, std::chrono::nanoseconds(0));
}

void touch(const fs::path& file) {
    std::error_code ignored;
    fs::last_write_time(file, fs::file_time_type::clock::now(), ignored);
}

bool flush_moved(const fs::path& from, const fs::path& to) {
    auto flush_at = [](const fs::path& path) {
        const Fd opened(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        return opened ? flush(opened.get()) : errno == EACCES;
    };
    // The old name first: a memory stick may keep both, and the file's bytes would go with either.
    const fs::path before = from.parent_path(), now = to.parent_path();
    // Somebody may have taken it from there at once, a script that sorts videos, say.
    return flush_at(before) && (flush_at(to) || errno == ENOENT) && (now == before || flush_at(now));
}

Result<> move_durably(const fs::path& part, const fs::path& target) {
    Fd file(::open(part.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file || !flush(file.get()) || ::rename(part.c_str(), target.c_str()) != 0 ||
        !flush_moved(part, target))
        return system_failure();
    return {};
}

Result<> copy_via_part(const fs::path& source, const fs::path& target) {
    const fs::path part = fs::path(target) += ".part";
    remove_quietly(part);  // a leftover has its source's permissions and may be read-only
    const Fd found = find_file(source);
    if (!found) return system_failure();
    std::error_code failure;
    fs::copy_file(path_of(found), part, failure);
    auto copied = failure ? system_failure(failure.value()) : move_durably(part, target);
    if (!copied) remove_quietly(part);
    return copied;
}

}  // namespace base
