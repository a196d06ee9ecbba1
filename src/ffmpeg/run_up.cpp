#include "ffmpeg/run_up.h"

#include <algorithm>
#include <string_view>

#include "base/files.h"

namespace ffmpeg {

int run_up_sec(const std::filesystem::path& video) {
    constexpr std::string_view kStreams[] = {"ts", "mts", "m2ts", "mpg", "mpeg", "vob"};
    return std::ranges::count(kStreams, base::extension(video)) > 0 ? 10 : 0;
}

}  // namespace ffmpeg
