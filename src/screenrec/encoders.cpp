#include "screenrec/encoders.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/text.h"
#include "ffmpeg/ffmpeg.h"
#include "screenrec/frames.h"

namespace screenrec {

namespace {

struct Encoder {
    const char* name;
    const char* device;   // the converter lists an encoder without its hardware, too
    const char* options;  // {0}: the quality number, {1}: the device
    const char* filter = "";
};

// None of them reorders frames: segments are cut and joined without being encoded again. Several whole frames
// are encoded at once: the slices of one would wait for the slowest, and on a busy machine there always is
// one.
constexpr const char* kGraphics = "/dev/dri/renderD128";
constexpr Encoder kEncoders[] = {
    {"h264_nvenc", "/dev/nvidiactl", "-preset p4 -tune hq -rc vbr -cq:v {0} -b:v 0 -bf 0"},
    {"h264_qsv", kGraphics, "-preset medium -global_quality {0} -bf 0"},
    {"h264_vaapi", kGraphics, "-vaapi_device {1} -qp {0} -bf 0", ",hwupload"},
    {"libx264", "", "-preset ultrafast -tune zerolatency -x264-params sliced-threads=0:threads=4 -crf {0}"}};

struct EncoderMemory {
    std::mutex mutex;
    std::string preferred, demoted;
    std::map<fs::path, std::vector<std::string>> offered;  // asking would delay each segment
};

EncoderMemory& memory() {
    static auto* memory = new EncoderMemory;
    return *memory;
}

std::vector<std::string> probe_encoders(const fs::path& converter) {
    std::vector<std::string> names;
    std::error_code unknown;
    for (const Encoder& encoder : kEncoders)
        if ((!*encoder.device || fs::exists(encoder.device, unknown)) &&
            ffmpeg::has_encoder(converter, encoder.name))
            names.push_back(encoder.name);
    return names;
}

}  // namespace

Result<std::vector<std::string>> ordered_encoders(const fs::path& converter,
                                                  const std::optional<std::string>& requested) {
    EncoderMemory& known = memory();
    std::lock_guard lock(known.mutex);
    if (known.offered[converter].empty()) known.offered[converter] = probe_encoders(converter);
    std::vector<std::string> names = known.offered[converter];
    if (requested) {
        if (std::ranges::find(names, *requested) != names.end()) return std::vector{*requested};
        return base::fail("кодировщик {} больше недоступен", *requested);
    }
    if (names.empty()) return base::fail("В FFmpeg нет кодировщика H.264.");
    std::ranges::stable_sort(names, {}, [&](const std::string& name) {
        return name == known.preferred ? 0 : name == known.demoted ? 2 : 1;
    });
    return names;
}

void remember_good_encoder(const std::string& name) {
    std::lock_guard lock(memory().mutex);
    memory().preferred = name;
    if (memory().demoted == name) memory().demoted.clear();
}

void remember_failed_encoder(const std::string& name) {
    std::lock_guard lock(memory().mutex);
    memory().demoted = name;
    if (memory().preferred == name) memory().preferred.clear();
}

std::vector<std::string> encoder_arguments(const std::string& name, int quality, const fs::path& output) {
    const Encoder& encoder = *std::ranges::find(kEncoders, std::end(kEncoders) - 1, name, &Encoder::name);
    const std::string words = fmt::format(
        "-an -vf setsar=1,setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv{} "
        "-fps_mode passthrough -c:v {} {} -g 60 -movflags +frag_keyframe+empty_moov+default_base_moof "
        "-frag_duration 500000 -flush_packets 1 -f mp4",
        encoder.filter, encoder.name, fmt::format(fmt::runtime(encoder.options), quality, encoder.device));
    std::vector<std::string> arguments;
    for (std::string_view word : base::split(words, " ")) arguments.emplace_back(word);
    arguments.push_back(ffmpeg::file_url(output));
    return arguments;
}

}  // namespace screenrec
