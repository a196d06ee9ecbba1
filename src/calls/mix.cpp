#include "calls/mix.h"

#include <algorithm>

#include "audio_in/audio_in.h"
#include "audio_in/wav.h"
#include "base/disk.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "live_filters/live_filters.h"
#include "record_files/working_files.h"

namespace calls {

namespace fs = std::filesystem;
using audio_in::MixInput;
using audio_in::wav_track_path;

namespace {

constexpr uint64_t kFilterDelay = 240;  // samples: 10 ms of the denoiser, 5 ms of the limiter

float gain(const base::Json& settings, std::string_view key) {
    return static_cast<float>(audio_in::mixer_gain(settings, key));
}

std::string reason_of(const base::ProcessResult& run) {
    auto lines = base::split_lines(run.errors);
    std::erase(lines, "");
    if (lines.empty()) return "FFmpeg завершился: " + run.status.text();
    return std::string(base::first_chars(lines.back(), 200));
}

// Answers the raw track's samples.
base::Result<uint64_t> denoise(const fs::path& raw, const fs::path& clean, const base::CancelFlag& hurry) {
    auto track = audio_in::WavReader::open(raw);
    if (!track) return base::pass(track);
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::fail("FFmpeg: {}", converter.error().text);
    auto model_folder = live_filters::ensure_denoise_model();
    if (!model_folder) return base::pass(model_folder);

    std::chrono::seconds limit(60 + track->samples() / base::kSpeechRate / 10);
    auto run = base::run_process(
        {.program = *converter, .arguments = denoise_arguments(raw, clean), .folder = *model_folder}, {},
        {.time = limit, .cancel = &hurry});
    if (!run) return base::fail("FFmpeg не запустился: {}", run.error().text);
    if (run->timed_out) return base::fail("FFmpeg не уложился в {} с", limit.count());
    if (!run->status.ok()) return base::fail_text(reason_of(*run));
    auto copy = audio_in::WavReader::open(clean);
    if (!copy || copy->samples() + kFilterDelay < track->samples()) return base::fail("копия вышла короче");
    return track->samples();
}

MixInput cleaned(MixInput raw, const fs::path& clean, const base::CancelFlag& hurry) {
    int64_t begun = base::steady_millis();
    auto samples = denoise(raw.file, clean, hurry);
    if (!samples) {
        base::log_warn("созвон: шумодав не сработал ({}) — свожу сырой микрофон", samples.error().text);
        base::remove_quietly(clean);  // the mix may need its room
        return raw;
    }
    base::log_info("созвон: шум микрофона убран ({} мс)", base::steady_millis() - begun);
    return {clean, raw.gain, kFilterDelay, *samples};
}

}  // namespace

std::vector<std::string> denoise_arguments(const fs::path& raw, const fs::path& clean) {
    std::string filters = fmt::format(
        "arnndn=m={},aeval=exprs='if(isnan(val(0)),0,val(0))',speechnorm=e=12.5:r=0.0001:l=1,"
        "alimiter=limit=0.79:level=false",
        live_filters::kDenoiseModel);
    return {"-y",
            "-hide_banner",
            "-loglevel",
            "error",
            "-i",
            ffmpeg::file_url(raw),
            "-af",
            filters,
            "-ar",
            "16000",
            "-ac",
            "1",
            "-c:a",
            "pcm_s16le",
            "-f",
            "wav",
            ffmpeg::file_url(clean)};
}

base::Result<float> mix_tracks(const fs::path& recording, bool clean_mic, const base::CancelFlag& hurry) {
    base::Json settings = config::load();
    fs::path clean = wav_track_path(recording, "mic.clean"), theirs = wav_track_path(recording, "sys");
    std::vector<MixInput> inputs{{wav_track_path(recording, "mic"), gain(settings, "mixer.mic")}};
    if (clean_mic) inputs[0] = cleaned(inputs[0], clean, hurry);
    // A track without a header has no sound either; any other that can't be read is an error.
    if (auto stamp = base::file_stamp(theirs); stamp && stamp->size > 0)
        inputs.push_back({theirs, gain(settings, "mixer.sys")});
    auto seconds = audio_in::pcm_to_wav(inputs, recording);
    base::remove_quietly(clean);
    return seconds;
}

void remove_sound_files(const fs::path& recording) {
    std::ranges::for_each(record_files::sound_files(recording), base::remove_quietly);
}

}  // namespace calls
