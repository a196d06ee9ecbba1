#include "logs/logs.h"

#include <fcntl.h>
#include <unistd.h>

#include <mutex>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"

namespace logs {

namespace fs = std::filesystem;

namespace {

constexpr uint64_t kRotationLimit = 2'000'000;
constexpr size_t kTailLimit = 64'000;
constexpr const char* kLevels[] = {"INFO", "WARN", "ERROR", "PANIC"};  // as LogLevel has them

std::mutex log_mutex;
fs::path log_folder;  // empty until start

fs::path older_file(const fs::path& file) {
    return file.parent_path() / "app.old.log";
}

void rotate(const fs::path& file) {
    std::error_code failure;
    uint64_t size = fs::file_size(file, failure);
    if (!failure && size > kRotationLimit) fs::rename(file, older_file(file), failure);
}

// A full disk may have cut a line within a letter.
std::string text_of(const fs::path& file) {
    return base::repair_utf8(base::read_file(file).value_or(""));
}

// The words of others must not pass for lines of ours, nor steer the terminal in which the log is read.
std::string in_one_line(std::string_view text) {
    std::string line;
    for (char32_t character : base::to_utf32(text))
        base::append_utf8(line, base::is_control(character) ? U' ' : character);
    return line;
}

void write_line(base::LogLevel level, std::string_view message) {
    std::string text = mask_secrets(base::repair_utf8(message));
    std::lock_guard lock(log_mutex);
    text = in_one_line(hide_files(text, log_folder.parent_path()));
    fs::path file = log_folder / "app.log";
    if (!base::make_private_folder(log_folder)) return;
    rotate(file);
    std::string time = base::format_time(base::utc_time(base::unix_seconds()), "%Y-%m-%d %H:%M:%S");
    std::string line = fmt::format("{}Z [{}] {}\n", time, kLevels[static_cast<size_t>(level)], text);
    base::Fd fd(::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
    // One write, so that the line is whole also when the process dies right after it.
    if (fd && ::write(fd.get(), line.data(), line.size()) < 0) return;
}

}  // namespace

void start(const fs::path& folder) {
    {
        std::lock_guard lock(log_mutex);
        log_folder = folder;
    }
    base::set_log_sink(write_line);
}

fs::path log_path() {
    std::lock_guard lock(log_mutex);
    return log_folder.empty() ? fs::path() : log_folder / "app.log";
}

std::string read_tail() {
    fs::path file = log_path();
    if (file.empty()) return {};
    std::string text = text_of(older_file(file)) + text_of(file);
    if (text.size() > kTailLimit) {
        text = std::string(base::last_bytes(text, kTailLimit));
        text.erase(0, text.find('\n') + 1);  // a text without a line end stays whole
    }
    return hide_files(mask_secrets(text), file.parent_path().parent_path());
}

}  // namespace logs
