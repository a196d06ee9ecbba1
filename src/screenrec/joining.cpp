#include "screenrec/joining.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "audio_in/wav.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "ffmpeg/encoders.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/outputs.h"
#include "ffmpeg/work_files.h"
#include "models/models.h"
#include "record_files/side_files.h"
#include "record_files/work_folder.h"
#include "screenrec/frames.h"

namespace screenrec {

namespace {

constexpr int64_t kShortestLimit = 600'000;  // ms that a run may always take
constexpr int64_t kClearlyShort = 2000;      // ms; a killed converter loses less
constexpr uint64_t kHeaderOnly = 2000;       // bytes of a segment without a frame
constexpr size_t kLongestReason = 200, kAtOnce = 6;

std::string first_line(std::string_view text) {
    for (std::string_view line : base::split_lines(text))
        if (!base::is_blank(line)) return std::string(base::first_chars(base::trim(line), kLongestReason));
    return "";
}

Result<> run_converter(const Arguments& arguments, std::chrono::milliseconds limit) {
    auto converter = models::resolve_tool("ffmpeg");
    if (!converter) return base::pass(converter);
    base::ProcessOptions options{.program = *converter,
                                 .arguments = {"-y", "-hide_banner", "-loglevel", "error"}};
    append(options.arguments, arguments);
    auto run = base::run_process(options, {}, {.time = limit, .errors = 100'000});
    if (!run) return base::pass(run);
    if (run->timed_out) return base::fail("не завершился за {} с", limit.count() / 1000);
    if (run->status.ok() && !ffmpeg::last_write_failed(run->errors)) return {};
    const std::string cause = ffmpeg::export_error_text(run->errors);
    if (cause == ffmpeg::kDiskFull) return base::system_failure(ENOSPC);
    if (cause == ffmpeg::kFileTooLarge) return base::system_failure(EFBIG);
    return base::fail_text(base::is_blank(run->errors) ? run->status.text() : first_line(run->errors));
}

// ---- The sound

struct Side {
    AssemblyTrack track;
    const char* title;
    double level;
};

// Of one side, or the mix of all.
SoundStream sound_stream(const char* title, std::span<const Side> sides, bool is_mix, int64_t duration_ms) {
    SoundStream stream{title};
    std::string graph;
    for (size_t i = 0; i < sides.size(); ++i) {
        append(stream.arguments, track_input(sides[i].track));
        graph += fmt::format("[{}:a]{}", i, lead_filter(sides[i].track));
        if (std::abs(sides[i].level - 1) > 0.001) graph += fmt::format("volume={:.2f},", sides[i].level);
        graph += fmt::format("apad=whole_dur={0},atrim=end={0}{1}[x{2}];", seconds_text(duration_ms),
                             is_mix ? ",aformat=channel_layouts=stereo" : "", i);
    }
    graph +=
        sides.size() == 1 ? "[x0]anull" : "[x0][x1]amix=inputs=2:normalize=0,alimiter=limit=0.95:latency=1";
    append(stream.arguments, {"-filter_complex", graph, "-c:a", "aac", "-b:a", "160k"});
    return stream;
}

// ---- The camera in the picture

double number_within(const Json& value, double otherwise, double least, double most) {
    return value.is_number() ? std::clamp(value.get<double>(), least, most) : otherwise;
}

std::string camera_graph(const Json& webcam, uint32_t height) {
    const Json& at = base::json_member(webcam, "at");
    auto place = [&](size_t i) {
        return number_within(at.is_array() && i < at.size() ? at[i] : Json(), 1, 0, 1);
    };
    auto share = [&](double percent) { return static_cast<int>(percent * height / 100); };
    const int size = std::max(share(number_within(base::json_member(webcam, "size"), 26, 10, 50)) & ~1, 2);
    const int margin = share(number_within(base::json_member(webcam, "margin"), 3, 0, 10));
    // The circle is drawn once: for each frame anew it would take longer than all the rest.
    const std::string shape =
        base::json_string(webcam, "shape", "circle") == "circle"
            ? fmt::format(
                  "crop='min(iw,ih)':'min(iw,ih)',scale={0}:{0},format=yuva420p[square];"
                  "color=s={0}x{0}:r=1:d=1,format=gray,"
                  "geq='255*clip(W/2-hypot(X+0.5-W/2,Y+0.5-H/2),0,1)'[circle];[square][circle]alphamerge",
                  size)
            : fmt::format("scale=-2:{},format=yuva420p", size);
    return fmt::format(
        "[1:v]{0}[c];[0:v]fps={5}[s];[s][c]overlay=x='{1}+(main_w-overlay_w-{2})*{3:.4f}':"
        "y='{1}+(main_h-overlay_h-{2})*{4:.4f}':eof_action=pass[out]",
        shape, margin, 2 * margin, place(0), place(1), platform::kFrameRate);
}

// For the converter's "concat".
std::string segment_list(const std::vector<VideoSegment>& segments) {
    std::string list = "ffconcat version 1.0\n";
    for (size_t i = 0; i < segments.size(); ++i) {
        const VideoSegment& segment = segments[i];
        list += fmt::format("file '{}'\n", base::replace_all(ffmpeg::file_url(segment.file), "'", "'\\''"));
        if (i + 1 == segments.size()) {
            if (segment.video_ms > 0) list += fmt::format("outpoint {}\n", seconds_text(*segment.video_ms));
            break;
        }
        // The next one starts where it was filmed, whatever this one holds: errors never add up.
        const int64_t gap = segments[i + 1].at_ms - segment.at_ms;
        const int64_t room = std::max<int64_t>(gap > 0 ? gap : segment.video_ms.value_or(0), 1);
        list += fmt::format("outpoint {}\nduration {}\n",
                            seconds_text(std::clamp<int64_t>(segment.video_ms.value_or(room), 1, room)),
                            seconds_text(room));
    }
    return list;
}

}  // namespace

void side_by_side(const std::vector<std::function<void()>>& steps) {
    base::side_by_side("kv-assemble", kAtOnce, steps.size(), [&](size_t n) { steps[n](); });
}

// Sound takes a slow machine more than a tenth of their length.
Result<> run_assembly(const Arguments& arguments, int64_t duration_ms) {
    auto run = run_converter(arguments, std::chrono::milliseconds(std::max(duration_ms / 2, kShortestLimit)));
    if (!run) return base::fail_because(run.error(), "сборка видео: {}", run.error().text);
    return {};
}

Result<std::optional<int64_t>> video_length_ms(const fs::path& file) {
    if (base::size_of(file) == 0) return std::nullopt;
    auto probe = ffmpeg::probe_media(file, "mp4");
    if (!probe && probe.error().no_answer()) return base::pass(probe);
    if (!probe || !probe->video_duration_ms) return std::nullopt;
    return static_cast<int64_t>(*probe->video_duration_ms);
}

JoinedSegments::JoinedSegments(const std::vector<VideoSegment>& segments, fs::path list)
    : list_(std::move(list)) {
    std::vector<Result<std::optional<int64_t>>> lengths(segments.size());
    std::vector<std::function<void()>> probes;
    for (size_t i = 0; i < segments.size(); ++i)
        probes.push_back([&, i] { lengths[i] = video_length_ms(segments[i].file); });
    side_by_side(probes);
    for (auto& length : lengths)
        if (!length) {
            probed_ = base::pass(length);
            return;
        }

    for (size_t i = 0; i < segments.size(); ++i) {
        const VideoSegment& segment = segments[i];
        const std::optional<int64_t> length = *lengths[i];
        const bool empty = segment.video_ms == 0;  // it started after its end
        if (empty || length || base::size_of(segment.file) < kHeaderOnly) spent_.push_back(segment.file);
        if (empty) continue;
        if (!length) {
            base::log_warn("запись экрана: отрезок {} не читается — пропущен", base::file_name(segment.file));
            continue;
        }
        readable_.push_back(segment);
        length_ms_ = segment.at_ms + segment.video_ms.value_or(*length);
    }
}

JoinedSegments::~JoinedSegments() {
    base::remove_quietly(list_);
}

Result<Arguments> JoinedSegments::input() const {
    if (readable_.empty())
        return base::fail_as(base::ErrorKind::unreadable, "сборка видео: ни один отрезок не читается");
    Arguments arguments = {"-fflags", "+discardcorrupt"};
    if (readable_[0].at_ms > 0) append(arguments, {"-itsoffset", seconds_text(readable_[0].at_ms)});
    if (readable_.size() == 1) {
        append(arguments, {"-i", ffmpeg::file_url(readable_[0].file)});
        return arguments;
    }
    if (auto written = base::write_atomic(list_, segment_list(readable_)); !written)
        return base::fail_because(written.error(), "список склейки: {}", written.error().text);
    append(arguments, {"-f", "concat", "-safe", "0", "-i", ffmpeg::file_url(list_)});
    return arguments;
}

Arguments JoinedSegments::output() const {
    Arguments arguments = {"-map", "0:v:0", "-c:v", "copy"};
    // Where the beginning is lost, the first frame stands in for it.
    if (!readable_.empty() && readable_[0].at_ms > 0)
        append(arguments, {"-bsf:v", "setts=ts=if(N\\,TS\\,0)"});
    return arguments;
}

bool JoinedSegments::all_in(const fs::path& video) const {
    return video_length_ms(video).value_or(std::nullopt) >= length_ms_ - kClearlyShort;
}

void JoinedSegments::remove_sources() const {
    for (const fs::path& file : spent_) {
        base::remove_quietly(file);
        base::remove_quietly(converter_log_path(file));
    }
}

std::string lead_filter(const AssemblyTrack& track) {
    if (track.delay_ms > 0) return fmt::format("adelay={}:all=1,", track.delay_ms);
    if (track.delay_ms < 0)
        return fmt::format("atrim=start={},asetpts=PTS-STARTPTS,", seconds_text(-track.delay_ms));
    return "";
}

Arguments track_input(const AssemblyTrack& track) {
    return {"-f",  "s16le",
            "-ar", "48000",
            "-ac", std::to_string(track.channels),
            "-i",  ffmpeg::file_url(track.path)};
}

std::vector<SoundStream> sound_streams(const RecordingAssembly& recording, const Json& settings) {
    std::vector<Side> sides;
    if (recording.sys)
        sides.push_back({*recording.sys, "Звук компьютера", audio_in::mixer_gain(settings, "mixer.sys")});
    if (recording.mic)
        sides.push_back({*recording.mic, "Микрофон", audio_in::mixer_gain(settings, "mixer.mic")});
    if (sides.empty()) return {};
    std::vector streams = {sound_stream(ffmpeg::kWholeSound, sides, true, recording.duration_ms)};
    if (sides.size() > 1 && recording.separate_tracks && !recording.one_file)
        for (const Side& side : sides)
            streams.push_back(sound_stream(side.title, {&side, 1}, false, recording.duration_ms));
    return streams;
}

Result<> copy_sides(const fs::path& video) {
    const TrackCompanions tracks = track_companion_paths(video);
    if (record_files::has_companion(tracks.sys) && record_files::has_companion(tracks.mic)) return {};
    auto converter = models::resolve_tool("ffmpeg");
    if (!converter) return base::pass(converter);
    if (auto folder = ensure_companion_dir(video); !folder) return base::pass(folder);
    auto work = record_files::WorkFolder::make(video.parent_path());
    if (!work) return base::pass(work);
    const TrackCompanions parts{work->path() / "sys.m4a", work->path() / "mic.m4a"};
    Arguments arguments = ffmpeg::media_input(video);
    append(arguments, {"-map", "0:a:1", "-c", "copy", "-f", "mp4", ffmpeg::file_url(parts.sys)});
    append(arguments, {"-map", "0:a:2", "-c", "copy", "-f", "mp4", ffmpeg::file_url(parts.mic)});
    const auto limit = std::chrono::seconds(60) + ffmpeg::reading_time(video);
    if (auto copied = ffmpeg::run_ffmpeg_timed(*converter, work->path(), arguments, limit); !copied)
        return copied;
    if (auto moved = record_files::place_over(parts.sys, tracks.sys); !moved) return moved;
    return record_files::place_over(parts.mic, tracks.mic);
}

Result<> burn_camera(const fs::path& video, const fs::path& camera, int64_t offset_ms,
                     const fs::path& target) {
    auto before = ffmpeg::probe_media(video);
    if (!before) return base::fail("высота кадра ролика не читается");
    const std::string graph =
        camera_graph(base::json_member(record_files::read_defaults(), "webcam"), before->height);
    Result<> burnt;
    for (const ffmpeg::Encoder& encoder : ffmpeg::h264_encoders(20, {"-preset", "veryfast"})) {
        Arguments arguments = {"-i", ffmpeg::file_url(video), "-itsoffset", seconds_text(offset_ms)};
        append(arguments, {"-i", ffmpeg::file_url(camera), "-filter_complex", graph});
        append(arguments, {"-map", "[out]", "-map", "0:a?", "-c:a", "copy"});
        append(arguments, encoder.arguments);
        append(arguments, {"-movflags", "+faststart", "-f", "mp4", ffmpeg::file_url(target)});
        burnt = run_converter(arguments, std::chrono::milliseconds::max());
        if (burnt) break;
    }
    if (!burnt) return burnt;
    if (video_length_ms(target).value_or(std::nullopt) <
        static_cast<int64_t>(before->video_duration_ms.value_or(0)) - kClearlyShort)
        return base::fail("ролик с камерой вышел короче записи");
    return {};
}

}  // namespace screenrec
