#pragma once

#include <gmock/gmock.h>

#include <mutex>
#include <set>

#include "audio_in/wav.h"
#include "base/log.h"
#include "calls/calls.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/job.h"
#include "record_files/record_files.h"
#include "support/eventually.h"
#include "support/manual_clock.h"
#include "support/stand_in_voice.h"
#include "support/temp_home.h"

// Recordings whose sound, time and recogniser the test makes itself. Speech is a square wave, and the
// recogniser answers its loudness in hundredths: 0.25 says "25".
class CallScene : public TempHome {
protected:
    using Json = base::Json;
    using Source = audio_in::CaptureSource;

    CallScene() {
        set("onboarding.completed", true);
        set("sounds.enabled", false);
        set("calls.clean_mic", false);
        std::call_once(jobs.worker_started, [] {});  // what is queued stays in the queue
        recogniser_free.set();
    }
    ~CallScene() override { recogniser_free.set(); }

    static void set(const char* key, Json value) {
        ASSERT_TRUE(config::change([&](Json& settings) { config::set(settings, key, value); }));
    }

    static void install_model() {
        for (const char* file : {"v3_e2e_ctc.onnx", "v3_e2e_ctc_vocab.txt"})
            write(models::asr_dir(models::kGigaamV3Id) / file, "there");
    }

    std::vector<float> music;  // what the computer plays instead, when that isn't the call alone

    // So many seconds go by in which the two sides are so loud.
    void hear(double seconds, float mine, float theirs = 0) {
        auto wave = [&](float loudness) {
            std::vector<float> sound(static_cast<size_t>(std::lround(seconds * 16'000)), loudness);
            for (size_t i = 0; i < sound.size(); i += 2) sound[i] = -sound[i];
            return sound;
        };
        hear(wave(mine), wave(theirs));
    }
    void hear(const std::vector<float>& mine, const std::vector<float>& theirs) {
        clock.advance(std::chrono::milliseconds(mine.size() / 16));
        auto sound_of = [&](Source::Kind kind) -> const std::vector<float>& {
            if (kind == Source::microphone) return mine;
            return kind == Source::system && !music.empty() ? music : theirs;
        };
        std::lock_guard lock(sources_mutex);
        for (size_t i = 0; i < mine.size(); i += 512)
            for (Capture* capture : captures)
                capture->sink(
                    std::span(sound_of(capture->kind)).subspan(i, std::min<size_t>(512, mine.size() - i)));
    }

    std::string start(const calls::CallApp& app = {}, bool is_call = true,
                      std::optional<calls::VideoOptions> video = {}) {
        auto started = calls.start(app, is_call, std::move(video));
        EXPECT_TRUE(started) << started.error().text;
        auto running = calls.recording();
        return running ? running->key() : "";
    }
    void finish() {
        calls.stop();
        ASSERT_TRUE(eventually([&] { return !calls.is_active(); }));
    }

    std::vector<Json> sent(std::string_view name) {
        std::lock_guard lock(events_mutex);
        std::vector<Json> found;
        for (const auto& [event, payload] : events)
            if (event == name) found.push_back(payload);
        return found;
    }
    static Json record(const std::string& key) { return record_files::load_transcript(key).value_or(Json()); }
    static std::vector<std::string> texts(const std::string& key) {
        std::vector<std::string> found;
        for (const Json& line : record(key).value("utterances", Json::array())) found.push_back(line["text"]);
        return found;
    }
    static std::vector<std::string> files() {
        std::vector<std::string> names;
        for (const auto& file : std::filesystem::directory_iterator(record_files::calls_dir()))
            names.push_back(file.path().filename());
        return names;
    }

    struct Capture : audio_in::Capture {
        Capture(CallScene& own, Source::Kind source, audio_in::CaptureSink take)
            : scene(own), kind(source), sink(std::move(take)) {
            std::lock_guard lock(scene.sources_mutex);
            scene.captures.insert(this);
        }
        ~Capture() override { (void)stop_and_join(); }
        audio_in::Instant started() const override { return {}; }
        base::Result<> stop_and_join() override {
            std::lock_guard lock(scene.sources_mutex);
            scene.captures.erase(this);
            return {};
        }
        CallScene& scene;
        Source::Kind kind;
        audio_in::CaptureSink sink;
    };
    base::Result<audio_in::CaptureHandle> open(const audio_in::CaptureConfig& config,
                                               audio_in::CaptureSink sink) {
        if (config.source.kind == broken_source) return base::fail("{} не открылся", config.source.name());
        ++opened[config.source.kind];
        return audio_in::CaptureHandle(std::make_unique<Capture>(*this, config.source.kind, std::move(sink)));
    }

    base::Result<asr::Segments> recognise(std::span<const float> phrase) {
        recogniser_free.wait_for(std::chrono::minutes(2));
        if (no_model) return base::fail("модель не скачана");
        silent_ends += phrase.back() == 0;
        const long loudness = std::lround(audio_in::peak(phrase) * 100);
        if (loudness == unheard) return base::fail("не вышло");
        asr::Segments words(1);
        words[0].text = said_before + std::to_string(loudness);
        return words;
    }

    // The queue's work on a recording, with the same recogniser.
    pipeline::JobResult transcribe(const std::string& key) {
        struct Engine : asr::AsrEngine {
            explicit Engine(CallScene& own) : scene(own) {}
            base::Result<asr::Segments> transcribe_with_progress(std::span<const float> samples,
                                                                 const asr::AsrProgress&,
                                                                 const base::CancelFlag&,
                                                                 asr::Speaker*) override {
                return scene.recognise(samples);
            }
            CallScene& scene;
        };
        jobs.models.loaded(jobs.models.lock()) = {asr::current_model_choice(),
                                                  std::make_unique<Engine>(*this), std::nullopt};
        const pipeline::QueuedJob job{.path = key, .action = "transcribe", .batch = {}};
        return pipeline::run_job(jobs, job, pipeline::plan_of(job.action, config::load()), {});
    }

    struct Devices : platform::SoundIn {
        Devices() { platform::replace_sound_in(this); }
        ~Devices() override { platform::replace_sound_in(nullptr); }
        base::Result<std::vector<platform::Microphone>> microphones() override {
            return std::vector<platform::Microphone>(unplugged ? 0 : 1);
        }
        base::Result<std::unique_ptr<platform::SoundStream>> open(const platform::SoundRequest&,
                                                                  platform::SoundHandler) override {
            return base::fail("the scene makes the sound");
        }
        std::vector<platform::SoundUser> users() override { return {}; }
        bool users_changed() override { return changed; }
        std::atomic<bool> unplugged = false, changed = false;
    } devices;

    StandInVoice voice;
    ManualClock clock;
    base::CancelFlag recogniser_free;
    std::atomic<bool> no_model = false;
    std::atomic<calls::Instant> written_at = calls::Instant();  // in another program
    std::atomic<long> unheard = -1;                             // what is so loud can't be recognised
    std::atomic<int> silent_ends = 0;                           // of phrases
    std::string said_before;                                    // the loudness
    std::vector<bool> hurried;                                  // by phrase
    std::optional<Source::Kind> broken_source;
    std::atomic<int> opened[3] = {};
    std::mutex sources_mutex, events_mutex;
    std::set<Capture*> captures;
    std::vector<std::pair<std::string, Json>> events;
    pipeline::AppState jobs{[this](std::string event, Json payload) {
        std::lock_guard lock(events_mutex);
        events.emplace_back(std::move(event), std::move(payload));
    }};
    calls::Calls calls{
        jobs,
        {.emit = jobs.emit,
         .recognise =
             [this](std::vector<float> phrase, auto& speaker) {
                 {
                     std::lock_guard lock(events_mutex);
                     hurried.push_back(speaker->hurry);
                 }
                 return recognise(phrase);
             },
         .open_sound = [this](const auto& config, auto sink) { return open(config, std::move(sink)); },
         .clock = &clock,
         .writes_elsewhere = [this](calls::Instant then) { return written_at.load() > then; }}};
};
