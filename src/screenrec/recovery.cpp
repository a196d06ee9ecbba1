#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "base/disk.h"
#include "base/files.h"
#include "base/numbers.h"
#include "ffmpeg/ffmpeg.h"
#include "live_filters/live_filters.h"
#include "screenrec/assembly.h"
#include "screenrec/joining.h"
#include "screenrec/tracks.h"

namespace screenrec {

namespace {

constexpr int64_t kMostSegments = 10'000, kLongestTime = 1'000'000'000;  // ms
constexpr int64_t kTries = 3;
constexpr int64_t kBytesPerMs = 96;  // of one channel

using SegmentPath = fs::path (*)(const fs::path& base, uint32_t n);

std::optional<int64_t> integer_of(const Json& object, const char* key) {
    const Json& value = base::json_member(object, key);
    if (!value.is_number_integer() || std::abs(value.get<double>()) > kLongestTime) return std::nullopt;
    return value.get<int64_t>();
}

// "….video.mp4" is the first, "….video.7.mp4" the seventh.
uint32_t number_of(const fs::path& file) {
    return base::parse_int<uint32_t>(base::extension(file.stem())).value_or(1);
}

Result<int64_t> end_of(const VideoSegment& segment) {
    if (segment.video_ms) return segment.at_ms + *segment.video_ms;
    auto length = video_length_ms(segment.file);
    if (!length) return base::pass(length);
    return segment.at_ms + length->value_or(0);
}

// A segment that the record hadn't heard of yet follows the one before it.
Result<std::vector<VideoSegment>> segments_from_entry(const Json& listed, const std::vector<fs::path>& files,
                                                      const fs::path& base, SegmentPath path_of) {
    std::map<uint32_t, VideoSegment> known;
    for (const Json& entry : listed.is_array() ? listed : Json::array()) {
        const int64_t n = integer_of(entry, "n").value_or(0);
        if (n < 1 || n > kMostSegments) continue;
        const auto number = static_cast<uint32_t>(n);
        known[number] = {number, path_of(base, number),
                         std::max<int64_t>(integer_of(entry, "at_ms").value_or(0), 0),
                         integer_of(entry, "video_ms")};
    }
    for (const fs::path& file : files)
        if (const uint32_t n = number_of(file); file == path_of(base, n)) known.try_emplace(n, n, file, -1);
    std::vector<VideoSegment> segments;
    for (auto& [n, segment] : known) {
        if (segment.at_ms < 0) {
            auto end = segments.empty() ? Result<int64_t>(0) : end_of(segments.back());
            if (!end) return base::pass(end);
            segment.at_ms = *end;
        }
        segments.push_back(segment);
    }
    return segments;
}

bool any_left(const std::vector<VideoSegment>& segments) {
    return std::ranges::any_of(segments, base::is_regular_file, &VideoSegment::file);
}

// Live filters lag behind their clean copy, or were given up long before the crash.
void complete_from_clean_copy(const fs::path& track, int channels) {
    const fs::path clean = live_filters::clean_copy_path(track);
    auto whole = static_cast<off_t>(base::size_of(track) / (2 * channels) * (2 * channels));
    if (base::size_of(clean) <= base::size_of(track)) return;
    base::Fd from(::open(clean.c_str(), O_RDONLY | O_CLOEXEC)),
        to(::open(track.c_str(), O_WRONLY | O_CLOEXEC));
    for (off_t written = whole; ::copy_file_range(from.get(), &whole, to.get(), &written, 1 << 30, 0) > 0;)
        continue;
}

// The record tells by how much the picture started later than the track.
std::optional<AssemblyTrack> track_from_entry(const Json& record, const char* side, const fs::path& file,
                                              int channels) {
    complete_from_clean_copy(file, channels);
    if (base::size_of(file) == 0) return std::nullopt;
    return AssemblyTrack{file, -integer_of(base::json_member(record, "video_lead_ms"), side).value_or(0),
                         channels};
}

std::optional<AssemblyTrack> microphone_from_entry(const Json& record, const fs::path& file) {
    auto track = track_from_entry(record, "mic", file, 1);
    silence(file, base::json_member(record, "mic_mutes"));
    return track;
}

Result<std::optional<CameraTake>> camera_from_entry(const Json& record, const fs::path& base) {
    auto segments = segments_from_entry(base::json_member(record, "camera_segments"),
                                        list_camera_segments(base), base, camera_segment_path);
    if (!segments) return base::pass(segments);
    CameraTake camera{std::move(*segments),
                      base::json_string(record, "camera_device"),
                      {integer_of(record, "camera_offset_ms").value_or(0)}};
    for (const VideoSegment& segment : camera.segments) {
        auto probe = ffmpeg::probe_media(segment.file, "mp4");
        if (!probe && probe.error().no_answer()) return base::pass(probe);
        if (!probe) continue;
        camera.meta.width = probe->width;
        camera.meta.height = probe->height;
        return camera;
    }
    return std::nullopt;
}

// The video that an earlier run has finished, if it is still there.
std::optional<fs::path> made_video(const Json& record) {
    const fs::path file = base::json_string(base::json_member(record, record_files::kMadeVideo), "file");
    return record_files::has_size_of_video(record, file) ? std::optional(file) : std::nullopt;
}

}  // namespace

Result<std::optional<RecordingAssembly>> assembly_request_from_entry(const Json& record, const fs::path& base,
                                                                     const fs::path& target) {
    const TrackPaths paths = track_paths(base);
    auto segments = segments_from_entry(base::json_member(record, "video_segments"),
                                        list_video_segments(base), base, video_segment_path);
    if (!segments) return base::pass(segments);
    auto camera = camera_from_entry(record, base);
    if (!camera) return base::pass(camera);
    RecordingAssembly recording{.base = base,
                                .target = target,
                                .segments = std::move(*segments),
                                .mic = microphone_from_entry(record, paths.mic48),
                                .sys = track_from_entry(record, "sys", paths.sys48, 2),
                                .camera = std::move(*camera),
                                .separate_tracks = base::json_bool(record, "video_separate", true)};
    if (!any_left(recording.segments)) return std::nullopt;
    auto end = end_of(recording.segments.back());
    if (!end) return base::pass(end);
    recording.duration_ms = *end;
    for (const auto& track : {recording.mic, recording.sys})
        if (track)
            recording.duration_ms = std::max(
                recording.duration_ms, track->delay_ms + static_cast<int64_t>(base::size_of(track->path)) /
                                                             (kBytesPerMs * track->channels));
    return recording;
}

Json assembled_fields(const fs::path& video) {
    return {{"video", base::path_text(video)}, {"video_error", nullptr}, {"video_tries", nullptr}};
}

Json failed_assembly_fields(const Json& record, const fs::path& target, const base::Error& error) {
    const int64_t tries = base::json_int(record, "video_tries") + error.unreadable();
    Json fields = {{"video", nullptr}, {"video_error", error.text}, {"video_tries", tries}};
    if (tries < kTries) fields.update({{"video_pending", true}, {"video_planned", base::path_text(target)}});
    return fields;
}

Json recover_video(const Json& record, const fs::path& base, const fs::path& planned) {
    auto left = assembly_request_from_entry(record, base, planned);
    if (!left) return failed_assembly_fields(record, planned, left.error());
    std::optional<RecordingAssembly>& recording = *left;
    const std::optional<fs::path> made = made_video(record);
    // The screen's segments are the last to go, so without them there is nothing to finish.
    if (!recording && made) return assembled_fields(*made);
    if (!recording) {
        if (auto camera = camera_from_entry(record, base); camera && !*camera) remove_recording_files(base);
        return {{"video", nullptr}, {"video_error", kWorkingFilesGone}};
    }
    if (made) {
        recording->target = *made;
        recording->one_file = base::json_bool(record, "video_one_file");
        if (auto video = complete_assembly(*recording); !video)
            return failed_assembly_fields(record, planned, video.error());
        return assembled_fields(*made);
    }
    const auto target = target_within_reach(planned);
    if (!target) return failed_assembly_fields(record, planned, target.error());
    recording->target = *target;
    auto video = assemble_recording(*recording);
    if (!video) return failed_assembly_fields(record, planned, video.error());
    Json fields = assembled_fields(*video);
    fields["video_one_file"] = nullptr;  // the camera lies beside it now
    return fields;
}

}  // namespace screenrec
