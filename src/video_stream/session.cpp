#include "video_stream/session.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "ffmpeg/ffmpeg.h"

namespace video_stream {

// A rest of less than half a second may hold no frame, so it is no segment.
uint32_t StreamSession::segments() const {
    return std::max(static_cast<uint32_t>((duration_sec + kSegmentSec - 0.499999) / kSegmentSec), 1u);
}

fs::path StreamSession::segment_file(uint32_t number) const {
    return folder / fmt::format("seg{}.ts", number);
}

std::string StreamSession::playlist() const {
    std::string text = fmt::format(
        "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:{}\n#EXT-X-MEDIA-SEQUENCE:0\n#EXT-X-PLAYLIST-TYPE:"
        "VOD\n"
        "#EXT-X-INDEPENDENT-SEGMENTS\n",
        kSegmentSec);
    for (uint32_t i = 0; i < segments(); ++i)
        text += fmt::format("#EXTINF:{:.3f},\nseg{}.ts\n",
                            std::clamp<double>(duration_sec - i * kSegmentSec, 0.001, kSegmentSec), i);
    return text + "#EXT-X-ENDLIST\n";
}

std::string playable_picture(const fs::path& video, int most_height) {
    const auto probe = ffmpeg::probe_media(video).value_or(ffmpeg::MediaProbe());
    // In numbers: a recording of a call in a browser may grow midway.
    const uint32_t height = std::min<uint32_t>(most_height, probe.height) / 2 * 2;
    const double width = probe.height ? static_cast<double>(probe.raw_width) * height / probe.height : 0;
    return fmt::format("fps=30:start_time=0,scale={}:{}{},format=yuv420p", 2 * std::llround(width / 2),
                       height, ffmpeg::usual_brightness(probe));
}

}  // namespace video_stream
