#include "capture/video_side.h"

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "platform/desktop.h"
#include "record_files/record_files.h"
#include "recwin/recwin.h"

namespace capture {

namespace fs = std::filesystem;

namespace {

class VideoSide : public calls::VideoSide {
public:
    explicit VideoSide(std::unique_ptr<screenrec::VideoRecorder> recorder) : recorder_(std::move(recorder)) {}

    bool wants_stop() override { return recorder_->wants_stop(); }

    std::optional<std::chrono::milliseconds> end(calls::Instant instant) override {
        outcome_ = std::exchange(recorder_, nullptr)->end(instant);
        if (!outcome_) return std::nullopt;
        if (outcome_->camera) base::remove_quietly(screenrec::preview_image_path());
        return std::chrono::milliseconds(outcome_->duration_ms);
    }

    void discard() override { screenrec::remove_recording_files(outcome_->base); }

    Assembled assemble() override {
        screenrec::RecordingAssembly& recording = *outcome_;
        const fs::path planned = recording.target;
        auto video = screenrec::target_within_reach(planned);
        if (video) {
            recording.target = *video;
            video = screenrec::assemble_recording(recording);
        }
        if (video)
            base::log_info("запись экрана: ролик собран ({} мс)", recording.duration_ms);
        else
            base::log_error("запись экрана: ролик не собрался: {}", video.error().text);
        Json members = video ? screenrec::assembled_fields(*video)
                             : screenrec::failed_assembly_fields({}, planned, video.error());
        if (video && recording.one_file) members["video_one_file"] = true;
        const bool folder_gone = !base::is_folder_in_reach(planned.parent_path());
        return {.members = std::move(members),
                .problem = video ? std::nullopt : std::optional(video.error().kind),
                .missing_folder = folder_gone ? base::path_text(planned.parent_path()) : ""};
    }

private:
    std::unique_ptr<screenrec::VideoRecorder> recorder_;
    std::optional<screenrec::RecordingAssembly> outcome_;
};

Json recover(const Json& record, const char* target, const char* what) {
    Json members = screenrec::recover_video(record, base::json_string(record, "file"),
                                            base::json_string(record, target));
    const fs::path planned = base::json_string(record, target), video = base::json_string(members, "video");
    if (!video.empty()) {
        base::log_info("запись экрана: ролик {} собран", what);
        const fs::path wanted = planned.parent_path(), folder = video.parent_path();
        const char* text = base::is_folder_in_reach(wanted)
                               ? "Диск папки «{}» не хранит таких больших файлов — ролик лежит в «{}»."
                               : "Папки «{}» нет — ролик лежит в «{}».";
        if (folder != wanted)
            platform::notify("Видео собрано", fmt::format(fmt::runtime(text), base::path_text(wanted),
                                                          base::path_text(folder)));
    } else {
        base::log_warn("запись экрана: ролик {} не собрался: {}", what,
                       base::json_string(members, "video_error"));
    }
    return members;
}

}  // namespace

std::unique_ptr<calls::VideoSide> start_video_side(
    Capture& capture, calls::Recording& recording, screenrec::VideoPlan plan,
    std::shared_ptr<base::Channel<screenrec::AreaMove>> moves) {
    plan.base = recording.audio_path;
    plan.target = recording.video_path;
    screenrec::RecorderLinks links{
        .origin = recording.origin,
        .pauses = {std::shared_ptr<void>(),
                   &recording.pauses},  // not owned: the recording outlives its picture
        .mutes = {std::shared_ptr<void>(), &recording.mutes},
        .moves = std::move(moves),
        .warn = [&](const std::string& kind, const std::string& text) { recording.warn(kind, text); },
        .clear_warning = [&](const std::string& kind) { recording.clear_warning(kind); },
        .picture_runs =
            [&] {
                capture.calls.services.emit("call:video", {{"on", true}});
            },
        .hears_all_sound = [&] { recording.audio_fallback = true; },
        .low_disk =
            [&](screenrec::Volume volume, double minutes) {
                recwin::show_low_disk("running", volume, minutes, recording.number);
                if (recording.stopped_at()) recwin::hide_when_about_recording();  // it ended meanwhile
            },
        .recorded_bytes = [&](uint64_t bytes) { recording.video_bytes = bytes; }};
    auto recorder = screenrec::VideoRecorder::start(std::move(plan), std::move(links));
    if (recorder) return std::make_unique<VideoSide>(std::move(*recorder));
    base::log_warn("запись экрана: видео не пошло: {}", recorder.error().text);
    recording.warn("video_failed", "Видео не записывается. Звук и текст пишутся.");
    return nullptr;
}

Json recover_pending_video(const Json& record) {
    if (!base::json_member(record, "video_planned").is_string()) return Json::object();
    return recover(record, "video_planned", "после падения");
}

std::optional<std::string> recover_interrupted_video(const Json& record) {
    Json members = recover(record, "video", "оборванной записи");
    // It was cut off before its first frame: a record of sound, and nothing is wrong with it.
    if (members["video_error"] == screenrec::kWorkingFilesGone) members["video_error"] = nullptr;
    auto written = record_files::modify_history_entry(base::json_string(record, "file"), [&](Json& stored) {
        stored.merge_patch(members);
        return true;
    });
    if (!written) base::log_warn("запись экрана: строка Истории не обновилась: {}", written.error().text);
    return members["video"].is_string() ? std::optional(members["video"].get<std::string>()) : std::nullopt;
}

}  // namespace capture
