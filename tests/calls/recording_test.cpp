#include "base/disk.h"
#include "base/process.h"
#include "calls/commands.h"
#include "calls/history.h"
#include "calls/scene.h"
#include "pipeline/job_record.h"
#include "record_files/working_files.h"
#include "store/store.h"
#include "support/full_disk.h"
#include "support/scene.h"

using namespace std::chrono_literals;
using audio_in::wav_seconds;
using audio_in::wav_track_path;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

namespace fs = std::filesystem;
using Recordings = CallScene;

std::mutex flushed_mutex;
auto& flushed = *new std::set<fs::path>;  // also for a thread that outlives the tests

std::vector<float> samples_of(const fs::path& file) {
    auto reader = audio_in::WavReader::open(file);
    std::vector<float> samples(reader ? reader->samples() : 0);
    EXPECT_TRUE(reader && reader->read(0, samples)) << file;
    return samples;
}

}  // namespace

// The system's, in this program: remembers what was put on the disk.
extern "C" int fsync(int file) {
    std::error_code ignored;
    std::lock_guard lock(flushed_mutex);
    flushed.insert(fs::read_symlink(fmt::format("/proc/self/fd/{}", file), ignored));
    return ::fdatasync(file);
}

namespace {

TEST_F(Recordings, ACallBecomesItsFilesAndARecordWithBothSides) {
    set("calls.clean_mic", true);
    std::string ready;  // for the summary
    jobs.text_ready = [&](const std::string& record) { ready = record; };
    std::string key = start({"Zoom: встреча/1", "us.zoom.xos"});
    EXPECT_THAT(key, EndsWith(" · Zoom встреча1.wav"));
    EXPECT_EQ(calls.start({}).error().text, "запись уже идёт");
    EXPECT_EQ(record(key)["in_progress"], true);
    hear(1, 0, 0.3f);
    hear(1, 0.2f, 0.3f);
    hear(3, 0, 0.3f);
    hear(5, 0);
    ASSERT_TRUE(eventually([&] { return sent("call:line").size() == 2; }));
    finish();

    std::vector<std::string> order;
    for (const auto& [name, payload] : events)
        if (name != "call:state" && name != "call:mic_level") order.push_back(name);
    EXPECT_THAT(order, ElementsAre("history:added", "call:started", "call:line", "call:line", "call:stopping",
                                   "history:added", "call:text_saved", "call:saved", "call:finished"));
    EXPECT_EQ(ready, key);
    EXPECT_THAT(texts(key), ElementsAre("30", "20"));  // in the order in which they began
    EXPECT_EQ(record(key)["names"], Json({"Вы", "Собеседник"}));
    EXPECT_EQ(record(key)["utterances"][1]["speaker"], 0);
    EXPECT_NEAR(record(key)["utterances"][1]["start"], 1.0, 0.2);
    EXPECT_EQ(record(key)["in_progress"], false);
    EXPECT_EQ(wav_seconds(key), 10.0f);
    std::string stem = fs::path(key).stem();
    EXPECT_THAT(files(), testing::UnorderedElementsAre(stem + ".wav", stem + ".mic.wav", stem + ".sys.wav",
                                                       stem + ".voices.json"));
    EXPECT_EQ(calls::settings_reply(calls)["saved"]["lines"], 2);
    clock.advance(61s);
    EXPECT_EQ(calls::settings_reply(calls)["saved"], Json());
}

TEST_F(Recordings, TheEndOfTheProgramWaitsNeitherForACleanerSoundNorForASlowProcessor) {
    set("calls.clean_mic", true);
    write(home / "bin/ffmpeg", "#!/bin/sh\ntouch " + (home / "cleans").native() + "\nexec sleep 1000\n");
    ::chmod((home / "bin/ffmpeg").c_str(), 0755);
    const std::string path = std::getenv("PATH");
    const base::ScopeGuard back([&] { ::setenv("PATH", path.c_str(), 1); });
    ::setenv("PATH", ((home / "bin").native() + ":" + path).c_str(), 1);
    const std::string key = start();
    hear(3, 0.1f);
    hear(1, 0);
    ASSERT_TRUE(eventually([&] { return sent("call:line").size() == 1; }));
    recogniser_free = {};
    for (float loudness : {0.2f, 0.0f, 0.3f, 0.0f}) hear(2, loudness);
    calls.stop();
    ASSERT_TRUE(eventually([&] {
        std::lock_guard lock(events_mutex);
        return hurried.size() == 2 && fs::exists(home / "cleans");
    }));
    clock.advance(15s);
    calls.services.program_ends.set();
    recogniser_free.set();
    finish();
    EXPECT_EQ(texts(key).front(), "10");
    EXPECT_EQ(texts(key).back(), "20") << "which was being recognised";
    EXPECT_EQ(wav_seconds(key), 12.0f);
    EXPECT_EQ(record(key)[calls::kTextPending], true) << "the next start hears the last phrase";
}

TEST_F(Recordings, ADeadBatteryCostsAFewSeconds) {
    const fs::path key = start();
    const fs::path picture = record_files::track_paths(key).video;
    const fs::path pointer = record_files::cursor_trail_path(key);
    for (const fs::path& file : {picture, pointer}) write(file, "as far as it got");
    hear(6, 0.2f);
    auto on_disk = [&] {
        return eventually([&] {
            std::lock_guard lock(flushed_mutex);
            const bool all = flushed.contains(wav_track_path(key, "mic")) && flushed.contains(picture) &&
                             flushed.contains(pointer);
            if (all) flushed.clear();
            return all;
        });
    };
    EXPECT_TRUE(on_disk());
    finish();
    EXPECT_TRUE(on_disk()) << "what came since";
}

TEST_F(Recordings, ASlowRecogniserCostsNoSoundAndNoWord) {
    recogniser_free = {};
    std::string key = start();
    hear(2, 0.1f);
    hear(2, 0);
    hear(2, 0.4f);
    calls.stop();
    hear(1, 0.9f);  // still on its way when the user stopped
    ASSERT_TRUE(eventually([&] { return fs::exists(key); }));
    EXPECT_EQ(wav_seconds(key), 6.0f);
    recogniser_free.set();
    finish();
    EXPECT_THAT(texts(key), ElementsAre("10", "40"));
}

TEST_F(Recordings, AWordRightBeforeAPauseOrTheStopIsWritten) {
    std::string key = start();
    hear(3.072, 0);
    hear(0.45, 0.4f);
    calls.toggle_pause();
    hear(0.1, 0);
    ASSERT_TRUE(eventually([&] { return sent("call:line").size() == 1; }));
    EXPECT_EQ(silent_ends, 0) << "all of it is in the file when it is recognised";
    calls.toggle_pause();
    hear(0.45, 0.3f);
    finish();
    EXPECT_THAT(texts(key), ElementsAre("40", "30"));
}

TEST_F(Recordings, APhraseThatHasWaitedIsHeardInAHurry) {
    recogniser_free = {};
    start();
    auto asked = [&](size_t times) {
        return eventually([&] {
            std::lock_guard lock(events_mutex);
            return hurried.size() == times;
        });
    };
    hear(2, 0.1f);
    hear(2, 0);
    ASSERT_TRUE(asked(1));
    hear(2, 0.4f);
    hear(2, 0);
    clock.advance(3s);
    recogniser_free.set();
    ASSERT_TRUE(asked(2));
    finish();
    EXPECT_THAT(hurried, ElementsAre(false, true));
}

TEST_F(Recordings, WhoSpeaksWithoutAPauseIsCutWhereItIsQuietest) {
    std::string key = start();
    auto speak = [&](int times, float loudness) {  // what never lets up would be noise
        for (int i = 0; i < times; ++i) {
            hear(3.4, loudness);
            hear(0.032, 0);
        }
    };
    speak(5, 0.2f);
    hear(0.1, 0);
    speak(2, 0.3f);
    hear(2, 0);
    speak(1, 0.4f);
    finish();
    EXPECT_THAT(texts(key), ElementsAre("20", "30", "40"));
    EXPECT_NEAR(record(key)["utterances"][1]["start"], 17.2, 0.1);
}

TEST_F(Recordings, UnderThreeSecondsLeaveNothing) {
    std::string key = start();
    hear(2.95, 0.2f);
    finish();
    EXPECT_THAT(files(), IsEmpty());
    EXPECT_EQ(record(key), Json());
    EXPECT_THAT(sent("history:removed"), SizeIs(1));

    key = start();
    hear(3, 0.2f);
    finish();
    EXPECT_EQ(record(key)["duration_sec"], 3.0);
}

TEST_F(Recordings, ARecordThatIsDeletedBeforeItsEndStaysDeleted) {
    no_model = true;  // else the queue would bring it back
    const std::string key = start();
    hear(4, 0.2f);
    ASSERT_TRUE(*store::delete_history_entry(key, std::nullopt, false));
    finish();
    EXPECT_EQ(record(key), Json());
    EXPECT_THAT(sent("job:queued"), IsEmpty());
    EXPECT_THAT(files(), testing::Contains(std::filesystem::path(key).filename()))
        << "nobody asked to delete the sound";

    // While the last phrase is recognised.
    no_model = false;
    recogniser_free = {};
    const std::string next = start();
    hear(4, 0.2f);
    calls.stop();
    ASSERT_TRUE(*store::delete_history_entry(next, std::nullopt, false));
    recogniser_free.set();
    ASSERT_TRUE(eventually([&] { return !calls.is_active(); }));
    EXPECT_EQ(record(next), Json());
    EXPECT_THAT(sent("call:saved"), IsEmpty());
    EXPECT_THAT(files(), testing::Not(testing::Contains(EndsWith(".voices.json")))) << "they hold its words";

    // While its speakers are told apart.
    calls::Recording deleted;
    deleted.audio_path = next;
    EXPECT_EQ(write_outputs(calls, deleted, {}, Json::object())->has_value(), false);
    EXPECT_THAT(base::entries_of(record_files::transcript_copies_dir()), IsEmpty());
}

TEST_F(Recordings, APauseLeavesNoSample) {
    std::string key = start();
    hear(10, 0.2f, 0.1f);
    ASSERT_TRUE(calls.set_paused(true));
    ASSERT_TRUE(calls.set_paused(true));
    hear(10, 0.9f, 0.9f);
    calls.toggle_pause();
    hear(10, 0, 0);
    EXPECT_EQ(calls::settings_reply(calls)["elapsed_sec"], 20);
    finish();
    EXPECT_THAT(sent("call:paused"), ElementsAre(Json{{"paused", true}, {"elapsed_sec", 10}},
                                                 Json{{"paused", false}, {"elapsed_sec", 10}}));
    EXPECT_EQ(wav_seconds(key), 20.0f);
    EXPECT_LT(audio_in::peak(samples_of(key)), 0.25f);
    EXPECT_EQ(calls.set_paused(true).error().text, "Запись не идёт.");
}

TEST_F(Recordings, TheNextOneMayStartWhileTheLastIsFinished) {
    recogniser_free = {};
    std::string first = start();
    uint64_t number = calls.recording()->number;
    hear(4, 0.2f);
    calls.stop();
    std::string second = start();
    EXPECT_NE(first, second);
    EXPECT_FALSE(calls.stop(number));
    recogniser_free.set();
    ASSERT_TRUE(eventually([&] { return !sent("call:finished").empty(); }));
    EXPECT_TRUE(calls.is_recording());
    EXPECT_THAT(sent("call:line"), IsEmpty());  // it would show as the second one's
    EXPECT_THAT(sent("call:saved"), IsEmpty());
    hear(5, 0.3f);
    finish();
    EXPECT_EQ(wav_seconds(first), 4.0f);
    EXPECT_THAT(texts(first), ElementsAre("20"));
    EXPECT_THAT(texts(second), ElementsAre("30"));
}

TEST_F(Recordings, TheNextCallHasItsFirstWordsAndTheTimeAtWhichTheyWereSaid) {
    std::string first = start();
    const uint64_t number = calls.recording()->number;
    hear(10, 0.2f);
    calls.recording()->doubt(calls.services.now());
    hear(30, 0.3f, 0.1f);
    const int64_t begun = base::unix_seconds() - 29;
    ASSERT_TRUE(calls.start({"Zoom"}, true, {}, calls::NoticedCall{calls.services.now() - 29s, number}));
    std::string second = calls.recording()->key();
    hear(5, 0.3f);
    finish();
    EXPECT_EQ(wav_seconds(first), 10.0f);
    EXPECT_EQ(wav_seconds(second), 34.0f);
    for (const char* side : {"mic", "sys"})
        EXPECT_NE(samples_of(wav_track_path(second, side)).at(0), 0) << side;
    EXPECT_NEAR(record(second)["created_at"].get<double>(), static_cast<double>(begun), 10);
}

// Longer than is remembered, and with sound still on its way when the next call takes over.
TEST_F(Recordings, ACallThatSeemedToBeOverAndGoesOnLacksNothing) {
    const std::string first = start();
    const uint64_t number = calls.recording()->number;
    hear(4, 0.2f);
    calls.recording()->doubt(calls.services.now());
    hear(70, 0.3f);
    calls.recording()->doubt({});
    clock.advance(1s);
    ASSERT_TRUE(calls.start({"Zoom"}, true, {}, calls::NoticedCall{calls.services.now(), number}));
    hear(5, 0.4f);
    finish();
    const std::vector<float> sound = samples_of(wav_track_path(first, "mic"));
    EXPECT_EQ(sound.size(), 75 * 16'000u);
    EXPECT_EQ(std::ranges::count(sound, 0), 0);
}

TEST_F(Recordings, WithoutAMicrophoneNothingStartsAndNothingIsLeft) {
    broken_source = Source::microphone;
    EXPECT_EQ(calls.start({}).error().text, "микрофон не открылся");
    EXPECT_FALSE(calls.is_active());
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Recordings, WithoutASpeechModelTheQueueTranscribesOnceThereIsOne) {
    no_model = true;
    std::string key = start();
    hear(4, 0.2f);
    finish();
    ASSERT_THAT(sent("job:queued"), SizeIs(1));
    EXPECT_EQ(sent("job:queued")[0]["key"], key);
    EXPECT_EQ(sent("call:saved").at(0)["queued"], true);
    EXPECT_THAT(sent("call:text_saved"), IsEmpty());
    EXPECT_EQ(record(key)[calls::kTextPending], true);

    jobs.queue.drop_waiting(key);  // the download failed
    calls.transcribe_waiting();
    EXPECT_THAT(sent("job:queued"), SizeIs(1));
    install_model();
    calls.transcribe_waiting();
    EXPECT_THAT(sent("job:queued"), SizeIs(2));
}

TEST_F(Recordings, APhraseThatCouldNotBeRecognisedIsHeardAgainAfterTheCall) {
    unheard = 20;
    bool ready = false;  // for summary and deliveries
    jobs.text_ready = [&](auto&) { ready = true; };
    std::string key = start();
    for (auto [mine, theirs] : {std::pair(0.1f, 0.0f), {0, 0.2f}, {0.4f, 0}}) {
        hear(3, mine, theirs);
        hear(2, 0);
    }
    finish();
    EXPECT_FALSE(ready);
    EXPECT_THAT(sent("job:queued"), SizeIs(1));
    EXPECT_EQ(sent("call:saved").at(0)["queued"], true);
    ASSERT_TRUE(record_files::modify_history_entry(key, [](Json& stored) {
        stored.update({{"created_at", 1000}, {pipeline::kTextTried, 2}});
        return true;
    }));
    EXPECT_THAT(transcribe(key).error, HasSubstr("не распозналась"));
    EXPECT_THAT(texts(key), ElementsAre("10", "40"));
    EXPECT_EQ(record(key)[calls::kTextPending], true) << "the next start tries again";
    EXPECT_EQ(record(key)[pipeline::kTextTried], 2) << "but not every one";

    unheard = -1;
    said_before = "Снова ";
    ASSERT_EQ(transcribe(key).end, pipeline::JobEnd::done);
    EXPECT_THAT(texts(key), ElementsAre("10", "Снова 20", "40"));
    EXPECT_EQ(record(key)["names"], Json({"Вы", "Собеседник"}));
    EXPECT_EQ(record(key)["created_at"], 1000);
    EXPECT_FALSE(record(key).contains(calls::kTextPending));
}

TEST_F(Recordings, AnOddSyllableOfTheFarSideStaysUntilAllIsHeard) {
    unheard = 40;
    std::string key = start();
    for (auto [seconds, mine, theirs] : {std::tuple(3, 0.1f, 0.0f), {1, 0, 0.2f}, {3, 0.4f, 0}}) {
        hear(seconds, mine, theirs);
        hear(2, 0);
    }
    finish();
    EXPECT_THAT(texts(key), ElementsAre("10", "20"));
    unheard = -1;
    ASSERT_EQ(transcribe(key).end, pipeline::JobEnd::done);
    EXPECT_THAT(texts(key), ElementsAre("10", "40"));
}

TEST_F(Recordings, TranscribedAnewACallKeepsItsSidesAndItsDay) {
    std::string key = start();
    for (auto [mine, theirs] : {std::pair(0.1f, 0.0f), {0, 0.2f}, {0.4f, 0}}) {
        hear(3, mine, theirs);
        hear(2, 0);
    }
    finish();
    ASSERT_TRUE(record_files::modify_history_entry(key, [](Json& stored) {
        stored["created_at"] = 1000;
        return true;
    }));
    const Json before = record(key);
    no_model = true;
    EXPECT_EQ(transcribe(key).end, pipeline::JobEnd::failed);
    EXPECT_EQ(record(key), before);
    no_model = false;
    base::CancelFlag cancelled;
    cancelled.set();
    EXPECT_TRUE(jobs.call_tracks.find_phrases(key, cancelled)->lost.empty());
    const pipeline::Recognised earlier{.words = {{"раньше", 1, 2}}, .duration_sec = 15, .voices = {}};
    jobs.recognised.put(key, earlier);
    pipeline::write_words(key, earlier);
    said_before = "Снова ";
    ASSERT_EQ(transcribe(key).end, pipeline::JobEnd::done);
    EXPECT_THAT(texts(key), ElementsAre("Снова 10", "Снова 20", "Снова 40"));
    EXPECT_EQ(diar::read_call_voices(key)->phrases.at(0).text, "Снова 10")
        << "for another look at its voices";
    EXPECT_THAT(pipeline::heard_words(jobs, key), IsEmpty()) << "those of the earlier text";
    for (const char* same : {"names", "created_at", "duration_sec", "kind"})
        EXPECT_EQ(record(key)[same], before[same]) << same;
    for (size_t i = 0; i < 3; ++i) {
        const Json now = record(key)["utterances"][i], then = before["utterances"][i];
        EXPECT_EQ(now["speaker"], then["speaker"]);
        EXPECT_NEAR(now["start"], then["start"], 0.1);
    }
}

TEST_F(Recordings, WhoAnswersWithoutAPauseHasALineOfHisOwn) {
    fs::create_directories(data / "models");
    fs::copy(KORVEL_SOURCE "/tests/data/tiny-speech/models/diarization", data / "models/diarization",
             fs::copy_options::recursive);
    const fs::path recording = home / "call.wav";
    auto track = audio_in::WavWriter::create(wav_track_path(recording, "sys"));
    ASSERT_TRUE(track->write(scene("1:1,2,3,4 ~0.2 2:5,6,7")) && track->finalize());
    diar::CallVoices call{.lost = {{"them", 0, 3.7f, {}, {}, {}}}};
    auto hear = [](auto, auto&) {
        return asr::Segments{
            {"когда", 0.1f, 0.5f}, {"начнём?", 1, 1.9f}, {"В", 1.9f, 2.1f}, {"пять.", 3, 3.6f}};
    };
    jobs.call_tracks.hear_lost(recording, call, hear, [](auto&) {});
    ASSERT_THAT(call.phrases, SizeIs(2));
    EXPECT_EQ(call.phrases[0].text, "Когда начнём?");
    EXPECT_EQ(call.phrases[1].text, "В пять.") << "though that word seems to come before the other voice";
    EXPECT_NEAR(call.phrases[1].start, 2.1, 0.05);
    EXPECT_FALSE(call.phrases[1].cl.empty());
    EXPECT_FALSE(call.phrases[1].xv.empty()) << "by which a known voice gets its name";

    // The user's microphone hears him alone, as far as is known.
    fs::rename(wav_track_path(recording, "sys"), wav_track_path(recording, "mic"));
    call = {.lost = {{"me", 0, 3.7f, {}, {}, {}}}};
    jobs.call_tracks.hear_lost(recording, call, hear, [](auto&) {});
    EXPECT_THAT(call.phrases, SizeIs(1));
}

TEST_F(Recordings, AFullDiskEndsItAndKeepsWhatWasWritten) {
    std::string key = start();
    {
        FullDisk full(44 + 5 * 32'000);
        hear(2, 0.2f);
        hear(6, 0);
        ASSERT_TRUE(eventually([&] { return !calls.is_active(); }));
    }
    EXPECT_THAT(sent("call:error").at(0)["message"].get<std::string>(), HasSubstr("Записанное сохранено"));
    EXPECT_THAT(sent("call:saved"), IsEmpty());
    EXPECT_EQ(wav_seconds(key), 5.0f);
    EXPECT_THAT(texts(key), ElementsAre("20"));
    EXPECT_EQ(record(key)["interrupted"], true);
    EXPECT_THAT(sent("job:queued"), SizeIs(1));
    clock.advance(1h);
    EXPECT_TRUE(calls.last_saved().contains("error"));  // the badge shows it until it is read
}

TEST_F(Recordings, TheRowStopsRecordingThoughTheDiskTakesNothing) {
    std::string key = start();
    hear(4, 0.2f);
    {
        FullDisk full(0);
        finish();
        EXPECT_EQ(sent("history:added").back()["in_progress"], false);
    }
    calls::Calls(jobs, calls.services).recover_recordings();
    EXPECT_NEAR(record(key)["duration_sec"], 4, 0.3);
}

TEST_F(Recordings, WhatCouldNotBeMixedIsMixedAtTheNextStart) {
    std::string key = start();
    hear(4, 0.2f);
    fs::create_directories(key + ".part/in the way");
    finish();
    EXPECT_THAT(sent("call:error"), SizeIs(1));
    fs::remove_all(key + ".part");
    for (int i = 0; i < 500; ++i)  // dictations that were made meanwhile
        std::ofstream(record_files::history_dir() / fmt::format("{}.json", i))
            << R"({"created_at":9999999999})";

    calls::Calls next_run(jobs, calls.services);
    next_run.recover_recordings();
    EXPECT_TRUE(fs::exists(record_files::index_path(record_files::history_dir())))
        << "each login would read the dictations again";
    EXPECT_EQ(record(key)["duration_sec"], 4.0);
    EXPECT_FALSE(record(key).contains(calls::kMixPending));
    EXPECT_THAT(sent("job:queued"), SizeIs(1));
}

TEST_F(Recordings, RecoveryRebuildsAStubAndLeavesTheRunningOneAlone) {
    std::string running = start();
    struct Case {
        const char* name;
        size_t track_samples, mix_samples;  // 0: no such file
        double seconds;
    } cases[] = {
        {"killed", 64'000, 0, 4}, {"stub", 64'000, 100, 4}, {"short", 32'000, 0, 2}, {"gone", 0, 0, 0}};
    auto write_wav = [](const fs::path& file, size_t samples) {
        if (samples == 0) return;
        auto writer = audio_in::WavWriter::create(file);
        ASSERT_TRUE(writer->write(std::vector<float>(samples, 0.5f)) && writer->flush());
    };
    for (const Case& test : cases) {
        calls::Recording lost;
        lost.audio_path = record_files::calls_dir() / (std::string(test.name) + ".wav");
        write_wav(wav_track_path(lost.audio_path, "mic"), test.track_samples);
        write_wav(lost.audio_path, test.mix_samples);
        ASSERT_TRUE(calls::write_unfinished_record(lost));
    }
    write(record_files::history_dir() / "1.json",
          R"({"key": "of no file", "created_at": 1, "in_progress": true})");
    calls.recover_recordings();
    for (const Case& test : cases) {
        Json found = record(record_files::calls_dir() / (std::string(test.name) + ".wav"));
        EXPECT_EQ(found["duration_sec"], test.seconds) << test.name;
        EXPECT_EQ(found["interrupted"], true) << test.name;
    }
    EXPECT_THAT(sent("job:queued"), SizeIs(2));
    EXPECT_EQ(record(running)["in_progress"], true);
    finish();

    // They wait for a model as long as it takes. With one, a transcription that never ends, as when the
    // program dies of it, is tried at three starts.
    for (size_t queued : {4, 6, 8, 10, 10}) {
        if (queued == 6) install_model();
        pipeline::AppState next_jobs{jobs.emit};
        std::call_once(next_jobs.worker_started, [] {});
        calls::Calls(next_jobs, calls.services).recover_recordings();
        EXPECT_THAT(sent("job:queued"), SizeIs(queued));
    }
}

class Films : public Recordings {
protected:
    struct Picture : calls::VideoSide {
        Picture(const calls::Recording& recording, Films& all) : file(recording.video_path), scene(all) {}
        bool wants_stop() override { return false; }
        std::optional<std::chrono::milliseconds> end(audio_in::Instant) override { return 1h; }
        void discard() override { ADD_FAILURE(); }
        Assembled assemble() override {
            scene.recogniser_free.wait_for(2min);   // that is slow, too
            scene.calls.assemble_waiting_videos();  // as when the user chooses another folder
            if (!base::is_folder(file.parent_path())) return missed();
            write(file, "video");
            return {.members = {{"video", file}}};
        }
        Assembled missed() const {
            return {.members = {{"video_pending", true}, {"video_planned", file}, {"video_error", "away"}},
                    .missing_folder = file.parent_path()};
        }
        fs::path file;
        Films& scene;
    };
    calls::VideoOptions filmed_window() {
        return {.target = {calls::CaptureTarget::window, 7},
                .folder = home,
                .mic = false,
                .start = [this](auto& own) { return std::make_unique<Picture>(own, *this); }};
    }
};

TEST_F(Films, WhatIsCorrectedOrDeletedWhileTheFilmIsMadeIsHandedOnLikeThat) {
    set("integrations.obsidian", {{"enabled", true}, {"folder", home}});
    struct Slow : Picture {
        using Picture::Picture;
        Assembled assemble() override {
            change();
            return Picture::assemble();
        }
        std::function<void()> change;
    };
    auto note_after = [&](const std::function<void(const std::string& key)>& change) {
        auto options = filmed_window();
        options.start = [&](auto& own) {
            auto film = std::make_unique<Slow>(own, *this);
            film->change = [&, key = own.key()] { change(key); };
            return film;
        };
        const std::string key = start({"Экран"}, false, options);
        hear(4, 0, 0.2f);
        finish();
        const fs::path note = home / fs::path(key).filename().replace_extension("md");
        return fs::exists(note) ? read(note) : "";
    };
    EXPECT_THAT(note_after([](const std::string& key) {
                    ASSERT_TRUE(store::update_saved_transcript(key, {}, {{0, 4, "иначе", 0}}, {"Анна"}, {}));
                }),
                testing::AllOf(HasSubstr("Анна"), HasSubstr("иначе")));
    EXPECT_EQ(note_after([](const std::string& key) {
                  ASSERT_TRUE(*store::delete_history_entry(key, std::nullopt, false));
              }),
              "");

    // The program ends before the film is made.
    Json left;
    EXPECT_NE(note_after([&](const std::string& key) { left = record(key); }), "");
    ASSERT_TRUE(record_files::modify_history_entry(left["key"].get<std::string>(),
                                                   [&](Json& stored) { return stored = left, true; }));
    const fs::path note = home / fs::path(left["key"].get<std::string>()).filename().replace_extension("md");
    for (const bool is_due : {true, false}) {
        fs::remove(note);
        calls::Calls next(jobs, calls.services);
        next.hooks.recover_pending_video = [](const Json& record) { return record; };  // it goes on waiting
        next.recover_recordings();
        EXPECT_EQ(fs::exists(note), is_due);
    }
}

TEST_F(Films, WhoDeletesTheFilmBeforeItIsMadeIsNotToldThatItIsGone) {
    recogniser_free = {};
    const std::string key = start({"Экран"}, false, filmed_window());
    hear(4, 0.2f);
    for (const char* moment : {"recorded", "finished"}) {
        EXPECT_FALSE(store::delete_history_entry(key, std::nullopt, true, true)) << "while it is " << moment;
        calls.stop();
    }
    recogniser_free.set();
    finish();
    const fs::path film = record(key).value("video", "");
    EXPECT_TRUE(fs::exists(film));
    EXPECT_TRUE(*store::delete_history_entry(key, std::nullopt, true, true));
    EXPECT_FALSE(fs::exists(film));
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Films, TheRowTellsOfTheFilmThoughTheDiskTakesNothing) {
    struct Unmade : Picture {
        using Picture::Picture;
        Assembled assemble() override { return {.members = {{"video", nullptr}, {"video_error", "full"}}}; }
    };
    auto options = filmed_window();
    options.start = [this](auto& own) { return std::make_unique<Unmade>(own, *this); };
    start({"Экран"}, false, options);
    hear(4, 0.2f);
    const FullDisk full(0);
    finish();
    const Json row = sent("history:added").back();
    EXPECT_EQ(row["in_progress"], false);
    EXPECT_EQ(row.value("video_error", ""), "full");
    EXPECT_FALSE(row.contains("video"));
}

TEST_F(Films, TheEditorDoesNotOpenOverTheNextRecording) {
    calls.hooks.about_to_film = [&] { return !calls.is_recording(); };
    for (bool has_begun : {false, true}) {
        recogniser_free = {};
        const std::string key = start({"Экран"}, false, filmed_window());
        hear(4, 0.2f);
        calls.stop();
        if (has_begun) start();
        recogniser_free.set();
        ASSERT_TRUE(eventually([&] {
            const Json saved = record(key);
            return fs::exists(saved.value("video", "")) && !base::json_bool(saved, "video_pending");
        }));
    }
    hear(4, 0.2f);
    finish();
    EXPECT_EQ(calls.take_editor_request(), std::nullopt);
}

TEST_F(Films, TheEditorTakesTheKeyboardFromNobodyWhoWritesSinceTheStop) {
    const auto write_a_while = [this] {
        written_at = calls.services.now() + 1ms;
        clock.advance(1s);
    };
    recogniser_free = {};
    start({"Экран"}, false, filmed_window());
    hear(4, 0.2f);
    calls.stop();
    write_a_while();
    recogniser_free.set();
    finish();
    EXPECT_EQ(calls.take_editor_request(), std::nullopt);
    EXPECT_FALSE(sent("call:saved").at(0).contains("in_editor")) << "the badge has to offer the video";

    // Also while the one that a crash has interrupted is made.
    const std::string file = home / "a.wav", video = home / "a.mp4";
    write(video, "video");
    ASSERT_TRUE(record_files::upsert_history_entry({{"key", file}, {"file", file}, {"video_pending", true}}));
    calls.hooks.recover_pending_video = [&](const Json&) {
        write_a_while();
        return Json{{"video", video}};
    };
    calls.assemble_waiting_videos();
    EXPECT_EQ(record(file)["video"], video);
    EXPECT_EQ(calls.take_editor_request(), std::nullopt);
}

TEST_F(Films, AVideoWhoseStickWasPulledOutIsAssembledWhenThatIsBack) {
    calls.hooks.recover_pending_video = [](const Json& record) {
        return Json{{"video", record["video_planned"]}, {"video_error", nullptr}};
    };
    const fs::path stick = home / "stick";
    auto options = filmed_window();
    options.folder = stick;
    const std::string key = start({"Экран"}, false, options);
    hear(4, 0.2f);
    finish();
    EXPECT_EQ(record(key)["video_error"], "away");
    start();  // the next one doesn't delay it
    fs::create_directory(stick);
    EXPECT_TRUE(eventually([&] { return record(key).contains("video"); }));
    hear(4, 0.2f);
    finish();

    // The same when the program was killed meanwhile.
    calls.hooks.recover_interrupted_video = [](const Json& lost) {
        const Json pending = {{"video", nullptr}, {"video_pending", true}, {"video_planned", lost["video"]}};
        EXPECT_TRUE(record_files::modify_history_entry(base::json_string(lost, "file"), [&](Json& stored) {
            stored.merge_patch(pending);
            return true;
        }));
        return std::nullopt;
    };
    fs::remove_all(stick);
    calls::Recording lost;
    lost.audio_path = record_files::calls_dir() / "killed.wav";
    lost.target = options.target;
    lost.video_path = stick / "killed.mp4";
    ASSERT_TRUE(calls::write_unfinished_record(lost));
    calls.recover_recordings();
    EXPECT_FALSE(record(lost.key()).contains("video"));
    fs::create_directory(stick);
    EXPECT_TRUE(eventually([&] { return record(lost.key()).contains("video"); }));
}

TEST_F(Films, AVideoThatItsRecordingHasFinishedMeanwhileIsNotAssembledAgain) {
    const std::string files[] = {home / "a.wav", home / "b.wav"};
    for (const std::string& file : files)
        ASSERT_TRUE(
            record_files::upsert_history_entry({{"key", file}, {"file", file}, {"video_pending", true}}));
    write(home / "video.mp4", "video");
    const Json members = {{"video", home / "video.mp4"}, {"video_one_file", true}};
    int assembled = 0;
    calls.hooks.recover_pending_video = [&](const Json& record) {
        ++assembled;
        calls::finish_video_in_history(calls, files[record["file"] == files[0]], members,
                                       calls.services.now());
        return members;
    };
    calls.recover_recordings();
    EXPECT_EQ(assembled, 1);
    EXPECT_THAT(sent("video:one_file_ready"), SizeIs(2));
    EXPECT_EQ(calls.take_editor_request(), std::nullopt) << "that is for videos with tracks";
}

TEST_F(Films, AStickThatIsBackRightAfterATryIsNotMissed) {
    struct TooEarly : Picture {
        using Picture::Picture;
        Assembled assemble() override {
            fs::create_directory(file.parent_path());
            return missed();
        }
    };
    std::atomic<bool> pulled_out = false;  // during a try
    calls.hooks.recover_pending_video = [&](const Json& record) -> Json {
        const fs::path planned = base::json_string(record, "video_planned"), stick = planned.parent_path();
        if (fs::create_directory(stick) || (pulled_out.exchange(false) && fs::remove_all(stick) > 0))
            return {{"video_pending", true}, {"video_planned", planned}, {"video_error", "away"}};
        return {{"video", planned}, {"video_error", nullptr}};
    };
    auto options = filmed_window();
    options.folder = home / "stick";
    options.start = [this](auto& own) { return std::make_unique<TooEarly>(own, *this); };
    const std::string key = start({"Экран"}, false, options);
    hear(4, 0.2f);
    finish();
    ASSERT_TRUE(eventually([&] { return record(key).contains("video"); }));

    for (const bool is_there : {false, true}) {
        pulled_out = is_there;
        if (!is_there) fs::remove_all(options.folder);
        ASSERT_TRUE(record_files::modify_history_entry(key, [](Json& stored) {
            stored["video_planned"] = stored["video"];
            stored["video_pending"] = true;
            return stored.erase("video") > 0;
        }));
        calls.assemble_waiting_videos();
        fs::create_directory(options.folder);
        EXPECT_TRUE(eventually([&] { return record(key).contains("video"); }));
    }
}

TEST_F(Films, AVideoJoinsTheRecordAndCountsForItsLength) {
    broken_source = Source::application;
    calls.hooks.recover_pending_video = [](const Json&) {
        ADD_FAILURE() << "it is being assembled already";
        return Json();
    };
    std::string key = start({"Окно"}, false, filmed_window());
    ASSERT_TRUE(eventually([&] { return !sent("call:warning").empty(); }));
    EXPECT_EQ(calls::settings_reply(calls)["note"]["kind"], "audio_fallback");
    EXPECT_TRUE(base::background_paused());
    ASSERT_TRUE(calls::set_calls_enabled(calls, false));
    EXPECT_TRUE(calls.is_recording());
    hear(0.5, 0.9f, 0.1f);
    finish();

    EXPECT_FALSE(base::background_paused());
    EXPECT_EQ(samples_of(wav_track_path(key, "mic")), std::vector<float>(8000));
    EXPECT_EQ(read(record(key).value("video", "")), "video");
    EXPECT_FALSE(record(key).contains("video_pending"));
    EXPECT_EQ(sent("call:text_saved").at(0),
              Json({{"app", "Окно"}, {"call", false}, {"video", true}, {"lines", 1}}));
    for (const char* member : {"video", "in_editor"}) EXPECT_EQ(sent("call:saved").at(0)[member], true);
    EXPECT_EQ(calls.take_editor_request(), key);
    EXPECT_EQ(calls.take_editor_request(), std::nullopt);
}

}  // namespace
