#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/media.h"
#include "screenrec/screenrec.h"
#include "video_edit/video_edit.h"

namespace video_edit {

namespace {

constexpr uint64_t kLargestTrail = 160 << 20;

Result<RecordFiles> record_with_video(const std::string& key) {
    auto record = record_files::resolve_record(key);
    if (record && !base::is_regular_file(record->source))
        return base::fail("Ролик не найден — его удалили или перенесли.");
    return record;
}

}  // namespace

Result<Source> open_source(const std::string& key, std::string_view log_topic) {
    auto record = record_with_video(key);
    if (!record) return base::pass(record);
    auto probe = ffmpeg::probe_media(record->source);
    if (probe) return Source{std::move(*record), std::move(*probe)};
    base::log_warn("{}: {}", log_topic, probe.error().text);
    return base::fail("Ролик не читается — возможно, запись оборвалась.");
}

Result<Json> video_source_meta(const std::string& key) {
    auto source = open_source(key, "размер ролика");
    if (!source) return base::pass(source);
    return Json{{"w", source->probe.width}, {"h", source->probe.height}, {"ms", source->probe.duration_ms}};
}

Result<Json> video_frame_steps(const std::string& key) {
    constexpr int64_t kRounding = 1;
    auto record = record_with_video(key);
    if (!record) return base::pass(record);
    std::vector<int64_t> steps = ffmpeg::frame_starts_ms(record->source).value_or(std::vector<int64_t>());
    std::adjacent_difference(steps.begin(), steps.end(), steps.begin());
    if (steps.size() < 2) return Json();
    const auto [shortest, longest] = std::minmax_element(steps.begin() + 1, steps.end());
    return *longest - *shortest > kRounding ? Json(steps) : Json();
}

Result<Json> video_cursor_read(const std::string& key) {
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    const fs::path trail = screenrec::cursor_trail_path(record->work);
    auto stamp = base::file_stamp(trail);
    if (record->imported || !stamp) return Json();
    if (stamp->size > kLargestTrail) {
        base::log_warn("правка ролика: след мыши слишком большой — без эффектов курсора");
        return Json();
    }
    auto text = base::read_file(trail);
    if (text && base::is_utf8(*text)) return Json(std::move(*text));
    return base::fail("След мыши не читается: {}", text ? "это не текст" : text.error().text);
}

std::optional<CameraTrack> find_camera(const RecordFiles& record) {
    if (record.imported) return std::nullopt;
    screenrec::move_companions(record.source);
    auto files = screenrec::camera_companion_paths(record.source);
    auto meta = screenrec::read_camera_meta(files.description);
    if (!meta || !record_files::has_companion(files.video)) return std::nullopt;
    return CameraTrack{files.video, meta->offset_ms, meta->width, meta->height};
}

Result<Json> video_camera_info(const std::string& key) {
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    auto camera = find_camera(*record);
    if (!camera) return Json();
    platform::allow_file(camera->file);
    return Json{{"path", base::path_text(camera->file)},
                {"w", camera->width},
                {"h", camera->height},
                {"offset_ms", camera->offset_ms}};
}

Result<Json> video_audio_tracks(const std::string& key) {
    auto record = record_with_video(key);
    if (!record) return base::pass(record);
    if (record->imported) return Json();
    auto extracted = screenrec::extract_audio_tracks(record->source);
    // The page then plays the video's own sound.
    if (!extracted) base::log_warn("редактор: дорожки звука не вынулись: {}", extracted.error().text);
    auto tracks = extracted.value_or(std::nullopt);
    if (!tracks) return Json();
    platform::allow_file(tracks->sys);
    platform::allow_file(tracks->mic);
    return Json{{"mic", base::path_text(tracks->mic)}, {"sys", base::path_text(tracks->sys)}};
}

}  // namespace video_edit
