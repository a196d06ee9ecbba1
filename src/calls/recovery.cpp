#include "audio_in/wav.h"
#include "base/disk.h"
#include "base/log.h"
#include "calls/history.h"
#include "calls/mix.h"
#include "config/config.h"
#include "store/store.h"

namespace calls {

using base::Json;

namespace {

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

void recover_interrupted(Calls& calls, const Json& record, const std::string& file) {
    std::optional<std::string> video;
    if (base::json_bool(record, "in_progress") && record.contains("video") &&
        calls.hooks.recover_interrupted_video)
        video = calls.hooks.recover_interrupted_video(record);
    auto seconds = rebuild_sound(file);
    base::log_warn("созвон: прошлый запуск оборвался на записи — уцелело {:.0f}с ({})", seconds.value_or(0),
                   file);
    const bool queued = seconds >= kShortestCall && !config::is_first_run(config::load());
    // The transcript takes the mark away. Should this run end before it, the next one tries again, once.
    mark_history_finished(calls, file, !seconds || (queued && base::json_bool(record, "in_progress")));
    if (!queued) return;
    CallApp app{base::json_string(record, "call_app", CallApp{}.name), base::json_string(record, "call_exe")};
    queue_transcription(calls, file, app, video);
}

}  // namespace

void Calls::recover_recordings() {
    std::vector<Json> pending, interrupted;
    for (Json& record : base::parse_json(store::history_list()).value_or(Json::array())) {
        std::string file = base::json_string(record, "file");
        if (file.empty() || is_ours(file)) continue;
        if (base::json_bool(record, "video_pending")) pending.push_back(record);
        if (base::json_bool(record, "in_progress") || base::json_bool(record, kMixPending))
            interrupted.push_back(std::move(record));
    }
    if (hooks.recover_pending_video)
        for (const Json& record : pending)
            finish_video_in_history(*this, record["file"], hooks.recover_pending_video(record));
    for (const Json& record : interrupted) recover_interrupted(*this, record, record["file"]);
}

}  // namespace calls
