#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/files.h"

// Disks and the folders that the desktop keeps on them. From any thread.
namespace platform {

// All ask the volume that holds the path or, while it doesn't exist, its nearest ancestor.
std::optional<uint64_t> free_bytes(const std::filesystem::path& path);  // that this user may take
// How large a file may be there; nothing where no video reaches the limit.
std::optional<uint64_t> largest_file(const std::filesystem::path& path);
std::filesystem::path mount_point(const std::filesystem::path& path);
// Its label, else the name of the folder where it is mounted; nothing for a system volume without a label.
std::optional<std::string> volume_name(const std::filesystem::path& path);
// For "на диске {}": «Данные», or "с системой".
std::string disk_name(const std::filesystem::path& path);
// The failure, which names a full disk: work for a file on one may be done on another.
std::unexpected<base::Error> failure_at(const std::filesystem::path& path,
                                        std::unexpected<base::Error> failure = base::system_failure());

// "~/Рабочий стол", "~/Видео"; nothing where the desktop names none.
std::optional<std::filesystem::path> desktop_folder();
std::optional<std::filesystem::path> videos_folder();

}  // namespace platform
