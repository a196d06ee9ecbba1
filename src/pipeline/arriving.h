#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "base/threads.h"
#include "base/time.h"

// Files that somebody still copies, downloads or records.
namespace pipeline {

struct AppState;

// Nothing where that can't be told: the system knows no leases there, or the file is somebody else's.
std::optional<bool> is_being_written(const std::filesystem::path& file);

// Where that can't be told, what hasn't changed for a while since the first look at it.
bool is_whole(AppState& state, const std::filesystem::path& file);

// Returns when the file is whole, gone, or the wait was called off. `tell` is called once if somebody
// still writes it.
void wait_until_written(AppState& state, const std::filesystem::path& file, const base::CancelFlag& cancel,
                        const std::function<void()>& tell);

// After a login, disks are mounted a while later than programs start, or when the user wants them. Their
// folder is missing until then, or empty.
bool is_disk_there(const std::filesystem::path& file);
void wait_for_disk(const std::filesystem::path& file);

}  // namespace pipeline
