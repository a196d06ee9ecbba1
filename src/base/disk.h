#pragma once

#include <cstdint>
#include <filesystem>

#include "base/result.h"

// Big files that converters write, and the folders they work in.
namespace base {

uint64_t size_of(const std::filesystem::path& file);           // 0 when it can't be told
void remove_quietly(const std::filesystem::path& file);        // or an empty folder
void remove_with_contents(const std::filesystem::path& path);  // as quietly; of a link only the link

// The folder itself or something below it, going by the names alone: links and ".." aren't resolved.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder);

// Gives a finished part its name. Both are on the disk when this returns, so that its sources may go.
Result<> move_durably(const std::filesystem::path& part, const std::filesystem::path& target);

}  // namespace base
