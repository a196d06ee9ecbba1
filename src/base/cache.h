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

// Whether the cached file was made from that one in any state of it. Goes by the names alone, as the file may
// have gone: a namesake in another folder counts, too.
bool may_come_from(const std::filesystem::path& cached, const std::filesystem::path& file,
                   std::string_view stem_otherwise);

}  // namespace base
