#include <algorithm>

#include "base/files.h"
#include "shell/shell.h"

namespace shell {

bool is_supported_media(const std::filesystem::path& file) {
    // What the converter reads; the pages have the same in ui/src/util.js.
    static constexpr std::string_view kExtensions[] = {
        "ts",   "mts", "m2ts", "mp4", "m4v", "mov", "mkv", "avi", "wmv", "flv", "mpg",  "mpeg", "webm", "3gp",
        "3g2",  "ogv", "vob",  "mxf", "asf", "f4v", "wav", "mp3", "m4a", "aac", "flac", "ogg",  "opus", "wma",
        "aiff", "amr", "awb",  "3ga", "m4b", "mka", "oga", "aif", "caf", "mp2", "ac3",  "ape",  "wv"};
    return std::ranges::find(kExtensions, base::extension(file)) != std::end(kExtensions);
}

}  // namespace shell
