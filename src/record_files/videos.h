#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// Where finished videos lie, and what belongs to them.
namespace record_files {

std::filesystem::path default_recordings_dir();
std::filesystem::path recordings_dir(const base::Json& settings);  // neither made nor checked
bool has_video_name(const std::filesystem::path& file);  // of a kind that recordings are or have been

// The companions of a video (separate tracks, camera, cleaned microphone) lie in a hidden folder beside it.
std::filesystem::path companion_dir(const std::filesystem::path& video);
base::Result<std::filesystem::path> ensure_companion_dir(const std::filesystem::path& video);
// Not empty, and no link, which another account may have laid to what only the user can read.
bool has_companion(const std::filesystem::path& file);
// Existing or not, also in the places of older recordings.
std::vector<std::filesystem::path> companion_files(const std::filesystem::path& video);

// The member that tells which file the video is, {"file", "size"}, from right before it gets its name. In a
// folder of several people another's may be called like it. Older records have none.
inline constexpr const char* kMadeVideo = "video_made";
bool has_size_of_video(const base::Json& record, const std::filesystem::path& file);

// The user may have moved the video by hand, from a full disk say, to the folder that is chosen for videos
// now: the record goes on with it there, and so do its companions. May wait for disks.
void follow_moved_video(base::Json& record);

}  // namespace record_files
