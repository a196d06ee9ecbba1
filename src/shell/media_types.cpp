#include <algorithm>
#include <array>

#include "base/files.h"
#include "shell/shell.h"

namespace shell {

bool is_supported_media(const std::filesystem::path& file) {
    static constexpr std::array<std::string_view, 28> kExtensions = {
        "ts",  "mts",  "m2ts", "mp4",  "m4v", "mov",  "mkv", "avi", "wmv", "flv",
        "mpg", "mpeg", "webm", "3gp",  "ogv", "vob",  "mxf", "asf", "f4v", "wav",
        "mp3", "m4a",  "aac",  "flac", "ogg", "opus", "wma", "aiff"};
    return std::ranges::find(kExtensions, base::extension(file)) != kExtensions.end();
}

}  // namespace shell
