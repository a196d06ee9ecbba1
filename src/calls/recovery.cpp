#include <algorithm>

#include "audio_in/wav.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "calls/history.h"
#include "calls/mix.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/pipeline.h"
#include "record_files/record_files.h"

namespace calls {

using base::Json;

namespace {

using pipeline::kTextTried;
constexpr int64_t kTextTries = 3;
constexpr std::chrono::seconds kLookEvery{2};  // for a folder

// Nothing: there are tracks, but they can't be mixed now.
std::optional<float> rebuild_sound(const fs::path& file) {
    base::remove_quietly(audio_in::wav_track_path(file, "mic.clean"));
    auto mixed = audio_in::wav_seconds(file),
         track = audio_in::wav_seconds(audio_in::wav_track_path(file, "mic"));
    if (!track || mixed >= track) return mixed.value_or(0);
    auto seconds = mix_tracks(file, false);
    if (seconds) return *seconds;
    base::log_warn("созвон: дорожки оборванной записи не свелись: {} ({})", seconds.error().text,
                   base::path_text(file));
    return std::nullopt;
}

bool can_transcribe() {
    return models::components_ready(models::kSpeechModel | models::kConverter);
}

// The transcript takes the mark away. A recording that the program may have died of isn't tried at every
// start.
void transcribe(Calls& calls, const Json& record, std::optional<std::string> video = {}) {
    const bool ready = can_transcribe();
    if (!ready && config::is_first_run(config::load())) return;  // the wizard fetches what is missing
    const std::string file = record["file"];
    if (base::json_int(record, kTextTried) >= kTextTries || !base::is_regular_file(file)) return;
    if (ready)
        (void)record_files::modify_history_entry(file, [](Json& stored) {
            stored[kTextTried] = base::json_int(stored, kTextTried) + 1;
            return true;
        });
    CallApp app{base::json_string(record, "call_app", CallApp{}.name), base::json_string(record, "call_exe")};
    queue_transcription(calls, file, app, std::move(video));
}

// However old: a video may have waited for its disk while thousands of dictations were made.
std::vector<Json> unfinished_records() {
    std::vector<Json> records;
    // This writes the index file. Who only dictates opens no list, and each login would read all again.
    const record_files::Entries known =
        record_files::build_history_index(record_files::HistoryLock(), record_files::history_dir());
    for (const record_files::Entry& entry : *known)
        if (auto record = entry.unfinished ? record_files::load_transcript(entry.file) : std::nullopt;
            record && !base::json_string(*record, "file").empty())
            records.push_back(std::move(*record));
    return records;
}

// In which videos are to be.
std::set<fs::path> missing_folders() {
    std::set<fs::path> missing;
    for (const Json& record : unfinished_records()) {
        const fs::path folder = fs::path(base::json_string(record, "video_planned")).parent_path();
        if (!folder.empty() && !base::is_folder_in_reach(folder)) missing.insert(folder);
    }
    return missing;
}

// What isn't there yet is fetched for the first of them.
void transcribe_marked(Calls& calls) {
    for (const Json& record : unfinished_records())
        if (base::json_bool(record, kTextPending) && !base::json_bool(record, "corrected") &&
            !calls.jobs.queue.holds(record["file"]))
            transcribe(calls, record);
}

void recover_interrupted(Calls& calls, const Json& record, const std::string& file) {
    std::optional<std::string> video;
    if (base::json_bool(record, "in_progress") && record.contains("video"))
        video = calls.hooks.recover_interrupted_video(record);
    auto seconds = rebuild_sound(file);
    base::log_warn("созвон: прошлый запуск оборвался на записи — уцелело {:.0f}с ({})", seconds.value_or(0),
                   file);
    const bool has_speech = seconds >= kShortestCall;
    mark_history_finished(calls, file, !seconds, has_speech);
    if (has_speech) transcribe(calls, record, video);
}

}  // namespace

void Calls::recover_recordings() {
    assemble_waiting_videos();
    for (const Json& record : unfinished_records())
        if (!is_ours(record["file"]) &&
            (base::json_bool(record, "in_progress") || base::json_bool(record, kMixPending)))
            recover_interrupted(*this, record, record["file"]);
    await_folders(missing_folders());
    transcribe_marked(*this);
    for (const Json& record : unfinished_records())
        if (!is_ours(record["file"]) && base::json_bool(record, kTextDue)) hand_on(jobs, record["file"]);
}

void Calls::assemble_waiting_videos() {
    std::lock_guard one_at_a_time(assembly_mutex_);
    const Instant begun = services.now();
    // Before the work: a folder that comes back meanwhile may be too late for its video.
    await_folders(missing_folders());
    for (const Json& listed : unfinished_records()) {
        const std::string file = listed["file"];
        if (is_ours(file) && is_active() && !listed.contains("video_error")) continue;  // in work
        // The one before may have taken minutes, in which this one's own recording has finished it.
        const auto record = record_files::load_transcript(base::json_string(listed, record_files::kRecordId));
        if (record && base::json_bool(*record, "video_pending"))
            finish_video_in_history(*this, file, hooks.recover_pending_video(*record), begun);
    }
    await_folders(missing_folders());
}

void Calls::await_folders(std::set<fs::path> folders) {
    std::lock_guard lock(folders_mutex_);
    awaited_folders_.merge(folders);
    if (awaited_folders_.empty() || folder_watch_) return;
    auto thread = base::spawn("kv-video-folder", [this](const base::CancelFlag& stop) {
        while (!stop.wait_for(kLookEvery))
            if (some_folder_is_back()) assemble_waiting_videos();
    });
    if (thread)
        folder_watch_ = std::move(*thread);
    else
        base::log_error("запись экрана: {}", thread.error().text);
}

// Those that are back are awaited no more.
bool Calls::some_folder_is_back() {
    auto awaited = [this] {
        std::lock_guard lock(folders_mutex_);
        return awaited_folders_;
    }();
    std::erase_if(awaited, [](const fs::path& folder) { return !base::is_folder_in_reach(folder); });
    std::lock_guard lock(folders_mutex_);
    for (const fs::path& folder : awaited) awaited_folders_.erase(folder);
    return !awaited.empty();
}

void Calls::transcribe_waiting() {
    if (can_transcribe()) transcribe_marked(*this);
}

}  // namespace calls
