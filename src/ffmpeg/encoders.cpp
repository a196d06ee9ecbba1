#include "ffmpeg/encoders.h"

#include <algorithm>

#include "ffmpeg/ffmpeg.h"
#include "platform/machine.h"

namespace ffmpeg {

namespace {

constexpr const char* kCardEncoder =
    "h264_nvenc";  // takes its frames from memory, so it fits behind any graph

// The converter lists it without the card, too, but then it costs a vain start.
bool has_card_encoder() {
    static const bool found = [] {
        std::error_code unknown;
        auto converter = ffmpeg_path();
        return fs::exists("/dev/nvidiactl", unknown) && converter && has_encoder(*converter, kCardEncoder);
    }();
    return found;
}

}  // namespace

std::vector<Encoder> h264_encoders(int quality, const Arguments& processor_options) {
    const std::string level = std::to_string(quality);
    Encoder processor{
        "libx264", {"-c:v", "libx264", "-crf", level, "-pix_fmt", "yuv420p", "-threads", encoder_threads()}};
    append(processor.arguments, processor_options);
    if (!has_card_encoder()) return {processor};
    return {{kCardEncoder,
             {"-c:v", kCardEncoder, "-cq", level, "-b:v", "0", "-forced-idr", "1", "-pix_fmt", "yuv420p"}},
            processor};
}

std::string encoder_threads() {
    return std::to_string(std::clamp(platform::logical_cores() - 1, 1, 4));
}

}  // namespace ffmpeg
