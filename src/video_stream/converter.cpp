#include "video_stream/converter.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/run_up.h"

namespace video_stream {

namespace {

constexpr uint32_t kWorthWaiting = 10;  // segments; a farther one comes sooner from a new start
constexpr int kFirstStampSec =
    10;  // the encoders' first stamps lie before the start, and none may be negative

// Beside a slide lie seconds of sound. Read together with the pictures, it would be written before the slide
// and land in wrong segments, so each is read by itself. Both last to the end of the film: a segment without
// pictures never comes, and one that awaits the next sound comes too late.
struct Sources {
    ffmpeg::Arguments inputs;
    const char* sound;
    std::string picture_end, sound_end;  // filters
    ffmpeg::Arguments end;
};

Sources sources_of(const StreamSession& session, uint32_t start_sec, double seek_sec) {
    const ffmpeg::Arguments media = ffmpeg::media_input(session.source);
    ffmpeg::Arguments seek;
    if (seek_sec > 0) seek = {"-ss", fmt::format("{:.6f}", seek_sec)};
    // Filters that begin anew where the picture changes its size would count from zero again.
    Sources sources{.inputs = {"-reinit_filter:v", "0"}, .sound = "0:a:0?"};
    ffmpeg::append(sources.inputs, seek);
    // The time stamps of a broadcast may leap: picture and sound only stay together when read together, and
    // its length is a guess.
    if (ffmpeg::run_up_sec(session.source) > 0) {
        ffmpeg::append(sources.inputs, media);
        return sources;
    }
    // The picture of that moment may stand since long before.
    ffmpeg::append(sources.inputs, {"-noaccurate_seek"});
    ffmpeg::append(sources.inputs, ffmpeg::only(ffmpeg::Part::picture));
    ffmpeg::append(sources.inputs, media);
    ffmpeg::append(sources.inputs, ffmpeg::only(ffmpeg::Part::sound));
    ffmpeg::append(sources.inputs, ffmpeg::sound_from(session.source, seek_sec));
    ffmpeg::append(sources.inputs, media);
    sources.sound = "1:a:0?";
    sources.picture_end = "tpad=stop_mode=clone:stop=-1,";
    sources.sound_end = ",apad";
    sources.end = {"-max_interleave_delta", "0", "-t",
                   fmt::format("{:.3f}", std::max(session.duration_sec - start_sec, 0.001))};
    return sources;
}

ffmpeg::Arguments stream_arguments(const StreamSession& session, uint32_t first,
                                   const ffmpeg::Encoder& encoder) {
    const uint32_t start_sec = first * kSegmentSec;
    const double seek_sec = ffmpeg::seek_targets(session.source, {static_cast<double>(start_sec)}).front();
    const Sources sources = sources_of(session, start_sec, seek_sec);
    const std::string after_run_up = fmt::format("setpts=PTS-{:.6f}/TB,", start_sec - seek_sec);
    ffmpeg::Arguments arguments = {"-hwaccel", "auto"};
    ffmpeg::append(arguments, sources.inputs);
    ffmpeg::append(arguments, {"-map", "0:v:0", "-map", sources.sound, "-vf",
                               sources.picture_end + after_run_up + session.picture});
    ffmpeg::append(arguments, encoder.arguments);
    ffmpeg::append(arguments,
                   {"-g", "60", "-force_key_frames", fmt::format("expr:gte(t,n_forced*{})", kSegmentSec)});
    // The sound's encoder begins with 1024 samples of its own, and a player would delay the picture by them.
    ffmpeg::append(
        arguments,
        {"-af", "a" + after_run_up + "aresample=first_pts=0,atrim=start=0.021334" + sources.sound_end, "-c:a",
         "aac", "-b:a", "128k", "-ac", "2", "-ar", "48000"});
    ffmpeg::append(arguments, sources.end);
    // The segments of all runs fit together, and one that has its name is whole.
    ffmpeg::append(arguments,
                   {"-output_ts_offset", std::to_string(start_sec + kFirstStampSec), "-f", "hls", "-hls_time",
                    std::to_string(kSegmentSec), "-hls_list_size", "0", "-hls_segment_type", "mpegts",
                    "-start_number", std::to_string(first), "-hls_flags", "temp_file+independent_segments",
                    "-hls_segment_filename", "seg%d.ts", "live.m3u8"});
    return arguments;
}

std::string excerpt(const std::string& errors) {
    return base::replace_all(std::string(base::last_chars(errors, 241)), "\n", " | ");
}

}  // namespace

// The converter's child, from one segment on. It isn't a background child: somebody is watching.
class StreamConverter::Run {
public:
    Run(StreamSession stream, uint32_t from) : session(std::move(stream)), first(from), next_(from) {}

    base::Result<> start(const fs::path& converter, const ffmpeg::Encoder& encoder) {
        auto thread = base::spawn("kv-stream", [=, this](const base::CancelFlag& stop) {
            outcome_.send(ffmpeg::run_with_progress(
                converter, session.folder, stream_arguments(session, first, encoder), {.cancel = stop}));
        });
        if (!thread) return base::pass(thread);
        thread_ = std::move(*thread);
        return {};
    }

    const std::optional<ffmpeg::FfmpegOutcome>& end() {
        if (!end_) end_ = outcome_.try_receive();
        return end_;
    }

    // The segment that it works on. An older run's files say nothing about how far this one is.
    uint32_t next() {
        for (;; ++next_) {
            auto stamp = base::file_stamp(session.segment_file(next_));
            if (!stamp || stamp->modified_ns < last_written_ns_) return next_;
            last_written_ns_ = stamp->modified_ns;
        }
    }

    const StreamSession session;
    const uint32_t first;

private:
    uint32_t next_;
    int64_t last_written_ns_ = INT64_MIN;  // the first segment was missing, so it is this run's
    base::Channel<ffmpeg::FfmpegOutcome> outcome_;
    std::optional<ffmpeg::FfmpegOutcome> end_;
    base::Thread thread_;
};

std::vector<ffmpeg::Encoder> StreamConverter::usual_encoders() {
    return ffmpeg::h264_encoders(26, {"-preset", "ultrafast", "-keyint_min", "60", "-sc_threshold", "0"});
}

StreamConverter::StreamConverter(Encoders encoders) : encoders_(std::move(encoders)) {}
StreamConverter::~StreamConverter() = default;

base::Result<bool> StreamConverter::supervise(const StreamSession& session, uint32_t segment) {
    std::lock_guard lock(mutex_);
    if (!run_ || run_->session.folder != session.folder) return restart(session, segment);
    const auto& end = run_->end();
    if (base::is_regular_file(session.segment_file(segment))) return true;  // it came just now
    const uint32_t next = run_->next();
    const bool is_behind = segment < next;
    if (!end) {
        if (!is_behind && segment <= next + kWorthWaiting) return true;
        return restart(session, segment, fmt::format("перемотка на {} с", segment * kSegmentSec));
    }
    if (end->kind != ffmpeg::FfmpegOutcome::finished)
        return after_failure(session, segment, excerpt(end->text));
    return is_behind ? restart(session, segment) : false;
}

base::Result<bool> StreamConverter::after_failure(const StreamSession& session, uint32_t segment,
                                                  const std::string& errors) {
    if (run_->next() > run_->first)
        return restart(session, segment, "FFmpeg вышел посреди ролика — " + errors);
    if (segment != run_->first) return restart(session, segment);  // only that place may be damaged
    if (!has_spare_encoder()) return base::fail("FFmpeg не пережимает ролик: {}", errors);
    base::log_warn("поток для просмотра: видеокарта не кодирует, дальше процессор — {}", errors);
    ++failed_encoders_;
    return restart(session, segment);
}

base::Result<bool> StreamConverter::restart(const StreamSession& session, uint32_t segment,
                                            std::string_view why) {
    if (!why.empty()) base::log_info("поток для просмотра: {}", why);
    run_.reset();
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    // The user may have cleared the copies since the stream was opened.
    if (auto made = base::make_private_folder(session.folder); !made) return base::pass(made);
    auto run = std::make_unique<Run>(session, segment);
    if (auto started = run->start(*converter, encoders_()[failed_encoders_]); !started)
        return base::fail("FFmpeg не запустился: {}", started.error().text);
    run_ = std::move(run);
    return true;
}

bool StreamConverter::uses_video_card() const {
    std::lock_guard lock(mutex_);
    return has_spare_encoder();
}

std::optional<fs::path> StreamConverter::folder() const {
    std::lock_guard lock(mutex_);
    return run_ ? std::optional(run_->session.folder) : std::nullopt;
}

void StreamConverter::leave(const fs::path& folder) {
    std::lock_guard lock(mutex_);
    if (run_ && run_->session.folder == folder) run_.reset();
}

}  // namespace video_stream
