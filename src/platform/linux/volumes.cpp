#include "platform/volumes.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>

#include <cstdlib>
#include <limits>

#include "base/files.h"
#include "base/text.h"

namespace platform {

namespace fs = std::filesystem;

namespace {

fs::path nearest_existing(const fs::path& path) {
    std::error_code error;
    fs::path place = fs::absolute(path, error);
    while (place.has_relative_path() && !fs::exists(place, error)) place = place.parent_path();
    return fs::canonical(place, error);
}

struct stat stat_of(const fs::path& path) {
    struct stat facts {};
    ::stat(path.c_str(), &facts);
    return facts;
}

std::optional<std::string> label_of(dev_t device) {
    std::error_code error;
    for (const auto& link : fs::directory_iterator("/dev/disk/by-label", error)) {
        if (stat_of(link).st_rdev != device) continue;
        // A blank is written "\x20" there.
        std::string name = base::replace_all(link.path().filename().native(), "%", "%25");
        return base::repair_utf8(base::percent_decode(base::replace_all(name, "\\x", "%")));
    }
    return std::nullopt;
}

fs::path folder_from(const char* variable, const fs::path& otherwise) {
    const char* value = std::getenv(variable);
    return value && *value ? value : otherwise;
}

// Lines are XDG_VIDEOS_DIR="$HOME/Видео"; the home folder itself stands for none. GLib reads them only once,
// and makes up a desktop where none is named.
std::optional<fs::path> user_folder(std::string_view name) {
    fs::path home = folder_from("HOME", "/");
    auto text = base::read_file(folder_from("XDG_CONFIG_HOME", home / ".config") / "user-dirs.dirs", 1 << 20);
    if (!text) return std::nullopt;
    std::string start = fmt::format("XDG_{}_DIR=\"", name);
    for (std::string_view line : base::split_lines(*text)) {
        line = base::trim(line);
        if (!line.starts_with(start)) continue;
        line.remove_prefix(start.size());
        line = line.substr(0, line.rfind('"'));
        while (line.ends_with('/')) line.remove_suffix(1);
        if (line.starts_with("$HOME/")) return home / line.substr(6);
        if (line.starts_with('/') && line != home) return line;
    }
    return std::nullopt;
}

}  // namespace

std::optional<uint64_t> free_bytes(const fs::path& path) {
    struct statvfs volume;
    if (::statvfs(nearest_existing(path).c_str(), &volume) != 0) return std::nullopt;
    return static_cast<uint64_t>(volume.f_bavail) * volume.f_frsize;
}

std::optional<uint64_t> largest_file(const fs::path& path) {
    struct statfs volume;
    if (::statfs(nearest_existing(path).c_str(), &volume) != 0 || volume.f_type != MSDOS_SUPER_MAGIC)
        return std::nullopt;
    return std::numeric_limits<uint32_t>::max();
}

fs::path mount_point(const fs::path& path) {
    fs::path mount = nearest_existing(path);
    const dev_t device = stat_of(mount).st_dev;
    while (mount.has_relative_path() && stat_of(mount.parent_path()).st_dev == device)
        mount = mount.parent_path();
    return mount;
}

std::optional<std::string> volume_name(const fs::path& path) {
    const fs::path mount = mount_point(path);
    if (mount.empty()) return std::nullopt;
    if (auto label = label_of(stat_of(mount).st_dev)) return label;
    return mount.has_relative_path() ? std::optional(base::file_name(mount)) : std::nullopt;
}

std::string disk_name(const fs::path& path) {
    const auto name = volume_name(path);
    return name ? "«" + *name + "»" : "с системой";
}

std::unexpected<base::Error> failure_at(const fs::path& path, std::unexpected<base::Error> failure) {
    if (failure.error().full_disk())
        failure.error().text = fmt::format("не хватает места на диске {}", disk_name(path));
    return failure;
}

std::optional<fs::path> desktop_folder() {
    return user_folder("DESKTOP");
}

std::optional<fs::path> videos_folder() {
    return user_folder("VIDEOS");
}

}  // namespace platform
