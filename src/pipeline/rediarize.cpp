#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "pipeline/arriving.h"
#include "pipeline/call_speakers.h"
#include "pipeline/events.h"
#include "pipeline/file_match.h"
#include "pipeline/job_record.h"
#include "pipeline/recognise.h"
#include "pipeline/speakers.h"
#include "pipeline/worker.h"
#include "store/store.h"

namespace pipeline {

namespace {

using Count = std::optional<uint32_t>;  // nothing: as many as there are

// The user may tell another number while a disk wakes up or voices are told apart.
Count told_count(const AppState& state, const std::string& file) {
    const int count = state.queue.chosen_speakers(file).value_or(0);
    return count > 0 ? Count(count) : std::nullopt;
}

struct Relabelled {
    Lines lines;
    std::vector<std::string> names;
    std::vector<diar::Embedding> centroids;
    float duration_sec = 0;
};

// Stores the new lines in the newest record of the file; answers the payload of "job:done".
base::Result<base::Json> save(AppState& state, const std::string& file, Relabelled found, Count count) {
    const bool has_given_names =
        keep_names(record_files::load_transcript(file).value_or(base::Json()), found.lines, found.names);
    auto stored =
        store::update_saved_transcript(file, std::nullopt, found.lines, found.names, count.value_or(0),
                                       has_given_names ? store::Author::user : store::Author::program);
    if (!stored) return base::pass(stored);
    state.told_speakers.take(file);  // the record tells it now
    remember_speaker_embeddings(state, file, std::move(found.centroids));
    refresh_copies(state, *stored);
    return base::Json{{"duration_sec", base::json_number(found.duration_sec)},
                      {"utterances", record_files::utterances_json(found.lines)},
                      {"speakers", found.names.size()},
                      {"file", file},
                      {"names", found.names}};
}

// The phrases of a call with their voices. Not when the record has a later transcription of the queue: they
// would bring the old lines back.
std::optional<diar::CallVoices> voices_of_call(const std::string& file) {
    auto call = diar::read_call_voices(file);
    if (!call || std::ranges::all_of(call->phrases, [](const auto& phrase) { return phrase.cl.empty(); }))
        return std::nullopt;
    auto record = record_files::load_transcript(file);
    return record && record->contains("source_stamp") ? std::nullopt : std::move(call);
}

base::Result<base::Json> relabel_call(AppState& state, const std::string& file, diar::CallVoices voices,
                                      Count count) {
    drop_far_side_scraps(voices);
    CallSpeakers speakers = label_speakers(state, config::load(), voices.phrases, count);
    if (count.value_or(0) >= 2 && speakers.names.size() < 2) return base::fail_text(kOneVoice);
    auto done = save(state, file,
                     {call_lines(voices.phrases, speakers.labels), std::move(speakers.names),
                      std::move(speakers.centroids), voices.duration_sec},
                     count);
    if (done) base::log_info("созвон: спикеры пересчитаны мгновенно ({})", file);
    return done;
}

base::Result<diar::FileVoices> hear_voices(AppState& state, const Events& events,
                                           const base::CancelFlag& cancel) {
    auto samples = ffmpeg::decode_f32_16k(present_file(events.key()), cancel);
    if (!samples) return base::pass(samples);
    while (!models::diarization_files()) {  // the record was made without them
        events.stage("models", 0);
        if (auto installed = install_components(state, models::kSpeakerModels); installed && !*installed)
            return base::pass(*installed);
    }
    return find_voices_beside_jobs(state.models, *samples, cancel,
                                   [&](float done) { events.stage("speakers", done); });
}

base::Json text_of(const std::string& file) {
    return base::json_member(record_files::load_transcript(file).value_or(base::Json()), "utterances");
}

// before: the record's lines when the user asked.
base::Result<base::Json> relabel_file(AppState& state, const std::string& file, const Events& events,
                                      Recognised recognised, const base::Json& before,
                                      const base::CancelFlag& cancel) {
    if (!recognised.voices) {  // the words came from the disk
        auto voices = hear_voices(state, events, cancel);
        if (!voices) return base::pass(voices);
        recognised.voices = std::move(*voices);
        state.recognised.put(file, recognised);
    }
    // That takes a while, and a window that was opened meanwhile doesn't know of it.
    if (const base::Json now = text_of(file); now != before) {
        if (!now.is_null()) events.warn("Реплики не пересобраны: пока различались голоса, текст исправили");
        return base::fail_cancelled();
    }
    const Count count = told_count(state, file);
    Speakers speakers =
        tell_speakers_apart(state, config::load(), recognised.words, *recognised.voices, count);
    return save(state, file,
                {std::move(speakers.lines), std::move(speakers.names), std::move(speakers.centroids),
                 recognised.duration_sec},
                count);
}

void relabel_in_background(AppState& state, const std::string& file, const Recognised& recognised,
                           const base::Json& before, JobQueue::Reservation reserved) {
    Events events(state, file);
    events.send("job:start", {{"name", display_name(file)}});
    events.send("job:mode", {{"mode", "speakers"}});
    events.stage("speakers", 0);
    base::BackgroundPause pause;
    if (pause.stopped_any()) events.log("Сжатие на паузе — разбираем голоса");
    base::Result<base::Json> done = base::fail_text(base::kInternalError);
    base::run_guarded("kv-rediarize",
                      [&] { done = relabel_file(state, file, events, recognised, before, *reserved); });
    reserved.reset();  // before the report: the page may act on the record at once
    if (done)
        events.send("job:done", std::move(*done));
    else if (done.error().cancelled())
        events.send("job:cancelled");
    else
        events.send("job:error", {{"message", done.error().text}});
}

}  // namespace

base::Result<bool> rediarize(AppState& state, const std::string& file, std::optional<int64_t> wanted) {
    constexpr const char* kBusy = "файл ещё обрабатывается — переопределить спикеров можно после окончания";
    std::error_code unknown;
    // Two runs on one file would overwrite each other.
    auto reserved = state.queue.reserve(file);
    if (!reserved) return base::fail("{}", kBusy);
    state.queue.choose_speakers(file, base::saturate<int>(static_cast<double>(wanted.value_or(0))));
    const base::Json before = text_of(file);  // the user may go on correcting it meanwhile
    for (std::chrono::seconds patience{1}; !base::disk_answers(file, patience); ++patience) {
        if (reserved->is_set()) return Events(state, file).send("job:cancelled"), false;
        if (patience == base::kToComeBack) return base::fail("диск с исходным файлом не отвечает");
    }
    if (!fs::exists(present_file(file), unknown)) return base::fail_text(why_source_is_gone(file));
    if (text_of(file) != before)
        return base::fail("пока диск просыпался, текст исправили — попробуйте ещё раз");
    const Count count = told_count(state, file);

    if (auto call = voices_of_call(file); call && !(count.value_or(0) >= 2 && is_one_room(call->phrases))) {
        auto done = relabel_call(state, file, std::move(*call), count);
        if (!done) return base::pass(done);
        reserved.reset();
        Events(state, file).send("job:done", std::move(*done));
        return false;
    }
    if (is_being_written(file).value_or(false))
        return base::fail("файл ещё записывается — попробуйте чуть позже");
    // The words would get the voices of another recording, or that one's record would lose its corrections.
    const std::string record = record_files::record_id(file);
    if (auto apart = find_own_record(state, file); !apart) return base::pass(apart);
    // Without a record it was deleted, unless its first text couldn't be saved.
    const bool is_unsaved = record.empty() && state.unsaved.get(file);
    if (reserved->is_set() || !(is_unsaved || record_files::is_there(record)))
        return Events(state, file).send("job:cancelled"), false;
    if (record_files::record_id(file) != record) return base::fail_text(why_source_is_gone(file));
    auto recognised = is_unsaved ? nullptr : known_words(state, file);
    if (!recognised) {
        reserved.reset();
        state.held.take(file);  // whether its text may go, and be sent anew, is another question
        auto queued = regenerate(state, file, true, is_unsaved ? "transcribe" : "speakers");
        if (!queued) return base::pass(queued);
        return true;
    }
    auto started = base::spawn_detached(
        "kv-rediarize", [&state, file, recognised, before, reserved = std::move(reserved)]() mutable {
            relabel_in_background(state, file, *recognised, before, std::move(reserved));
        });
    if (!started) return base::pass(started);
    return false;
}

}  // namespace pipeline
