#include "calls/finishing.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "calls/history.h"
#include "calls/mix.h"
#include "config/config.h"
#include "pipeline/call_speakers.h"
#include "platform/desktop.h"
#include "record_files/record_files.h"
#include "store/store.h"

namespace calls {

using base::Json;

namespace {

constexpr float kShortestVideo = 1;  // seconds
constexpr const char* kSoundIsWhole = "Звук цел и появится после перезапуска.";

// For a sentence in a small window: of a full disk nobody needs to know which file met it.
std::string cause_of(const base::Error& error) {
    return error.full_disk() ? base::system_error_text(ENOSPC) : error.text;
}

class Finishing {
public:
    Finishing(Calls& calls, Recording& recording, Recorder& recorder, std::unique_ptr<VideoSide> video)
        : calls_(calls), recording_(recording), recorder_(recorder), video_(std::move(video)) {}

    Ending run() {
        float seconds = close();
        if (seconds < (video_ && !recording_.is_call ? kShortestVideo : kShortestCall))
            return discard(seconds);
        mix();  // while the last phrases are recognised
        collect_lines();
        auto text = save_text();
        Json video = assemble_video(text.has_value());
        if (deleted_) return {};
        if (needs_transcription()) queue_transcription(calls_, recording_.key(), recording_.app);
        if (failure_) return {report_failure(calls_, recording_, *failure_)};
        return {summary(video), text && !text->lines.empty() && !needs_transcription()};
    }

private:
    // Answers the seconds of sound or picture, whichever is longer.
    float close() {
        auto picture = video_ ? video_->end(*recording_.stopped_at()) : std::nullopt;
        if (!picture) video_.reset();
        Recorder::Sound sound = recorder_.close();
        voices_.duration_sec = sound.seconds;
        if (sound.error) broke_off(*sound.error);
        return std::max(sound.seconds, picture ? std::chrono::duration<float>(*picture).count() : 0);
    }

    void broke_off(const base::Error& error) {
        base::log_error("созвон: запись сорвалась: {}", error.text);
        if (!failure_) failure_ = fmt::format("Запись оборвалась: {}.", cause_of(error));
        interrupted_ = true;
    }

    Ending discard(float seconds) {
        base::log_info("созвон: слишком короткая запись ({:.1f}с) — выброшена", seconds);
        remove_sound_files(recording_.audio_path);
        if (video_) video_->discard();
        (void)store::delete_history_entry(recording_.key(), std::nullopt, false);
        calls_.services.emit("history:removed", {{"key", recording_.key()}});
        if (failure_) return {report_failure(calls_, recording_, *failure_)};
        return {};
    }

    void mix() {
        bool clean_mic = !interrupted_ && !recording_.has_video() &&
                         config::is_on(config::load(), "calls.clean_mic", true);
        auto seconds = mix_tracks(recording_.audio_path, clean_mic, calls_.services.program_ends);
        mixed_ = seconds.has_value();
        if (mixed_)
            voices_.duration_sec = *seconds;
        else
            broke_off(seconds.error());
        if (failure_) *failure_ += fmt::format(" {}", mixed_ ? "Записанное сохранено." : kSoundIsWhole);
    }

    void collect_lines() {
        auto transcript = recorder_.transcript();
        voices_.phrases = std::move(transcript.lines);
        voices_.lost = std::move(transcript.lost);
        // A long phrase ends after the short ones that the other side put in.
        std::ranges::stable_sort(voices_.phrases, {}, &diar::CallPhrase::start);
        pipeline::drop_far_side_scraps(voices_);
        base::log_info("созвон: записано {:.0f}с, реплик {}, голосов посчитано {}", voices_.duration_sec,
                       voices_.phrases.size(), diar::phrase_voices(voices_).size());
        if (!voices_.lost.empty())
            base::log_info("созвон: не распозналось фраз: {} — их расшифрует очередь", voices_.lost.size());
        else if (voices_.phrases.empty())
            base::log_info("созвон: речь не распознана — сохраняю запись без реплик");
    }

    bool needs_transcription() const { return mixed_ && (!voices_.lost.empty() || interrupted_); }

    std::optional<sinks::Transcript> note_deleted() {
        base::log_info("созвон: запись удалили раньше, чем она закончилась, — не возвращаю");
        deleted_ = true;
        return std::nullopt;
    }

    std::optional<sinks::Transcript> save_text() {
        if (record_files::record_id(recording_.key()).empty()) return note_deleted();
        calls_.jobs.call_files.put(recording_.key(), {recording_.app.name, recording_.app.id, {}});
        // Speakers told apart anew by this file would bring back the lines that a transcription replaced.
        if (!interrupted_)
            if (auto written = diar::write_call_voices(recording_.audio_path, voices_); !written)
                base::log_warn("созвон: разметка голосов не сохранена: {}", written.error().text);

        auto text = write_outputs(calls_, recording_, voices_, extras());
        if (!text) {
            base::log_error("созвон: история не сохранилась: {}", text.error().text);
            if (!failure_)
                failure_ =
                    fmt::format("Расшифровка не сохранилась: {}. {}", cause_of(text.error()), kSoundIsWhole);
            // With a video the mark stays until that is settled: the next start must know of its pieces.
            if (!video_) mark_history_finished(calls_, recording_.key(), true);
            return std::nullopt;
        }
        if (!*text) return note_deleted();
        if (needs_transcription()) return std::move(*text);
        base::log_info("созвон: расшифровка готова сразу ({} реплик)", (*text)->lines.size());
        if (!recording_.replaced)
            calls_.services.emit("call:text_saved", {{"app", recording_.app.name},
                                                     {"call", recording_.is_call},
                                                     {"video", video_ != nullptr},
                                                     {"lines", (*text)->lines.size()}});
        return std::move(*text);
    }

    Json extras() const {
        Json members = {{"interrupted", interrupted_}};
        if (!mixed_) members[kMixPending] = true;
        if (needs_transcription()) members[kTextPending] = true;
        const bool has_text = mixed_ && !needs_transcription() && !voices_.phrases.empty();
        if (video_ && has_text) members[kTextDue] = true;
        if (video_)
            members.update({{"video_pending", true},
                            {"video_planned", base::path_text(recording_.video_path)},
                            {"video_mode", recording_.target.name()},
                            {"video_separate", recording_.separate}});
        return members;
    }

    // Answers whether that worked; null without a video.
    Json assemble_video(bool text_saved) {
        if (!video_) return {};
        VideoSide::Assembled assembled = video_->assemble();
        Json& members = assembled.members;
        video_problem_ = assembled.problem;
        missing_folder_ = std::move(assembled.missing_folder);
        video_.reset();
        if (!text_saved) members.update(broken_off_members(recording_.key(), true));
        in_editor_ = finish_video_in_history(calls_, recording_.key(), members, *recording_.stopped_at());
        if (!missing_folder_.empty()) calls_.await_folders({missing_folder_});
        return base::json_member(members, "video").is_string();
    }

    Json summary(const Json& video) const {
        Json summary = {{"app", recording_.app.name},
                        {"minutes", std::lround(voices_.duration_sec / 60)},
                        {"lines", voices_.phrases.size()},
                        {"video", video},
                        {"call", recording_.is_call}};
        if (needs_transcription()) summary["queued"] = true;
        if (video_problem_ == base::ErrorKind::full_disk) summary["video_waits"] = true;
        if (video_problem_ == base::ErrorKind::too_large) summary["video_too_large"] = true;
        if (!missing_folder_.empty())
            summary["missing_folder"] = missing_folder_;
        else if (in_editor_)
            summary["in_editor"] = true;
        return summary;
    }

    Calls& calls_;
    Recording& recording_;
    Recorder& recorder_;
    std::unique_ptr<VideoSide> video_;
    diar::CallVoices voices_;
    std::optional<std::string> failure_;  // the sentence for the user
    std::string missing_folder_;
    std::optional<base::ErrorKind> video_problem_;
    bool interrupted_ = false, mixed_ = false, in_editor_ = false, deleted_ = false;
};

}  // namespace

Ending finish(Calls& calls, Recording& recording, Recorder& recorder, std::unique_ptr<VideoSide> video) {
    return Finishing(calls, recording, recorder, std::move(video)).run();
}

void report_failed_start(const Calls& calls, std::string_view what, const base::Error& error) {
    base::log_error("созвон: {} не стартовала: {}", what, error.text);
    if (!calls.is_recording()) platform::notify("Запись не началась", cause_of(error));
}

Json report_failure(Calls& calls, const Recording& recording, const std::string& message) {
    calls.services.emit("call:error", {{"message", message}});
    return {{"app", recording.app.name}, {"call", recording.is_call}, {"error", message}};
}

}  // namespace calls
