#include "pipeline/recognise.h"

#include <algorithm>

#include "asr_load/asr_load.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/sound.h"
#include "base/time.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/job_record.h"
#include "record_files/record_files.h"

namespace pipeline {

namespace {

std::filesystem::path heard_file() {
    return config::data_dir() / "heard.json";
}

// What is known of a recording before its last part is heard.
struct Heard {
    std::string work;  // tells the sound and the model; "": nothing is kept
    asr::Segments words{};
    size_t end = 0;  // in samples
};

Heard heard_before(std::span<const float> samples, const asr::ModelChoice& choice) {
    const std::string_view bytes(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
    Heard heard{.work = fmt::format("{} {} {:x}", choice.repo, choice.language, base::siphash13(bytes))};
    const base::Json kept = record_files::read_json_or_none(heard_file()).value_or(base::Json());
    if (base::json_string(kept, "work") != heard.work) return heard;
    heard.words = words_in(base::json_member(kept, "words"));
    heard.end = std::min(static_cast<size_t>(base::json_int(kept, "end")), samples.size());
    return heard;
}

void keep(const Heard& heard) {
    const base::Json kept = {{"work", heard.work}, {"end", heard.end}, {"words", words_json(heard.words)}};
    if (auto written = base::write_atomic(heard_file(), base::json_text(kept)); !written)
        base::log_warn("услышанное не записано: {}", written.error().text);
}

base::Result<asr::Segments> recognise_with(asr::AsrEngine& engine, std::span<const float> samples,
                                           const Events& events, const base::CancelFlag& cancel,
                                           const Heard& before, const std::string& note = {}) {
    constexpr size_t kKeptEvery = size_t{300} * base::kSpeechRate;
    events.stage("asr", 0, note);
    WordReporter reporter(events);
    const auto rest = samples.subspan(before.end);
    const auto joined = [&](const asr::Segments& found) {
        const float start = static_cast<float>(before.end) / base::kSpeechRate;
        asr::Segments words = before.words;
        for (const asr::AsrSegment& word : found)
            words.push_back({word.text, start + word.start, start + word.end});
        return words;
    };
    if (before.end > 0)
        reporter.send(before.words, static_cast<float>(before.end) / static_cast<float>(samples.size()));
    size_t kept = before.end;
    auto words = engine.transcribe_with_progress(
        rest,
        [&](const asr::Segments& so_far, float done) {
            if (done >= 1 || cancel.is_set()) return !cancel.is_set();
            const size_t end =
                before.end + static_cast<size_t>(double{done} * static_cast<double>(rest.size()));
            const Heard now{before.work, joined(so_far), end};
            reporter.report(now.words, static_cast<float>(end) / static_cast<float>(samples.size()));
            if (!now.work.empty() && end >= kept + kKeptEvery) {
                keep(now);
                kept = end;
            }
            return true;
        },
        cancel);
    if (!words) return words;
    words = joined(*words);
    reporter.send(*words, 1);
    return words;
}

bool speaks_two_languages(const std::string& repo) {
    auto kind = models::model_kind(repo);
    return kind == models::ModelKind::gigaam_ctc || kind == models::ModelKind::gigaam_rnnt;
}

// The text of a model that knows more languages; nothing when there is none or it hears nothing.
base::Result<std::optional<Recognition>> second_pass(const asr::ModelChoice& choice,
                                                     std::span<const float> samples, const Events& events,
                                                     const base::CancelFlag& cancel) {
    const auto known = models::speech_models_by_rank();
    auto model = std::ranges::find_if(known, [](const models::SpeechModel& one) {
        return !speaks_two_languages(one.id) && models::is_model_installed(one.id);
    });
    if (model == known.end()) return std::nullopt;
    const std::string repo = models::qualify_whisper_repo(model->id);
    auto engine = asr_load::load_engine(repo, choice.language, choice.accelerate);
    if (!engine) {
        base::log_warn("модель для другого языка не загрузилась: {}", engine.error().text);
        return std::nullopt;
    }
    auto words = recognise_with(**engine, samples, events, cancel, {},
                                fmt::format("Другой язык — распознаём моделью {}", repo));
    if (!words) return base::pass(words);
    if (words->empty()) return std::nullopt;
    return Recognition{std::move(*words), repo, ""};
}

}  // namespace

void forget_heard() {
    base::remove_quietly(heard_file());
}

void WordReporter::report(const asr::Segments& words, float done) {
    const int64_t pause = std::max<int64_t>(500, static_cast<int64_t>(words.size() / 10));
    if (base::steady_millis() - sent_at_ >= pause) send(words, done);
}

void WordReporter::send(const asr::Segments& words, float done) {
    events_.send("job:words", {{"pct", base::json_number(done)}, {"words", words_json(words)}});
    sent_at_ = base::steady_millis();
}

base::Result<LoadedPipeline*> loaded_pipeline(std::optional<LoadedPipeline>& loaded, asr::ModelChoice choice,
                                              const Events& events) {
    bool fits = loaded && loaded->choice.repo == choice.repo && loaded->choice.language == choice.language &&
                loaded->choice.accelerate == choice.accelerate;
    if (fits) return &*loaded;
    loaded.reset();  // two large models at once may not fit into memory
    events.stage("models", 0);
    auto engine = asr_load::shared_engine(choice.repo, choice.language, choice.accelerate);
    if (!engine) return base::pass(engine);
    loaded = LoadedPipeline{std::move(choice), std::move(*engine), std::nullopt};
    return &*loaded;
}

base::Result<const diar::SpeakerModels*> loaded_speaker_models(LoadedPipeline& pipeline) {
    if (pipeline.speakers) return &*pipeline.speakers;
    auto files = models::diarization_files();
    if (!files) return base::fail("модели голосов не установлены");
    auto loaded = diar::load_models(*files, pipeline.choice.accelerate);
    if (!loaded) return base::pass(loaded);
    pipeline.speakers = std::move(*loaded);
    return &*pipeline.speakers;
}

base::Result<diar::FileVoices> find_voices_beside_jobs(PipelineSlot& slot, std::span<const float> samples,
                                                       const base::CancelFlag& cancel,
                                                       const std::function<void(float)>& on_progress) {
    if (const auto lock = slot.try_lock(); lock && slot.loaded(lock))
        if (auto models = loaded_speaker_models(*slot.loaded(lock)))
            return diar::find_voices(**models, samples, cancel, on_progress);
    auto files = models::diarization_files();
    if (!files) return base::fail("модели голосов не установлены");
    auto models = diar::load_models(*files, asr::current_model_choice().accelerate);
    if (models) return diar::find_voices(*models, samples, cancel, on_progress);
    base::log_warn("модели голосов не загрузились: {}", models.error().text);
    return base::fail("пайплайн не загружен");
}

base::Result<Recognition> recognise(LoadedPipeline& pipeline, std::span<const float> samples,
                                    const Events& events, const base::CancelFlag& cancel) {
    auto words =
        recognise_with(*pipeline.engine, samples, events, cancel, heard_before(samples, pipeline.choice));
    if (!words) return base::pass(words);
    Recognition first{std::move(*words), pipeline.choice.repo, ""};
    if (pipeline.choice.language != "auto") return first;
    std::string language = detect_language(first.words);
    if (language == "other" && speaks_two_languages(first.model)) {
        auto second = second_pass(pipeline.choice, samples, events, cancel);
        if (!second) return base::pass(second);
        if (*second) return std::move(**second);
    }
    if (language != "other") first.language = language;
    return first;
}

}  // namespace pipeline
