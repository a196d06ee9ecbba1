#pragma once

#include <cstdint>
#include <filesystem>

#include "base/result.h"

// Big files that converters write.
namespace base {

uint64_t size_of(const std::filesystem::path& file);     // 0 when it can't be told
void remove_quietly(const std::filesystem::path& file);  // or an empty folder

// Gives a finished part its name. Both are on the disk when this returns, so that its sources may go.
Result<> move_durably(const std::filesystem::path& part, const std::filesystem::path& target);

}  // namespace base
