#include "calls/history.h"

#include "audio_in/wav.h"
#include "base/log.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/call_speakers.h"
#include "pipeline/job_record.h"
#include "platform/desktop.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace calls {

using base::Json;

namespace {

Json empty_record(const Recording& recording) {
    return {{"kind", "call"},         {"call_app", recording.app.name}, {"call_exe", recording.app.id},
            {"key", recording.key()}, {"file", recording.key()},        {"duration_sec", 0.0},
            {"speakers", 0},          {"utterances", Json::array()},    {"names", Json::array()},
            {"in_progress", true},    {"created_at", recording.begun}};
}

Json markdown_copy(const Json& settings, const sinks::Transcript& text) {
    auto file = sinks::save_transcript_md_default(text, sinks::naming_of_copies(settings));
    if (file) return base::path_text(*file);
    base::log_warn("созвон: markdown не сохранён: {}", file.error().text);
    return {};
}

bool opens_editor(const Calls& calls, Instant stopped) {
    if (!recording_prefs(config::load()).open_editor) return false;
    // It would cover what is being filmed by now, or is about to be, or take the keyboard from what is
    // written.
    return !calls.is_recording() && !calls.hooks.about_to_film() && !calls.services.writes_elsewhere(stopped);
}

bool present_video(Calls& calls, const std::string& key, const std::string& video, bool one_file,
                   Instant stopped) {
    if (one_file) calls.services.emit("video:one_file_ready", {{"key", key}, {"path", video}});
    if (one_file || !opens_editor(calls, stopped)) return false;
    calls.request_editor(key);
    shell::show_main_window("редактор после записи");
    calls.services.emit("video:open_editor", {{"key", key}});
    return true;
}

// The pages hear of the change even when the disk doesn't take it: else the row would go on recording until
// the next start mends its record. Nothing: the record has been deleted.
base::Result<std::optional<Json>> change_record(Calls& calls, const std::string& key,
                                                const std::function<void(Json&)>& change) {
    Json changed;
    auto written = record_files::modify_history_entry(key, [&](Json& stored) {
        change(stored);
        changed = stored;
        return true;
    });
    if (changed.is_object()) calls.services.emit("history:added", std::move(changed));
    return written;
}

}  // namespace

base::Result<Json> write_unfinished_record(const Recording& recording) {
    Json record = empty_record(recording);
    if (recording.has_video())
        record.update({{"video_mode", recording.target.name()},
                       {"video_call", recording.is_call},
                       {"video", base::path_text(recording.video_path)},
                       {"video_separate", recording.separate}});
    return record_files::upsert_history_entry(std::move(record));
}

base::Result<std::optional<sinks::Transcript>> write_outputs(Calls& calls, const Recording& recording,
                                                             const diar::CallVoices& voices,
                                                             const Json& extras) {
    Json settings = config::load();
    auto speakers = pipeline::label_speakers(calls.jobs, settings, voices.phrases, std::nullopt);
    pipeline::remember_speaker_embeddings(calls.jobs, recording.key(), std::move(speakers.centroids));
    auto text =
        sinks::transcript_of(recording.audio_path, pipeline::call_lines(voices.phrases, speakers.labels),
                             speakers.names, voices.duration_sec);

    Json record = empty_record(recording);
    record.update({{"duration_sec", base::json_number(voices.duration_sec)},
                   {"utterances", record_files::utterances_json(text.lines)},
                   {"speakers", text.names.size()},
                   {"names", text.names},
                   {"app_md", markdown_copy(settings, text)},
                   {"in_progress", false},
                   {"interrupted", false},
                   {"model", models::active_asr_repo()},
                   {"lang", settings.value("language", Json("auto"))}});
    record.update(extras);
    const std::string copy = base::json_string(record, "app_md");
    auto stored = record_files::replace_history_entry(std::move(record));
    if (!stored || !*stored) record_files::take_back_copy(copy);
    if (!stored) return base::pass(stored);
    if (!*stored) return std::nullopt;
    calls.services.emit("history:added", std::move(**stored));
    return text;
}

Json broken_off_members(const std::string& key, bool mix_pending, bool text_pending) {
    return {{"in_progress", false},
            {"interrupted", true},
            {"duration_sec", base::json_number(audio_in::wav_seconds(key).value_or(0))},
            {kMixPending, mix_pending ? Json(true) : Json()},
            {kTextPending, text_pending ? Json(true) : Json()}};
}

void mark_history_finished(Calls& calls, const std::string& key, bool mix_pending, bool text_pending) {
    const Json members = broken_off_members(key, mix_pending, text_pending);
    auto record = change_record(calls, key, [&](Json& stored) { stored.merge_patch(members); });
    if (record) return;
    base::log_error("оборванный созвон не отмечен: {}", record.error().text);
    calls.services.emit("history:error",
                        {{"message", "Не удалось обновить историю созвона: " + record.error().text}});
}

bool finish_video_in_history(Calls& calls, const std::string& key, const Json& members, Instant stopped) {
    auto record = change_record(calls, key, [&](Json& stored) {
        stored.erase("video_pending");
        stored.erase("video_planned");
        if (!members.is_object()) return;
        for (const auto& [name, value] : members.items()) {
            stored.erase(name);
            if (!value.is_null()) stored[name] = value;
        }
    });
    if (!record) base::log_warn("запись экрана: ролик не доложен в Историю: {}", record.error().text);
    if (record && !*record) base::log_info("запись экрана: строку удалили, пока собирался ролик");
    if (!record || !*record) return false;
    std::string video = base::json_string(**record, "video");
    return base::is_regular_file(video) &&
           present_video(calls, key, video, base::json_bool(members, "video_one_file"), stopped);
}

// As it is by now: while the film was made, the user may have corrected it.
void hand_on(const pipeline::AppState& jobs, const std::string& key) {
    (void)record_files::modify_history_entry(key, [](Json& stored) { return stored.erase(kTextDue) > 0; });
    jobs.text_ready(key);
    for (const sinks::Message& message : sinks::deliver([&] { return pipeline::present_text(key); })) {
        base::log_info("созвон: {}", message.text);
        // After a call the window is seldom open.
        if (message.is_failure) platform::notify("Расшифровка записи", message.text);
    }
}

void queue_transcription(Calls& calls, const std::string& key, const CallApp& app,
                         std::optional<std::string> video) {
    calls.jobs.call_files.put(key, {app.name, app.id, std::move(video)});
    pipeline::enqueue_job(calls.jobs, key, "transcribe", "оборванный созвон");
}

}  // namespace calls
