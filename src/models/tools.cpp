#include "models/tools.h"

#include <archive.h>
#include <archive_entry.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/new_file.h"
#include "base/process.h"
#include "base/text.h"
#include "base/threads.h"
#include "config/config.h"
#include "models/file_names.h"
#include "models/verify.h"

namespace models {

namespace {

constexpr const char* kToolNames[] = {"ffmpeg", "ffprobe"};
constexpr uint64_t kLargestProgram = 1 << 30;

const ToolPin* tool_pin(std::string_view name) {
    for (const auto& pin : build_pins().tools)
        if (pin.name == name) return &pin;
    return nullptr;
}

// All that changes when a file is touched or replaced.
struct FileState {
    dev_t device;
    ino_t inode;
    off_t size;
    int64_t modified_ns, changed_ns;
    bool operator==(const FileState&) const = default;
};

std::optional<FileState> file_state(const fs::path& file) {
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0) return std::nullopt;
    auto nanoseconds = [](const timespec& time) {
        return time.tv_sec * int64_t{1'000'000'000} + time.tv_nsec;
    };
    return FileState{status.st_dev, status.st_ino, status.st_size, nanoseconds(status.st_mtim),
                     nanoseconds(status.st_ctim)};
}

std::mutex checked_mutex;
std::map<fs::path, FileState> checked_tools;  // guarded by checked_mutex

auto damaged_archive() {
    return base::fail("архив повреждён");
}

base::Result<> unpack_program(archive* reader, const std::string& name) {
    auto file = base::NewFile::beside(tools_dir() / name, kExecutable);
    if (!file) return base::pass(file);
    std::string piece(64 << 10, '\0');
    uint64_t size = 0;
    while (const la_ssize_t count = archive_read_data(reader, piece.data(), piece.size())) {
        if (count < 0 || (size += static_cast<uint64_t>(count)) > kLargestProgram) return damaged_archive();
        if (auto written = file->write({piece.data(), static_cast<size_t>(count)}); !written) return written;
    }
    if (auto placed = file->commit(); !placed) return base::pass(placed);
    return {};
}

// Of these names, wherever they lie in the archive: what it says of folders and links counts for nothing.
base::Result<> unpack_programs(const fs::path& file, std::span<const char* const> names) {
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(),
                                                                        archive_read_free);
    archive_read_support_format_zip_seekable(reader.get());
    if (archive_read_open_filename(reader.get(), file.c_str(), 64 << 10) != ARCHIVE_OK)
        return damaged_archive();
    archive_entry* entry = nullptr;
    for (int state; (state = archive_read_next_header(reader.get(), &entry)) != ARCHIVE_EOF;) {
        if (state < ARCHIVE_WARN) return damaged_archive();
        const char* path = archive_entry_pathname(entry);
        const std::string name = fs::path(base::replace_all(path ? path : "", "\\", "/")).filename();
        if (archive_entry_filetype(entry) != AE_IFREG || std::ranges::find(names, name) == names.end())
            continue;
        if (auto unpacked = unpack_program(reader.get(), name); !unpacked) return unpacked;
    }
    return {};
}

std::mutex tool_download_lock;
std::atomic<bool> tool_download_running{false};

}  // namespace

bool is_program(const fs::path& path) {
    return base::is_regular_file(path) && ::access(path.c_str(), X_OK) == 0;
}

base::Result<fs::path> resolve_pinned(const ToolPin& pin) {
    fs::path file = tools_dir() / pin.name;
    auto state = file_state(file);
    if (!state) return base::fail("{} ещё не скачан", pin.name);
    {
        std::lock_guard lock(checked_mutex);
        auto known = checked_tools.find(file);
        if (known != checked_tools.end() && known->second == *state) return file;
    }

    auto digest = base::sha256_file(file);
    if (!digest) return base::pass(digest);
    if (file_state(file) != state) return base::fail("{} меняется прямо сейчас", pin.name);
    if (!same_digest(*digest, pin.executable_sha256)) {
        base::log_warn("{} в папке приложения не совпал с закреплённым — удаляю, скачается заново", pin.name);
        ::unlink(file.c_str());
        return base::fail("{} в папке приложения изменён", pin.name);
    }
    std::lock_guard lock(checked_mutex);
    checked_tools.insert_or_assign(file, *state);
    return file;
}

base::Result<> fetch_programs(const ToolPin& pin, std::span<const char* const> names,
                              const PieceCallback& on_piece, const base::CancelFlag& cancel) {
    if (pin.archive_sha256.empty() && pin.executable_sha256.empty())
        return base::fail("для {} не закреплён хеш", pin.name);
    auto folder = base::user_temp_dir();
    if (!folder) return base::pass(folder);
    fs::path archive = *folder / fmt::format("korvel-{}.zip", pin.name);
    ::unlink(archive.c_str());
    base::ScopeGuard remove([&] { ::unlink(archive.c_str()); });
    auto fetched = download_verified(pin.archive_url, archive, pin.archive_sha256, on_piece, 0600, cancel);
    if (!fetched) return base::fail_text(fetched.error().text);
    return unpack_programs(archive, names);
}

fs::path tools_dir() {
    return config::data_dir() / "bin";
}

std::optional<fs::path> packaged_tool(std::string_view name) {
    if (auto found = base::find_program(name)) return found;
    for (const char* folder : {"/opt/homebrew/bin", "/usr/local/bin", "/opt/local/bin"})
        if (fs::path candidate = fs::path(folder) / name; is_program(candidate)) return candidate;
    return std::nullopt;
}

base::Result<fs::path> resolve_tool(std::string_view name) {
    const ToolPin* pin = tool_pin(name);
    auto own = pin ? resolve_pinned(*pin)
                   : base::fail_as(base::ErrorKind::no_tool, "FFmpeg не найден — установите пакет ffmpeg");
    if (own) return own;
    if (fs::path beside = base::own_program().parent_path() / "tools/ffmpeg/bin" / name; is_program(beside))
        return beside;
    if (auto packaged = packaged_tool(name)) return *packaged;
    return own;
}

bool ffmpeg_installed() {
    return resolve_tool("ffmpeg").has_value();
}

base::Result<> download_tool(const PieceCallback& on_ffmpeg, const PieceCallback& on_ffprobe) {
    std::lock_guard lock(tool_download_lock);
    const auto& pins = build_pins().tools;
    auto unpacked = [](const char* name) { return is_present(tools_dir() / name); };
    if (!pins.empty()) {
        if (std::all_of(std::begin(kToolNames), std::end(kToolNames), unpacked)) return {};
        for (const auto& pin : pins)
            if (auto fetched = fetch_programs(pin, kToolNames, pin.name == "ffmpeg" ? on_ffmpeg : on_ffprobe);
                !fetched)
                return fetched;
        for (const char* name : kToolNames)
            if (!unpacked(name)) return base::fail("{} не найден в скачанном архиве", name);
    }
    for (const char* name : kToolNames)
        if (auto checked = resolve_tool(name); !checked) return base::pass(checked);
    return {};
}

void ensure_tools_in_background() {
    if (tool_download_running.exchange(true)) return;
    auto started = base::spawn_detached("kv-tools", [] {
        base::ScopeGuard done([] { tool_download_running = false; });
        if (auto installed = download_tool(); !installed)
            base::log_warn("запись экрана: FFmpeg не скачался: {}", installed.error().text);
    });
    if (!started) tool_download_running = false;
}

}  // namespace models
