#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "record_files/record_files.h"
#include "screenrec/joining.h"

namespace screenrec {

namespace {

constexpr const char* kOldEndings[] = {".sys.m4a", ".mic.m4a", ".camera.mp4", ".camera.json"};
constexpr uint64_t kLongestDescription = 4096;
constexpr int64_t kLongestOffset = 600'000;  // ms

fs::path companion(const fs::path& video, const char* ending) {
    return companion_dir(video) / (record_files::display_stem(video) + ending);
}

std::optional<int64_t> integer_within(const Json& object, const char* key, int64_t least, int64_t most) {
    const Json& value = base::json_member(object, key);
    if (!value.is_number_integer() || value.get<double>() < static_cast<double>(least) ||
        value.get<double>() > static_cast<double>(most))
        return std::nullopt;
    return value.get<int64_t>();
}

bool is_video(const fs::path& file) {
    return record_files::has_video_name(file) && !file.native().ends_with(".camera.mp4") &&
           base::is_regular_file(file);
}

}  // namespace

CameraCompanions camera_companion_paths(const fs::path& video) {
    return {companion(video, ".camera.mp4"), companion(video, ".camera.json")};
}

TrackCompanions track_companion_paths(const fs::path& video) {
    return {companion(video, ".sys.m4a"), companion(video, ".mic.m4a")};
}

fs::path clean_mic_path(const fs::path& video) {
    return companion(video, ".mic.clean.m4a");
}

bool move_companions(const fs::path& video) {
    bool found = false;
    for (const char* ending : kOldEndings) {
        const fs::path now = companion(video, ending), old = video.parent_path() / now.filename();
        if (!base::is_regular_file(old)) continue;
        found = true;
        std::error_code failure;
        if (!ensure_companion_dir(video) || fs::exists(now, failure)) continue;
        fs::rename(old, now, failure);
        if (failure)
            base::log_warn("спутники ролика: {} не переехал: {}", base::path_text(old), failure.message());
    }
    return found;
}

void migrate_companions() {
    std::vector<fs::path> videos = base::entries_of(recordings_dir(config::load()));
    std::erase_if(videos, std::not_fn(is_video));
    if (auto moved = std::ranges::count_if(videos, move_companions))
        base::log_info("спутники ролика: {} записей переехали в служебную папку", moved);
}

std::string camera_json_text(const CameraMeta& meta, std::string_view device) {
    return base::json_text(base::OrderedJson{
        {"v", 1}, {"w", meta.width}, {"h", meta.height}, {"offset_ms", meta.offset_ms}, {"device", device}});
}

std::optional<CameraMeta> read_camera_meta(const fs::path& description) {
    // A pipe in its place would have us wait for ever.
    if (!record_files::has_companion(description) || base::size_of(description) > kLongestDescription)
        return std::nullopt;
    const Json meta = record_files::read_json_or_none(description).value_or(Json());
    auto width = integer_within(meta, "w", 16, 8192), height = integer_within(meta, "h", 16, 8192);
    auto offset = integer_within(meta, "offset_ms", -kLongestOffset, kLongestOffset);
    if (!width || !height || !offset) return std::nullopt;
    return CameraMeta{*offset, static_cast<uint32_t>(*width), static_cast<uint32_t>(*height)};
}

Result<std::optional<TrackCompanions>> extract_audio_tracks(const fs::path& video) {
    move_companions(video);
    const TrackCompanions tracks = track_companion_paths(video);
    if (record_files::has_companion(tracks.sys) && record_files::has_companion(tracks.mic)) return tracks;
    auto probe = ffmpeg::probe_media(video);
    if (!probe) return base::pass(probe);
    if (probe->audio_channels.size() < 3) return std::nullopt;  // the mix and two sides
    if (auto copied = copy_sides(video); !copied) return base::pass(copied);
    return tracks;
}

}  // namespace screenrec
