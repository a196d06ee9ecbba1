#include "pipeline/job.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/sound.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "pipeline/call_speakers.h"
#include "pipeline/compress.h"
#include "pipeline/file_match.h"
#include "pipeline/job_record.h"
#include "pipeline/recognise.h"
#include "pipeline/speakers.h"
#include "record_files/record_files.h"
#include "sinks/sinks.h"

namespace pipeline {

namespace {

constexpr const char* kNoSound = "в файле нет звука — расшифровывать нечего";

std::optional<int> height_in(std::string_view action) {
    constexpr std::string_view kCompress = "compress_";
    if (!action.starts_with(kCompress)) return std::nullopt;
    std::string_view number = action.substr(kCompress.size());
    if (number.starts_with('+')) number.remove_prefix(1);
    return base::parse_int<int>(number);
}

bool is_call(const base::Json& record) {
    return base::json_string(record, "kind") == "call";
}

bool has_text(const base::Json& record) {
    return !base::json_member(record, "utterances").empty();
}

// Half a backup, say, or a damaged disk.
bool lacks_sound(const base::Json& call, float seconds) {
    return std::ranges::any_of(lines_in(call).value_or(Lines()),
                               [&](const auto& line) { return line.start > seconds + 2; });
}

bool is_same_work(const NewTranscript& a, const NewTranscript& b) {
    const auto is_same = [&](const char* member) {
        return base::json_member(a.source, member) == base::json_member(b.source, member);
    };
    return is_same("source_stamp") && is_same("source_digest") && a.choice.repo == b.choice.repo &&
           a.choice.language == b.choice.language;
}

// One file on its way; the steps in their order.
class Job {
public:
    Job(AppState& state, const QueuedJob& queued, const Plan& plan, const base::CancelFlag& cancel)
        : state_(state),
          queued_(queued),
          plan_(plan),
          cancel_(cancel),
          events_(state, queued.path),
          settings_(settings_for(queued)) {}

    JobResult run() {
        if (auto worked = work(); !worked) return failure(worked.error());
        // The user may have edited the text while the video was compressed, or deleted the record.
        auto now = record_files::load_transcript(queued_.path);
        return now ? JobResult{JobEnd::done, done_payload(*now)} : JobResult{JobEnd::deleted};
    }

private:
    base::Result<> work() {
        if (auto found = find_record(); !found) return base::pass(found);
        events_.send("job:start", {{"name", display_name(queued_.path)}});
        if (auto usable = look_at_file(); !usable) return base::pass(usable);
        events_.send("job:mode", {{"mode", mode_of(plan_)}});
        if (plan_.recognise)
            if (auto saved = transcribe(); !saved) return base::pass(saved);
        if (cancel_.is_set()) return base::fail_cancelled();
        if (was_deleted()) return stop(JobEnd::deleted);
        return plan_.compress ? make_smaller() : base::Result<>();
    }

    std::unexpected<base::Error> stop(JobEnd why) {
        stopped_ = why;
        return base::fail_cancelled();
    }

    JobResult failure(const base::Error& error) const {
        if (error.cancelled()) return {stopped_};
        const bool may_pass = error.full_disk() || error.no_answer() ||
                              !base::is_regular_file(queued_.path) || state_.unsaved.get(queued_.path);
        return {may_pass ? JobEnd::may_pass : JobEnd::failed, {}, error.text};
    }

    // It would replace what the user has corrected, and he hasn't agreed to that.
    bool needs_answer() const {
        return plan_.recognise && is_corrected(state_, queued_.path) &&
               (queued_.may_replace != text_mark(queued_.path) || state_.unsaved_edits.get(queued_.path));
    }

    base::Result<> find_record() {
        if (auto found = find_own_record(state_, queued_.path); !found) return base::pass(found);
        std::string record = record_files::record_id(queued_.path);
        if (was_deleted()) return stop(JobEnd::deleted);
        if (needs_answer()) return stop(JobEnd::asks_first);
        record_ = std::move(record);
        return {};
    }

    // Leaves of the plan what the file has sound and pictures for. One that is only transcribed isn't looked
    // into first: without sound the converter stops at once.
    base::Result<> look_at_file() {
        auto stamp = base::file_stamp(queued_.path);
        if (!stamp) return base::fail(kSourceGone);
        source_ = source_members(queued_.path, *stamp);
        auto streams = plan_.compress ? ffmpeg::find_streams(queued_.path) : std::nullopt;
        if (!streams) return {};  // the converter will say what is wrong
        bool only_compress = !plan_.recognise;
        plan_.recognise = plan_.recognise && streams->sound;
        // A smaller copy that is to be transcribed is small enough.
        plan_.compress = streams->picture && !(plan_.recognise && is_smaller_copy());
        if (plan_.compress || plan_.recognise) return {};
        return only_compress ? base::fail("в файле нет видео — сжимать нечего") : base::fail(kNoSound);
    }

    bool is_smaller_copy() const {
        const auto record = record_files::load_transcript(queued_.path);
        return record && base::json_string(*record, "compressed") == queued_.path;
    }

    asr::ModelChoice model_choice() const {
        asr::ModelChoice choice = asr::current_model_choice();
        choice.language = base::json_string(settings_, "language", "auto");
        return choice;
    }

    base::Result<> transcribe() {
        NewTranscript transcript{.source = source_, .choice = model_choice()};
        const base::Json stored = record_files::load_transcript(queued_.path).value_or(base::Json());
        if (auto got = get_text(transcript, stored); !got) return got;
        if (needs_answer()) {  // it was corrected meanwhile
            if (!keeps_text_) state_.unsaved.put(queued_.path, std::move(transcript));
            return stop(JobEnd::asks_first);
        }
        complete(transcript, stored);
        tell(transcript);
        auto record = save_transcript(state_, events_, settings_, transcript);
        if (!record) {
            if (record.error().cancelled()) return stop(JobEnd::deleted);
            state_.unsaved.put(queued_.path, std::move(transcript));
            return base::pass(record);
        }
        hand_on(base::json_string(*record, record_files::kRecordId), transcript);
        if (transcript.call && !transcript.call->lost.empty())
            return base::fail("часть разговора не распозналась — попробуйте расшифровать её ещё раз");
        return {};
    }

    // What was there is replaced only by a whole text.
    base::Result<> get_text(NewTranscript& transcript, const base::Json& stored) {
        if (auto kept = state_.unsaved.take(queued_.path); kept && is_same_work(*kept, transcript))
            transcript = *kept;
        else if (auto heard = listen(transcript, stored); !heard)
            return heard;
        if (cancel_.is_set()) return base::fail_cancelled();
        if (was_deleted()) return stop(JobEnd::deleted);
        if (transcript.lines.empty() && has_text(stored))
            return base::fail("речь не распознана, прежний текст остался");
        if (is_call(stored) && lacks_sound(stored, transcript.duration_sec))
            return base::fail("от записи уцелело только начало, прежний текст остался");
        return {};
    }

    void complete(NewTranscript& transcript, const base::Json& stored) const {
        // Only the question about corrections tells that the names go, too.
        if (!plan_.pass_on || !record_files::is_corrected(stored))
            transcript.is_corrected = keep_names(stored, transcript.lines, transcript.names);
        transcript.is_corrected |= keeps_text_ && record_files::is_corrected(stored);
        // A recording stays on its day, however often it is transcribed.
        transcript.created_at =
            static_cast<uint64_t>(base::json_int(stored, "created_at", base::unix_seconds()));
        transcript.elapsed_sec = static_cast<float>(base::steady_millis() - started_) / 1000;
        transcript.batch = queued_.batch;
        transcript.is_first = record_.empty();
    }

    void tell(const NewTranscript& transcript) const {
        if (transcript.lines.empty()) return events_.log("Речь не распознана — сохраняю запись без реплик");
        events_.send("job:speakers", {{"created_at", transcript.created_at},
                                      {"utterances", record_files::utterances_json(transcript.lines)},
                                      {"names", transcript.names},
                                      {"duration_sec", base::json_number(transcript.duration_sec)}});
    }

    // What follows once the text is saved. Should the program end now, the next start does only the rest.
    void hand_on(const std::string& record, const NewTranscript& transcript) {
        state_.delivers = true;
        const base::ScopeGuard delivered([&] { state_.delivers = false; });
        state_.queue.set_rest(
            plan_.compress ? std::optional(fmt::format("compress_{}", plan_.height)) : std::nullopt,
            transcript.speakers);
        state_.unfinished.save(state_.queue);
        keep_words(record);
        remember_speaker_embeddings(state_, queued_.path, transcript.centroids);
        if (plan_.pass_on && !transcript.lines.empty() && !cancel_.is_set()) deliver(record);
        for (const sinks::Message& remark : remarks_) events_.tell(remark);
    }

    // For the next start. They would outlive a record that has been deleted by now.
    void keep_words(const std::string& record) const {
        const auto recognised = state_.recognised.get(queued_.path);
        const record_files::HistoryLock lock;
        if (recognised && record_files::is_there(record)) write_words(queued_.path, *recognised);
    }

    void deliver(const std::string& record) {
        for (const sinks::Message& message : sinks::deliver([&] { return present_text(record); }, cancel_)) {
            base::log_info("задача: {}", message.text);  // there may be no page to tell
            events_.tell(message);
        }
    }

    // One of which only some phrases weren't recognised keeps its lines.
    std::optional<diar::CallVoices> call_to_hear(const base::Json& stored) const {
        auto call =
            base::json_bool(stored, kTextPending) ? diar::read_call_voices(queued_.path) : std::nullopt;
        if (call) return call;
        events_.stage("audio", 0);
        call = state_.call_tracks.find_phrases(queued_.path, cancel_);
        if (call && fixed_count(stored).value_or(0) >= 2 && is_one_room(call->lost)) return std::nullopt;
        return call;
    }

    base::Result<> hear_call(NewTranscript& transcript, diar::CallVoices call, const base::Json& stored) {
        PipelineSlot::Lock lock;
        auto pipeline = take_models(lock);
        if (!pipeline) return base::pass(pipeline);
        auto hear = [&](std::vector<float> phrase, const auto& speaker) {
            return (*pipeline)->engine->transcribe(phrase, cancel_, speaker.get());
        };
        events_.stage("asr", 0);
        WordReporter reporter(events_);
        asr::Segments lines;
        for (const diar::CallPhrase& phrase : call.phrases)
            lines.push_back({phrase.text, phrase.start, phrase.end});
        auto tell = [&](const base::Json& line) {
            const asr::AsrSegment next{line["text"], line["at"], line["end"]};
            lines.insert(std::ranges::upper_bound(lines, next.start, {}, &asr::AsrSegment::start), next);
            reporter.report(lines, std::min(next.end / call.duration_sec, 1.0f));
        };
        state_.call_tracks.hear_lost(queued_.path, call, hear, tell);
        if (cancel_.is_set()) return base::fail_cancelled();
        if (call.phrases.empty() && !call.lost.empty())
            return base::fail("речь не распозналась — попробуйте ещё раз");

        transcript.speakers = state_.queue.chosen_speakers(queued_.path);
        CallSpeakers speakers = label_speakers(state_, settings_, call.phrases, fixed_count(stored));
        transcript.lines = call_lines(call.phrases, speakers.labels);
        transcript.names = std::move(speakers.names);
        transcript.centroids = std::move(speakers.centroids);
        transcript.duration_sec = call.duration_sec;
        transcript.model = (*pipeline)->choice.repo;
        transcript.call = std::move(call);
        return {};
    }

    // Who deletes a record while its file is transcribed anew doesn't want it back.
    bool was_deleted() const { return !record_.empty() && !record_files::is_there(record_); }

    // A video without sound becomes a record all the same: it can be edited.
    base::Result<Recognised> without_samples(std::string reason) const {
        if (!base::is_regular_file(queued_.path)) return base::fail(kSourceGone);
        auto streams = ffmpeg::find_streams(queued_.path);
        if (!streams || streams->sound) return base::fail_text(std::move(reason));
        if (!streams->picture) return base::fail(kNoSound);
        const auto video = ffmpeg::probe_media(queued_.path);
        const float seconds = video ? static_cast<float>(video->duration_ms) / 1000 : 0;
        return Recognised{.words = {}, .duration_sec = seconds, .voices = {}};
    }

    base::Result<> listen(NewTranscript& transcript, const base::Json& stored) {
        if (is_call(stored))
            if (auto call = call_to_hear(stored)) return hear_call(transcript, std::move(*call), stored);
        auto recognised = hear(transcript, stored);
        if (!recognised) return base::pass(recognised);
        Speakers speakers;
        transcript.speakers = state_.queue.chosen_speakers(queued_.path);
        auto count = fixed_count(stored, config::get_num(settings_, "diarization.num_speakers"));
        if (count.value_or(0) >= 2 && is_call(stored) && recognised->voices && has_one_voice(*recognised)) {
            if (!plan_.pass_on && has_text(stored))
                return base::fail_text(kOneVoice);  // no other was asked for
            remarks_.push_back({kOneVoice, true});
            count.reset();
        }
        if (recognised->voices)
            speakers = tell_speakers_apart(state_, settings_, recognised->words, *recognised->voices, count);
        else
            speakers.lines = lines_of(recognised->words, {});
        transcript.lines = std::move(speakers.lines);
        transcript.names = std::move(speakers.names);
        transcript.centroids = std::move(speakers.centroids);
        transcript.duration_sec = recognised->duration_sec;
        state_.recognised.put(queued_.path, std::move(*recognised));
        return {};
    }

    bool has_one_voice(const Recognised& recognised) const {
        const auto found = diar::diarize_phrases(recognised.voices->voices, {}, speaker_cut(settings_));
        return found.centroids.size() < 2;
    }

    // Who asks only for the speakers doesn't want the text of another model, or one heard in another
    // language.
    std::optional<Recognition> text_to_keep(const base::Json& stored) {
        const std::string model = base::json_string(stored, "model"),
                          language = base::json_string(stored, "lang", "auto");
        const bool would_be_same = model == asr::current_model_choice().repo &&
                                   language == base::json_string(settings_, "language", "auto");
        const auto lines = lines_in(stored);
        if (plan_.pass_on || is_call(stored) || model.empty() || would_be_same || !lines || lines->empty())
            return std::nullopt;
        keeps_text_ = true;
        settings_["language"] = language;  // the record goes on telling it
        return Recognition{words_of(*lines), model, base::json_string(stored, "language")};
    }

    // From sound to words and voices. Neither the samples nor the models are held any longer than that.
    base::Result<Recognised> hear(NewTranscript& transcript, const base::Json& stored) {
        events_.stage("audio", 0);
        const ffmpeg::SoundTracks tracks = ffmpeg::find_sound_tracks(queued_.path, cancel_);
        // Beside the decoding: what both read comes from the disk only once.
        auto digest = base::Worker<std::string>::start("kv-digest", [file = queued_.path, cancel = cancel_] {
            return ffmpeg::sound_digest(file, cancel);
        });
        auto samples = ffmpeg::decode_f32_16k(queued_.path, tracks, cancel_);
        if (!samples)
            return samples.error().cancelled() ? base::pass(samples) : without_samples(samples.error().text);
        events_.stage("audio", 1);
        note_missing_sound(static_cast<double>(samples->size()) / base::kSpeechRate, tracks);
        if (tracks.left_out)
            remarks_.push_back({fmt::format("В «{}» несколько звуковых дорожек: расшифрована только основная",
                                            display_name(queued_.path))});

        transcript.source["source_sound"] = digest ? digest->take().value_or("") : "";
        check_source(transcript.source, queued_.path);
        PipelineSlot::Lock lock;
        auto pipeline = take_models(lock);
        if (!pipeline) return base::pass(pipeline);
        auto kept = text_to_keep(stored);
        auto text = kept ? base::Result<Recognition>(std::move(*kept))
                         : recognise(**pipeline, *samples, events_, cancel_);
        if (!text) return base::pass(text);
        transcript.model = std::move(text->model);
        transcript.language = std::move(text->language);
        Recognised recognised{.words = std::move(text->words),
                              .duration_sec = static_cast<float>(samples->size()) / base::kSpeechRate,
                              .voices = {}};
        if (!plan_.separate || recognised.words.empty()) return recognised;
        auto voices = hear_voices(**pipeline, *samples);
        if (voices)
            recognised.voices = std::move(*voices);
        else if (voices.error().cancelled())
            return base::pass(voices);
        else if (has_speakers(stored))
            return base::fail("голоса не разделены, прежний текст остался: {}", voices.error().text);
        else
            note_lost_voices(voices.error().text);
        return recognised;
    }

    // They are the job's as long as it has the lock. A speakers' re-run may hold them for minutes.
    base::Result<LoadedPipeline*> take_models(PipelineSlot::Lock& lock) {
        while (!(lock = state_.models.try_lock()))
            if (cancel_.wait_for(std::chrono::milliseconds(50))) return base::fail_cancelled();
        auto pipeline = loaded_pipeline(state_.models.loaded(lock), model_choice(), events_);
        if (pipeline && cancel_.is_set()) return base::fail_cancelled();
        return pipeline;
    }

    base::Result<diar::FileVoices> hear_voices(LoadedPipeline& pipeline, const std::vector<float>& samples) {
        events_.stage("speakers", 0);
        auto models = loaded_speaker_models(pipeline);
        if (!models) return base::pass(models);
        return diar::find_voices(**models, samples, cancel_,
                                 [&](float done) { events_.stage("speakers", done); });
    }

    // The converter gives what there is of a cut-off file and calls that a success.
    void note_missing_sound(double seconds, const ffmpeg::SoundTracks& tracks) {
        if (!tracks.breaks_off_at(seconds) || ffmpeg::ends_in_silence(queued_.path, tracks)) return;
        auto clock = [](double time) {
            const auto whole = base::saturate<int64_t>(std::round(time));
            return fmt::format("{}:{:02}", whole / 60, whole % 60);
        };
        const std::string trouble = fmt::format("оборван или повреждён: расшифровано только {} из {}",
                                                clock(seconds), clock(*tracks.promised_seconds));
        base::log_warn("задача: {} {}", queued_.path, trouble);
        remarks_.push_back({fmt::format("«{}» {}", display_name(queued_.path), trouble), true});
    }

    // They cost the speakers, not the transcript.
    void note_lost_voices(const std::string& reason) {
        base::log_warn("голоса не разделены: {}", reason);
        remarks_.push_back({fmt::format("Голоса не разделены: {}", reason), true});
    }

    // What the user asked for this run or its record, else the given number.
    std::optional<uint32_t> fixed_count(const base::Json& stored, double otherwise = 0) const {
        const auto chosen = state_.queue.chosen_speakers(queued_.path);
        int64_t count = chosen ? *chosen : base::json_int(stored, "num_speakers");
        if (count < 1) count = base::saturate<int64_t>(otherwise);
        return count >= 1 ? std::optional(static_cast<uint32_t>(std::min<int64_t>(count, 32))) : std::nullopt;
    }

    base::Result<> make_smaller() {
        auto copy = compress(queued_.path, plan_.height, settings_, events_, cancel_);
        if (copy && was_deleted()) return {};
        if (copy) {
            auto noted = note_compression(events_, settings_, *copy, !plan_.recognise);
            if (noted) return {};
            const std::string message =
                fmt::format("Видео сжато, но история не сохранилась: {}", noted.error().text);
            if (!plan_.recognise) return base::fail_text(message);
            events_.warn(message);
            return {};
        }
        if (copy.error().cancelled() || !plan_.recognise) return base::pass(copy);
        std::string_view reason = copy.error().text;
        if (reason.starts_with(kNotCompressed)) reason.remove_prefix(kNotCompressed.size());
        events_.warn(fmt::format("Сжатие не удалось: {}", reason));
        return {};
    }

    AppState& state_;
    const QueuedJob& queued_;
    Plan plan_;
    base::CancelFlag cancel_;
    Events events_;
    base::Json settings_;
    std::string record_ = record_files::record_id(queued_.path);  // "" at the first time
    bool keeps_text_ = false;
    JobEnd stopped_ = JobEnd::called_off;  // why it went no further, when that is no failure
    std::vector<sinks::Message> remarks_;  // told last: the deliveries' notices would push them out of sight
    int64_t started_ = base::steady_millis();
    base::Json source_;  // before it was read: by its end the file may have another name
};

}  // namespace

Plan plan_of(const std::optional<std::string>& action, const base::Json& settings) {
    Plan plan;
    std::string wanted = action.value_or("");
    auto height = height_in(wanted);
    const bool with_speakers = wanted == "speakers";
    if (height || with_speakers || wanted == "both" || wanted == "transcribe") {
        plan.recognise = !height;
        plan.compress = height || wanted == "both";
    } else {
        plan.compress = config::is_on(settings, "switches.compression");
        plan.recognise = config::is_on(settings, "switches.transcription", true) || !plan.compress;
    }
    plan.separate =
        plan.recognise && (with_speakers || config::is_on(settings, "switches.diarization", true));
    // Who has the speakers told apart anew asks for no more than that, also where it takes the whole way.
    plan.pass_on = plan.recognise && !with_speakers;
    plan.height = height ? usable_height(*height) : compression_height(settings);
    return plan;
}

base::Json settings_for(const QueuedJob& job) {
    base::Json settings = config::load();
    if (!job.chosen.language.empty()) config::set(settings, "language", job.chosen.language);
    if (job.chosen.height > 0) config::set(settings, "compression.height", job.chosen.height);
    return settings;
}

std::string switched_action(const base::Json& settings) {
    const Plan plan = plan_of({}, settings);
    if (!plan.compress) return "transcribe";
    return plan.recognise ? "both" : fmt::format("compress_{}", plan.height);
}

const char* mode_of(const Plan& plan) {
    if (plan.compress) return plan.recognise ? "both" : "compress";
    return plan.pass_on ? "transcribe" : "speakers";
}

models::ComponentMask components_for(const Plan& plan) {
    return models::kConverter | (plan.recognise ? models::kSpeechModel : 0) |
           (plan.separate ? models::kSpeakerModels : 0);
}

JobResult run_job(AppState& state, const QueuedJob& job, const Plan& plan, const base::CancelFlag& cancel) {
    return Job(state, job, plan, cancel).run();
}

}  // namespace pipeline
