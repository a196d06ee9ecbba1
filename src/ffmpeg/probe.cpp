#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstring>
#include <map>

#include "base/disk.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/graph.h"
#include "ffmpeg/run_up.h"
#include "models/models.h"

namespace ffmpeg {

namespace {

using base::Json;

// A video in fragments, as recordings are at first, is walked over to its end to tell how long it is.
std::chrono::seconds time_to_probe(const fs::path& media) {
    return std::chrono::seconds(30) + reading_time(media);
}

base::Result<base::ProcessResult> run_probe(const fs::path& media, std::vector<std::string> arguments,
                                            std::optional<base::RunLimits> limits = std::nullopt) {
    if (!limits) limits = {.time = time_to_probe(media)};
    auto probe = models::resolve_tool("ffprobe");
    if (!probe) return base::pass(probe);
    base::ProcessOptions options;
    options.program = *probe;
    options.arguments = std::move(arguments);
    if (std::ranges::find(options.arguments, "-v") == options.arguments.end())
        options.arguments.insert(options.arguments.end(), {"-v", "error"});
    std::ranges::move(media_input(media), std::back_inserter(options.arguments));
    auto result = base::run_process(options, {}, *limits);
    if (!result) return base::fail("ffprobe не запустился: {}", result.error().text);
    result->output = base::repair_utf8(result->output);
    return result;
}

std::string ask_probe(const fs::path& media, const char* entries, const char* format) {
    auto result = run_probe(media, {"-show_entries", entries, "-of", format});
    return result ? result->output : "";
}

// The probe prints some numbers as texts.
std::optional<double> number_in(const Json& value) {
    if (value.is_number()) return value.get<double>();
    if (!value.is_string()) return std::nullopt;
    return base::parse_number(base::trim(value.get_ref<const std::string&>()));
}

std::optional<uint32_t> count_in(const Json& value) {
    if (!value.is_number_unsigned() || value.get<uint64_t>() > UINT32_MAX) return std::nullopt;
    return value.get<uint32_t>();
}

std::optional<uint64_t> duration_ms_of(const Json& object) {
    auto seconds = number_in(base::json_member(object, "duration"));
    if (!seconds || !std::isfinite(*seconds) || *seconds <= 0) return std::nullopt;
    return base::saturate<uint64_t>(std::round(*seconds * 1000));
}

bool is_on_its_side(const Json& stream) {
    auto degrees = number_in(base::json_member(base::json_member(stream, "tags"), "rotate"));
    for (const Json& side_data : base::json_member(stream, "side_data_list")) {
        if (!base::json_member(side_data, "rotation").is_number()) continue;
        degrees = base::json_double(side_data, "rotation");
        break;
    }
    return degrees && std::abs(std::fmod(std::abs(*degrees), 180) - 90) < 1;
}

// Width over height of one pixel; nothing for square and unknown ones.
std::optional<double> pixel_aspect(const Json& stream) {
    std::string text = base::json_string(stream, "sample_aspect_ratio");
    auto parts = base::split(text, ":");
    if (parts.size() != 2) return std::nullopt;
    uint32_t wide = base::parse_int<uint32_t>(parts[0]).value_or(0);
    uint32_t high = base::parse_int<uint32_t>(parts[1]).value_or(0);
    if (wide == 0 || high == 0 || wide == high) return std::nullopt;
    return static_cast<double>(wide) / high;
}

bool take_size(const Json& stream, MediaProbe& probe) {
    probe.width = count_in(base::json_member(stream, "width")).value_or(0);
    probe.height = count_in(base::json_member(stream, "height")).value_or(0);
    if (probe.width < 2 || probe.height < 2) return false;
    bool turned = is_on_its_side(stream);
    if (turned) std::swap(probe.width, probe.height);
    probe.raw_width = probe.width;
    if (auto aspect = pixel_aspect(stream)) {
        double shown = turned ? probe.width / *aspect : probe.width * *aspect;
        if (uint32_t even = base::saturate<uint32_t>(std::round(shown)) & ~1u) probe.width = even;
    }
    return true;
}

std::optional<MediaProbe> read_probe(const Json& answer) {
    MediaProbe probe;
    const Json* video = nullptr;
    for (const Json& stream : base::json_member(answer, "streams")) {
        std::string type = base::json_string(stream, "codec_type");
        if (type == "video" && !video) video = &stream;
        if (type == "audio")
            probe.audio_channels.push_back(count_in(base::json_member(stream, "channels")).value_or(2));
    }
    if (!video || !take_size(*video, probe)) return std::nullopt;
    if (std::string space = base::json_string(*video, "color_space"); space != "unknown")
        probe.color_space = space;
    probe.color_transfer = base::json_string(*video, "color_transfer");
    probe.video_duration_ms = duration_ms_of(*video);
    const Json& format = base::json_member(answer, "format");
    auto start = [](const Json& of) { return number_in(base::json_member(of, "start_time")).value_or(0); };
    probe.picture_late_sec = std::max(start(*video) - start(format), 0.0);
    probe.duration_ms = duration_ms_of(format).value_or(probe.video_duration_ms.value_or(0));
    return probe;
}

// Matroska keeps it in a tag, as "01:02:03.500000000".
std::optional<double> stream_duration(const Json& stream) {
    if (auto seconds = number_in(base::json_member(stream, "duration"))) return seconds;
    const std::string tag = base::json_string(base::json_member(stream, "tags"), "DURATION");
    double seconds = 0;
    for (std::string_view part : base::split(tag, ":"))
        seconds = seconds * 60 + base::parse_number(part).value_or(0);
    return seconds > 0
               ? std::optional(seconds - number_in(base::json_member(stream, "start_time")).value_or(0))
               : std::nullopt;
}

// How much longer a WAV or AVI was to be than it is, by its head: the probe tells what there is. Who can't go
// back to the head leaves a number near the highest there, or none.
double missing_part(const fs::path& media) {
    constexpr uint32_t kUnknown = 0x7FFFF000;
    uint32_t promised = kUnknown;
    const std::string head = base::read_start(media, 8);
    if (head.size() == 8 && head.starts_with("RIFF"))
        std::memcpy(&promised, head.data() + 4, sizeof promised);
    const uint64_t size = base::size_of(media);
    if (promised >= kUnknown || size == 0) return 1;
    return std::max(static_cast<double>(promised) / static_cast<double>(size), 1.0);
}

// Broadcast streams have no header, only time stamps, and those may jump.
bool has_header(std::string_view format_name) {
    return !format_name.starts_with("mpeg");
}

std::optional<double> promised_duration(const fs::path& media, const Json& answer, bool is_estimated) {
    const double missing = missing_part(media);
    if (missing == 1 && is_estimated) return std::nullopt;
    if (!has_header(base::json_string(base::json_member(answer, "format"), "format_name")))
        return std::nullopt;
    std::optional<double> shortest;
    for (const Json& stream : base::json_member(answer, "streams"))
        if (auto seconds = stream_duration(stream))
            shortest = std::min(*seconds * missing, shortest.value_or(*seconds * missing));
    return shortest;
}

// When the packets of these streams begin, in order. Nothing when the probe gives no answer.
struct PacketStarts {
    std::vector<int64_t> picture, sound;  // ms
};
std::optional<PacketStarts> packet_starts(const fs::path& media, const char* streams,
                                          const std::string& interval = "%") {
    constexpr size_t kLongText = 1 << 30;  // a day has millions of packets
    auto result = run_probe(media,
                            {"-select_streams", streams, "-read_intervals", interval, "-show_entries",
                             "packet=codec_type,pts_time,flags", "-of", "csv=p=0"},
                            base::RunLimits{.time = time_to_probe(media), .output = kLongText});
    if (!result || !result->status.ok()) return std::nullopt;
    PacketStarts starts;
    for (std::string_view line : base::split_lines(result->output)) {
        const auto fields = base::split(line, ",");
        auto seconds = fields.size() > 2 ? base::parse_number(fields[1]) : std::nullopt;
        if (!seconds || fields[2].contains('D')) continue;  // what isn't shown is discarded
        if (fields[0] == "video") starts.picture.push_back(std::llround(*seconds * 1000));
        if (fields[0] == "audio") starts.sound.push_back(std::llround(*seconds * 1000));
    }
    std::ranges::sort(starts.picture);  // packets come in the order of decoding
    std::ranges::sort(starts.sound);
    return starts;
}

// The last packet lasts as long as the one before it. Nothing when that can't be told.
int64_t end_of(const std::vector<int64_t>& starts) {
    return starts.size() < 2 ? 0 : 2 * starts.back() - starts[starts.size() - 2];
}

// The last picture stands for as long as there is sound.
int64_t measured_length(const PacketStarts& starts) {
    if (starts.picture.empty()) return 0;
    const int64_t sound = end_of(starts.sound);
    return sound > starts.picture.back() ? sound : end_of(starts.picture);
}

constexpr double kReordered = 5;  // seconds by which a later picture may come first

struct Picture {
    double decoded = 0, shown = 0;  // seconds from the beginning of the file
};

// The key frames at which seeks to these places arrive, or all pictures from there until so much later.
std::vector<Picture> pictures_at(const fs::path& video, const std::vector<double>& places,
                                 const base::CancelFlag& cancel, double more_sec = 0, double beginning = 0) {
    std::vector<std::string> intervals;
    for (double place : places) {
        const double start = beginning + place;
        const std::string end = more_sec > 0 ? fmt::format("{:.6f}", start + more_sec) : "+#1";
        if (place > 0) intervals.push_back(fmt::format("{:.6f}%{}", start, end));
    }
    if (intervals.empty()) return {};
    const auto result =
        run_probe(video,
                  {"-select_streams", "v:0", "-read_intervals", base::join(intervals, ","), "-show_entries",
                   "packet=pts_time,dts_time:format=start_time", "-of", "json"},
                  base::RunLimits{.time = time_to_probe(video), .cancel = &cancel});
    const Json answer = result ? base::parse_json(result->output).value_or(Json()) : Json();
    const Json& format = base::json_member(answer, "format");
    const double start = number_in(base::json_member(format, "start_time")).value_or(beginning);
    if (start != beginning) return pictures_at(video, places, cancel, more_sec, start);
    std::vector<Picture> found;
    for (const Json& packet : base::json_member(answer, "packets")) {
        const auto decoded = number_in(base::json_member(packet, "dts_time"));
        const auto shown = number_in(base::json_member(packet, "pts_time"));
        if (shown) found.push_back({decoded.value_or(*shown) - start, *shown - start});
    }
    return found;
}

// A seek goes by the order of decoding. Where pictures are reordered, it may come to a key frame that is
// shown only after the place: the right one lies before it. False when all are right.
bool pass_late_key_frames(const fs::path& video, const std::vector<double>& places,
                          const base::CancelFlag& cancel, std::vector<double>& targets) {
    constexpr double kRounding = 0.002;  // some containers round times to milliseconds
    bool passed = false;
    for (const auto& [decoded, shown] : pictures_at(video, targets, cancel))
        for (size_t i = 0; i < places.size(); ++i) {
            if (targets[i] == 0 || decoded > targets[i] || shown <= places[i] + kRounding) continue;
            targets[i] = std::max(decoded - 0.001, 0.0);
            passed = true;
        }
    return passed;
}

bool seek_finds_sound(const fs::path& video, double place) {
    if (const auto type = base::extension(video); type != "webm" && type != "mkv") return true;
    const auto starts = packet_starts(video, "", fmt::format("{:.6f}%{:.6f}", place, place + kReordered));
    return !starts || (!starts->sound.empty() && starts->sound.front() < std::llround(place * 1000) + 500);
}

}  // namespace

std::chrono::seconds reading_time(const fs::path& file) {
    constexpr uint64_t kSlowDisk = 10'000'000;  // bytes a second
    return std::chrono::seconds(base::size_of(file) / kSlowDisk);
}

std::optional<double> ffprobe_duration(const fs::path& media) {
    std::string text = ask_probe(media, "format=duration", "default=noprint_wrappers=1:nokey=1");
    auto seconds = base::parse_number(base::trim(text));
    return seconds && *seconds > 0 && std::isfinite(*seconds) ? seconds : std::nullopt;
}

std::optional<double> header_duration(const fs::path& media) {
    const Json answer =
        base::parse_json(ask_probe(media, "format=format_name,start_time,duration", "json")).value_or(Json());
    const Json& format = base::json_member(answer, "format");
    const auto length = number_in(base::json_member(format, "duration"));
    if (!length || *length <= 0 || !has_header(base::json_string(format, "format_name"))) return std::nullopt;
    // What was cut out of a longer recording may keep its stamps: most containers count the lack, too.
    const double start = number_in(base::json_member(format, "start_time")).value_or(0);
    return start > 0 && start < *length ? *length - start : *length;
}

std::optional<Streams> find_streams(const fs::path& media) {
    std::string text = ask_probe(media, "stream=codec_type:stream_disposition=attached_pic", "csv=p=0");
    if (base::is_blank(text)) return std::nullopt;
    Streams streams;
    for (std::string_view line : base::split_lines(text)) {
        streams.picture |= line.starts_with("video,0");
        streams.sound |= line.starts_with("audio");
    }
    return streams;
}

SoundTracks find_sound_tracks(const fs::path& media, const base::CancelFlag& cancel) {
    auto result = run_probe(media,
                            {"-v", "warning", "-select_streams", "a", "-show_entries",
                             "format=format_name:stream=codec_name,channels,duration,start_time"
                             ",channel_layout"
                             ":stream_tags=language,handler_name,DURATION:stream_disposition=default",
                             "-of", "json"},
                            base::RunLimits{.time = time_to_probe(media), .cancel = &cancel});
    const Json answer = result ? base::parse_json(result->output).value_or(Json()) : Json();
    const std::string format = base::json_string(base::json_member(answer, "format"), "format_name");
    // Films in these often don't name their languages, and no recorder writes them any more.
    bool is_film = format == "avi" || format.starts_with("mpeg");
    bool has_whole = false, is_surround = false, has_mono = false;
    SoundTracks tracks;
    if (result)
        tracks.promised_seconds =
            promised_duration(media, answer, result->errors.contains("Estimating duration"));
    std::optional<size_t> main;
    const Json& streams = base::json_member(answer, "streams");
    for (size_t i = 0; i < streams.size(); ++i) {
        const Json& tags = base::json_member(streams[i], "tags");
        const bool is_readable = streams[i].contains("codec_name");
        (is_readable ? tracks.heard : tracks.unreadable).push_back(i);
        if (!is_readable) continue;
        const int64_t channels = base::json_int(streams[i], "channels");
        has_mono |= channels == 1;
        tracks.has_silent_packets |= base::json_string(streams[i], "codec_name").starts_with("amr");
        is_surround |= channels > 2;
        // Of four and five it leaves none out.
        const bool may_lack_some = channels == 3 || channels > 5;
        if (may_lack_some && base::json_string(streams[i], "channel_layout").empty())
            tracks.unnamed[i] = channels;
        tracks.mono &= channels == 1;
        if (!main && base::json_int(base::json_member(streams[i], "disposition"), "default") == 1) main = i;
        has_whole |= base::json_string(tags, "handler_name") == kWholeSound;
        const std::string language = base::json_string(tags, "language");
        is_film |= !language.empty() && language != "und";
    }
    is_film |= is_surround && !has_mono;  // in a recorder's file that would be the microphone
    if (tracks.heard.size() < 2 || !(is_film || has_whole)) return tracks;
    tracks.left_out = !has_whole;
    tracks.heard = {main.value_or(tracks.heard.front())};
    tracks.mono = base::json_int(streams[tracks.heard.front()], "channels") == 1;
    return tracks;
}

bool SoundTracks::breaks_off_at(double seconds) const {
    const double promised = promised_seconds.value_or(0);
    return seconds < promised - std::max(2.0, promised / 100);
}

bool ends_in_silence(const fs::path& media, const SoundTracks& tracks) {
    if (!tracks.has_silent_packets) return false;
    const auto starts = packet_starts(media, "a");
    return starts && !starts->sound.empty() &&
           !tracks.breaks_off_at(static_cast<double>(starts->sound.back()) / 1000);
}

bool is_protected(const fs::path& media) {
    auto result =
        run_probe(media, {"-v", "warning", "-select_streams", "a", "-read_intervals", "%+#1", "-show_entries",
                          "stream=codec_tag_string:packet_side_data=side_data_type", "-of", "csv=p=0"});
    if (!result) return false;
    return result->output.contains("Encryption info") || result->output.contains("drms") ||
           result->errors.contains("DRM protected");
}

base::Result<MediaProbe> probe_media(const fs::path& video, std::string_view format) {
    std::vector<std::string> arguments = {
        "-show_entries",
        "stream=codec_type,width,height,sample_aspect_ratio,start_time,duration,channels,color_space"
        ",color_transfer"
        ":stream_side_data=rotation:stream_tags=rotate:format=start_time,duration",
        "-of", "json"};
    if (!format.empty()) arguments.insert(arguments.begin(), {"-f", std::string(format)});
    auto no_answer = [](std::string why) {
        return std::unexpected(base::Error{std::move(why), base::ErrorKind::no_answer});
    };
    auto result = run_probe(video, std::move(arguments));
    if (!result) return no_answer(result.error().text);
    if (result->timed_out || result->status.signal == SIGKILL) return no_answer("ffprobe не ответил");
    auto probe = read_probe(base::parse_json(result->output).value_or(Json()));
    if (!probe) {
        base::log_warn("ffprobe не понял {} ({}): {}", base::path_text(video), result->status.text(),
                       base::first_chars(base::trim(result->errors), 300));
        return base::fail("ролик повреждён, или в нём нет картинки");
    }
    if (probe->duration_ms == 0) {
        // Browsers write their recordings as a stream, which states no length.
        const auto starts = packet_starts(video, "");
        if (!starts) return no_answer("ffprobe не ответил");
        probe->duration_ms = std::max<int64_t>(measured_length(*starts), 0);
        if (probe->duration_ms == 0) return base::fail("ролик повреждён, или в нём нет картинки");
    }
    probe->file_size = base::size_of(video);
    return *probe;
}

bool is_hdr(const MediaProbe& video) {
    return video.color_transfer == "smpte2084" || video.color_transfer == "arib-std-b67";
}

// Up to white, which is 203 cd/m², the brightness stays; what is brighter, up to 1000, shares the rest.
std::string usual_brightness(const MediaProbe& video) {
    if (!is_hdr(video)) return "";
    return fmt::format(
        ",zscale=tin={}:pin=bt2020:min=bt2020nc:t=linear:npl=203,format=gbrpf32le,zscale=p=bt709,"
        "tonemap=mobius:param=0.6:peak=5:desat=0,zscale=t=bt709:m=bt709:r=tv,format=yuv420p",
        video.color_transfer);
}

std::optional<std::vector<int64_t>> frame_starts_ms(const fs::path& video) {
    auto starts = packet_starts(video, "v:0");
    return starts ? std::optional(std::move(starts->picture)) : std::nullopt;
}

std::vector<double> seek_targets(const fs::path& video, const std::vector<double>& places,
                                 const base::CancelFlag& cancel) {
    constexpr int kMostPassed = 20;
    const int run_up = run_up_sec(video);
    std::vector<double> targets;
    for (double place : places) targets.push_back(std::max(place - run_up, 0.0));
    for (int i = 0; run_up == 0 && i < kMostPassed; ++i)
        if (!pass_late_key_frames(video, places, cancel, targets)) break;
    return targets;
}

std::vector<std::string> sound_from(const fs::path& media, double place, double length_sec) {
    // A seek leads to a picture, also one to the beginning, and the first picture may come after the sound.
    constexpr double kBeginning = 5;
    const bool is_sought = place > kBeginning && seek_finds_sound(media, place);
    std::vector<std::string> options;
    if (place > 0)  // an offset of 0 would undo that of `only`
        options = {is_sought ? "-ss" : "-itsoffset", fmt::format("{:.6f}", is_sought ? place : -place)};
    if (length_sec > 0) {
        options.push_back("-t");
        options.push_back(fmt::format("{:.6f}", is_sought ? length_sec : place + length_sec));
    }
    return options;
}

bool picture_stands(const fs::path& video, double place) {
    constexpr double kLong = 1.5;  // a film of one picture a second is none of slides
    place = std::max(place, 0.5);  // the first picture may begin a little after the file
    const double target = std::max(seek_targets(video, {place}).front(), 0.001);
    double since = -INFINITY, until = INFINITY;
    for (const auto& [decoded, shown] : pictures_at(video, {target}, {}, place - target + kReordered))
        if (shown > place)
            until = std::min(until, shown);
        else
            since = std::max(since, shown);
    return std::isfinite(since) && until - since > kLong;
}

bool ends_apart(const fs::path& video) {
    constexpr double kLong = 1;
    const char* entries = "stream=codec_type,start_time,duration:stream_tags=DURATION";
    const Json answer = base::parse_json(ask_probe(video, entries, "json")).value_or(Json());
    std::map<std::string, double> ends;
    for (const Json& stream : base::json_member(answer, "streams"))
        if (const auto length = stream_duration(stream)) {
            double& end = ends[base::json_string(stream, "codec_type")];
            end = std::max(end, number_in(base::json_member(stream, "start_time")).value_or(0) + *length);
        }
    return ends.contains("audio") && ends.contains("video") &&
           std::abs(ends["audio"] - ends["video"]) > kLong;
}

std::optional<Size> largest_of_several(const fs::path& video, const base::CancelFlag& cancel) {
    // The sizes stand in the key frames, which must be decoded. Other containers state one for all.
    if (const auto type = base::extension(video); type != "webm" && type != "mkv") return std::nullopt;
    // Newer formats' decoders pass over no picture, so only the key frames are handed to one. Some old films'
    // have no time stamps, without which they couldn't be written.
    const auto converter = ffmpeg_path(), probe = models::resolve_tool("ffprobe");
    if (!converter || !probe) return std::nullopt;
    base::ProcessOptions reading{
        .program = *converter, .arguments = media_input(video), .output = base::Stream::pipe};
    append(reading.arguments, {"-v", "error", "-map", "0:v:0", "-c", "copy", "-bsf:v",
                               "noise=drop=not(key),setts=ts=N", "-f", "nut", "pipe:1"});
    auto reader = base::Process::start(reading);
    if (!reader) return std::nullopt;
    const auto result =
        base::run_process({.program = *probe,
                           .arguments = {"-v", "error", "-f", "nut", "-show_entries", "frame=width,height",
                                         "-of", "csv=p=0", "pipe:0"},
                           .input_from = &*reader},
                          {}, {.time = std::chrono::minutes(30), .output = 1 << 26, .cancel = &cancel});
    if (!result) return std::nullopt;
    std::vector<Size> sizes;
    for (std::string_view line : base::split_lines(result->output)) {
        const auto sides = base::split(line, ",");
        if (sides.size() < 2) continue;
        const Size size{base::parse_int<int>(sides[0]).value_or(0),
                        base::parse_int<int>(sides[1]).value_or(0)};
        if (size.width > 0 && size.height > 0) sizes.push_back(size);
    }
    const auto area = [](const Size& size) { return int64_t{size.width} * size.height; };
    const auto [smallest, largest] = std::ranges::minmax_element(sizes, {}, area);
    return sizes.empty() || area(*smallest) == area(*largest) ? std::nullopt : std::optional(*largest);
}

std::optional<uint64_t> count_frames(const fs::path& video, const base::CancelFlag& cancel) {
    // Packets are counted without decoding, but the whole file is read.
    auto result = run_probe(video,
                            {"-select_streams", "v:0", "-count_packets", "-show_entries",
                             "stream=nb_read_packets", "-of", "default=noprint_wrappers=1:nokey=1"},
                            base::RunLimits{.time = std::chrono::minutes(30), .cancel = &cancel});
    if (!result || !result->status.ok()) return std::nullopt;
    // Some containers list their streams twice.
    std::string_view text = result->output;
    return base::parse_int<uint64_t>(text.substr(0, text.find('\n')));
}

}  // namespace ffmpeg
