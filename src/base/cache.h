#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Folders of what is made from the user's files and can be made again.
namespace base {

// "<stem>-<16 hexadecimal digits>": changes when the file is changed, replaced or moved, and with the
// variant.
std::string cache_name(const std::filesystem::path& file, std::string_view stem_otherwise,
                       std::string_view variant = {});

}  // namespace base
