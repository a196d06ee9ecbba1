#pragma once

#include <filesystem>
#include <optional>
#include <string>

// Files that somebody still copies, downloads or records.
namespace pipeline {

struct AppState;
struct QueuedJob;

// Nothing where that can't be told: the system knows no leases there, or the file is somebody else's.
std::optional<bool> is_being_written(const std::filesystem::path& file);

// Where that can't be told, what hasn't changed for a while since the first look at it.
bool is_whole(AppState& state, const std::filesystem::path& file);

// Whether somebody writes the file, which takes some seconds where only its changes tell that.
bool is_unfinished(AppState& state, const std::filesystem::path& file);

// For a job of the queue that was set aside. Who deletes the file's record meanwhile doesn't want it back.
void wait_until_written(AppState& state, const std::string& file, const std::string& record);

// Whether the file's disk has gone since the job was queued; one that was only deleted doesn't come back.
bool is_unplugged(const QueuedJob& job);

// After a login, disks are mounted a while later than programs start, or when the user wants them. Their
// folder is missing until then, or empty. A sync program fills it file by file, so each waits for itself.
bool is_disk_there(const std::filesystem::path& file);
void wait_for_disk(const std::filesystem::path& file);

}  // namespace pipeline
