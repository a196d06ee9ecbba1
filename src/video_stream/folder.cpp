#include "video_stream/folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/cache.h"
#include "base/disk.h"
#include "base/files.h"
#include "config/config.h"
#include "shell/shell.h"
#include "video_stream/video_stream.h"

namespace video_stream {

namespace {

using namespace std::chrono_literals;

constexpr auto kAbandonedAfter = 10min;
constexpr std::chrono::days kKeptFor{60};
constexpr uint64_t kMostBytes = uint64_t{10} << 30;

bool is_part(const fs::path& file) {
    return file.native().ends_with(".part.mp4");
}

bool is_own_folder(const fs::path& path) {
    struct stat status {};
    return ::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::getuid();
}

// Older versions kept the copies among everybody's temporary files, where anybody can put a link.
void migrate_copies() {
    std::error_code failure;
    const fs::path old = fs::temp_directory_path(failure) / "korvel/preview";
    if (failure || !is_own_folder(old.parent_path()) || !is_own_folder(old)) return;
    if (!base::make_private_folder(copies_dir())) return;
    for (const fs::path& entry : base::entries_of(old)) {
        if (!is_part(entry) && !fs::is_symlink(entry, failure))
            fs::rename(entry, copies_dir() / entry.filename(), failure);
        base::remove_quietly(entry);
    }
    base::remove_quietly(old);
}

struct Kept {
    fs::path path;
    std::chrono::nanoseconds age;
    uint64_t bytes = 0;
};

// Nothing for what isn't ours to remove.
std::optional<Kept> look_at(const fs::path& entry) {
    std::error_code unknown;
    const fs::file_type type = fs::symlink_status(entry, unknown).type();
    if (type == fs::file_type::regular) return Kept{entry, base::age_of(entry), base::size_of(entry)};
    if (type != fs::file_type::directory || entry.extension() != ".hls") return std::nullopt;
    Kept stream{entry, base::age_of(entry / kPlaylist)};
    for (const fs::path& file : base::entries_of(entry)) stream.bytes += base::size_of(file);
    return stream;
}

bool remove_entry(const fs::path& entry) {
    std::error_code failure;
    fs::remove_all(entry, failure);
    return !failure;
}

}  // namespace

fs::path copies_dir() {
    return config::data_dir() / "Копии для просмотра";
}

base::Result<std::string> preview_copy_name(const fs::path& file) {
    if (!shell::is_supported_media(file) || !base::is_regular_file(file))
        return base::fail("поддерживаемый аудио- или видеофайл не найден");
    return base::cache_name(file, kStemOtherwise);
}

fs::path copy_path(const std::string& name) {
    return copies_dir() / (name + ".mp4");
}

fs::path part_path(const fs::path& copy) {
    return fs::path(copy).replace_extension("part.mp4");
}

// What was used least lately goes first.
void prune_copies(uint64_t most_bytes) {
    std::vector<Kept> kept;
    uint64_t bytes = 0;
    for (const fs::path& entry : base::entries_of(copies_dir())) {
        auto found = look_at(entry);
        if (!found) continue;
        if (found->age > (is_part(entry) ? kAbandonedAfter : kKeptFor)) {
            remove_entry(entry);
        } else if (!is_part(entry)) {
            bytes += found->bytes;
            kept.push_back(std::move(*found));
        }
    }
    std::ranges::stable_sort(kept, std::greater(), &Kept::age);
    for (const Kept& oldest : kept)
        if (bytes > most_bytes && remove_entry(oldest.path)) bytes -= oldest.bytes;
}

void prune_preview_copies() {
    migrate_copies();
    prune_copies(kMostBytes);
}

}  // namespace video_stream
