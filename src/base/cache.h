#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Folders of what is made from the user's files and can be made again.
namespace base {

// "<stem>-<16 hexadecimal digits>": changes when the file is changed, replaced or moved, and with the
// variant.
std::string cache_name(const std::filesystem::path& file, std::string_view stem_otherwise,
                       std::string_view variant = {});

std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);  // none when unreadable

// Since the last change; 0 for a time in the future, the longest of all for what isn't there.
std::chrono::nanoseconds age_of(const std::filesystem::path& path);
void touch(const std::filesystem::path& file);  // its age is 0 again

}  // namespace base
