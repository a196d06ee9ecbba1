#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"

// Where edited videos go, and which files a recording has become.
namespace record_files {

std::filesystem::path editing_dir();  // for the side files of videos that the user brought
std::filesystem::path default_export_dir(const base::Json& settings);  // the chosen folder, else the desktop
// Where the next question where to save begins: in the last file's folder, else there, or on the desktop when
// that won't do.
std::filesystem::path next_export_dir(const base::Json& settings);
inline constexpr const char* kLastExportDir = "video.last_export_dir";

// Only the program's own recordings keep such a list.
std::vector<std::filesystem::path> record_exports(const std::string& key);  // those still there, newest first
void remember_export(const std::string& key, const std::filesystem::path& file);

}  // namespace record_files
