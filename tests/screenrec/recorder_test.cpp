#include "screenrec/recorder.h"

#include <signal.h>
#include <unistd.h>

#include "base/disk.h"
#include "base/numbers.h"
#include "record_files/record_files.h"
#include "screenrec/filming.h"
#include "screenrec/media.h"
#include "screenrec/standby.h"
#include "screenrec/studio.h"
#include "support/child_that_writes.h"
#include "support/drive_without_rights.h"
#include "support/eventually.h"
#include "support/manual_clock.h"
#include "support/temp_home.h"

namespace screenrec {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Of the child whose command line holds the text; 0 when there is none.
int child_with(const std::string& text) {
    for (const auto& entry : fs::directory_iterator("/proc"))
        if (base::read_file(entry.path() / "cmdline").value_or("").contains(text) &&
            base::read_file(entry.path() / "status")
                .value_or("")
                .contains(fmt::format("PPid:\t{}\n", ::getpid())))
            return base::parse_int<int>(entry.path().filename().native()).value_or(0);
    return 0;
}

class Recording : public TempHome {
protected:
    Recording() {
        platform::replace_screen(&screen);
        platform::replace_cameras(&camera);
        platform::replace_sound_in(&sound);
        fs::create_directories(work);
        fs::create_directories(home / "videos");
        EXPECT_TRUE(record_files::upsert_history_entry({{"key", plan.base}, {"file", plan.base}}));
    }
    ~Recording() override {
        recorder.reset();
        platform::replace_screen(nullptr);
        platform::replace_cameras(nullptr);
        platform::replace_sound_in(nullptr);
    }

    void start() {
        recorder = *VideoRecorder::start(
            plan, {.origin = origin,
                   .pauses = pauses,
                   .mutes = mutes,
                   .moves = moves,
                   .warn = [this](const std::string& kind,
                                  const std::string& text) { news.send(kind + ": " + text); },
                   .clear_warning = [this](const std::string& kind) { runs_again += kind == "video_lost"; },
                   .picture_runs = [this] { ++segments; },
                   .hears_all_sound = [this] { hears_all = true; },
                   .low_disk =
                       [this](Volume volume, double minutes) {
                           news.send(fmt::format("{} {:.0f}", volume_text(volume), minutes));
                       },
                   .recorded_bytes = [this](uint64_t) { ++turns; },
                   .clock = &clock,
                   .free_bytes =
                       [this](const fs::path& folder) {
                           return folder == work ? room_at_home.load() : room.load();
                       }});
    }

    // Until the segment with this count runs and has something in its file.
    void film(int count) {
        ASSERT_TRUE(eventually([&] { return segments >= count; }));
        grow(video_segment_path(plan.base, static_cast<uint32_t>(count)));
    }
    static void grow(const fs::path& file) {
        ASSERT_TRUE(eventually([&] {
            const std::string bytes = read(file);
            return base::split(bytes, "moof").size() > 2;
        }));
    }
    void two_turns() {
        ASSERT_TRUE(
            eventually([&, before = turns.load()] { return turns >= before + 2 || recorder->wants_stop(); }));
    }
    void signal_converter(int segment, int signal) {
        const int pid = child_that_writes(video_segment_path(plan.base, static_cast<uint32_t>(segment)));
        ASSERT_GT(pid, 0);
        ::kill(pid, signal);
    }
    void expect_only_the_sound_of_a_call_after(std::atomic<bool>& end) {
        plan.is_call = true;
        start();
        film(1);
        end = true;
        EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
        end = false;
        pauses->set_paused(true, now());
        pauses->set_paused(false, now());
        two_turns();
        EXPECT_FALSE(recorder->wants_stop());
        EXPECT_EQ(recorder->end(now())->segments.size(), 1u);
        EXPECT_THAT(news.drain(), IsEmpty());
    }
    std::string next_news() { return news.receive_for(60s).value_or("nothing"); }
    Json record() const { return *record_files::load_transcript(plan.base.native()); }

    // A frame may be missing on a busy machine, but one that is there stands where it was filmed: half a
    // frame ahead, give or take half a frame for its own tick and half for the ticks that it is read with.
    void expect_in_place(const fs::path& video, int64_t starts_at_ms) {
        const auto frames = media::frames(video, studio::kStripes);
        size_t fresh = 0, late = 0;
        for (size_t i = 1; i < frames.size(); ++i) {
            const Instant filmed = studio::time_in(frames[i]);
            if (filmed == studio::time_in(frames[i - 1])) continue;
            const double lag = static_cast<double>(i) * 1000 / 30 -
                               static_cast<double>(timeline_ms(*pauses, origin, filmed) - starts_at_ms);
            EXPECT_GE(lag, -54) << "frame " << i;
            ++fresh;
            late += lag > 20;  // the last before a gap, repeated
        }
        EXPECT_LT(late * 2, fresh);
    }

    studio::Screen screen;
    studio::Camera camera;
    studio::Sound sound;
    ManualClock clock;
    const fs::path work = home / "work";
    VideoPlan plan{.base = work / "r.wav",
                   .target = home / "videos/r.mp4",
                   .source = Area{0, 0, 160, 80},
                   .preset = kQualityPresets[1]};
    const Instant origin = now() - 700ms;
    const std::shared_ptr<audio_in::PauseList> pauses = std::make_shared<audio_in::PauseList>();
    const std::shared_ptr<audio_in::PauseList> mutes = std::make_shared<audio_in::PauseList>();
    const std::shared_ptr<base::Channel<AreaMove>> moves = std::make_shared<base::Channel<AreaMove>>();
    base::Channel<std::string> news;
    std::atomic<int> segments = 0, runs_again = 0, turns = 0;
    std::atomic<bool> hears_all = false;
    std::atomic<uint64_t> room = UINT64_MAX, room_at_home = UINT64_MAX;
    std::unique_ptr<VideoRecorder> recorder;
};

TEST_F(Recording, StaysInStepThroughAStallAPauseAndAKilledConverter) {
    plan.camera = "";
    start();
    film(1);
    signal_converter(1, SIGSTOP);
    EXPECT_TRUE(eventually([&, before = screen.frames.load()] { return screen.frames > before + 70; }));
    signal_converter(1, SIGCONT);
    grow(camera_segment_path(plan.base, 1));
    pauses->set_paused(true, now());
    EXPECT_TRUE(eventually([&] { return screen.streams == 0 && camera.streams == 0; }));
    screen.button = true;  // a click that the editor must not show
    for (int i = 0; i < 3; ++i) two_turns();
    screen.button = false;
    pauses->set_paused(false, now());
    film(2);
    signal_converter(2, SIGKILL);
    const Instant beep = now() + 100ms;
    sound.loud_from = beep;
    film(3);
    grow(camera_segment_path(plan.base, 2));
    const Instant end = now();
    pauses->set_paused(true, end);
    auto recording = recorder->end(end + 5s).value();

    const int64_t lead = record()["video_offset_ms"];
    EXPECT_GE(lead, 700 - 17);  // the first frame may come at once, and shows half a frame ahead
    EXPECT_NEAR(recording.duration_ms, timeline_ms(*pauses, origin, end) - lead, 2);
    EXPECT_EQ(record()["video_segments"], segments_json(recording.segments));
    const fs::path video = assemble_recording(recording).value();
    expect_in_place(video, lead);
    expect_in_place(camera_companion_paths(video).video, lead + record()["camera_offset_ms"].get<int64_t>());
    for (int stream : {0, 1, 2})
        EXPECT_NEAR(media::onset_ms(media::sound(video, stream)), timeline_ms(*pauses, origin, beep) - lead,
                    12);
    EXPECT_THAT(media::names_in(work), ElementsAre("r.cursor.jsonl"));
    const std::string trail = read(cursor_trail_path(plan.base));
    EXPECT_TRUE(trail.contains(",50,40,0,1,0]\n") && !trail.contains(",50,40,1,")) << trail;
    EXPECT_FALSE(screen.pointer_drawn);
    EXPECT_THAT(news.drain(), IsEmpty());
}

TEST_F(Recording, HasSilenceWhereTheCallsProgramDidntHearTheUser) {
    sound.loud_from = origin;
    start();
    film(1);
    const Instant heard_again = now();
    mutes->add({origin, heard_again});
    const fs::path mic = track_paths(plan.base).mic48;
    EXPECT_TRUE(
        eventually([&, before = base::size_of(mic)] { return base::size_of(mic) > before + 96'000; }));
    ASSERT_TRUE(eventually([&] { return record()["mic_mutes"].size() == 1; }));
    const auto killed = home / "killed";
    fs::copy(work, killed);
    auto expect_silence = [&](const fs::path& video) {
        const int64_t lead = record()["video_offset_ms"];
        EXPECT_NEAR(media::onset_ms(media::sound(video, 2)), timeline_ms(*pauses, origin, heard_again) - lead,
                    12);
        EXPECT_LT(media::onset_ms(media::sound(video, 1)), 20) << "the others were heard";
    };
    expect_silence(recover_video(record(), killed / "r.wav", home / "videos/killed.mp4").at("video"));
    expect_silence(assemble_recording(recorder->end(now()).value()).value());
}

TEST_F(Recording, IsRestartedThreeTimesAndThenTheSoundGoesOn) {
    start();
    for (int segment = 1; segment <= 3; ++segment) {
        film(segment);
        signal_converter(segment, SIGKILL);
    }
    film(4);
    signal_converter(4, SIGSTOP);  // one that hangs is no better
    EXPECT_TRUE(eventually([&] {
        clock.advance(15s);
        return news.size() > 0;
    }));
    EXPECT_EQ(next_news(), "video_lost: Видео остановилось. Звук и текст пишутся дальше.");
    const fs::path mic = track_paths(plan.base).mic48;
    EXPECT_TRUE(eventually([&, before = base::size_of(mic)] { return base::size_of(mic) > before; }));
    EXPECT_FALSE(recorder->wants_stop());
    EXPECT_EQ(recorder->end(now())->segments.size(), 4u);
}

TEST_F(Recording, AConverterThatLagsAtTheEndLosesNothing) {
    start();
    film(1);
    signal_converter(1, SIGSTOP);
    auto stall = [&](int frames) {
        eventually([&, before = screen.frames.load()] {
            return screen.frames > before + frames || screen.streams == 0;
        });
    };
    stall(90);
    auto late = base::spawn("late", [&] {
        stall(120);
        signal_converter(1, SIGCONT);
    });
    ASSERT_TRUE(assemble_recording(recorder->end(now()).value()));
    EXPECT_THAT(media::names_in(work), ElementsAre("r.cursor.jsonl"));
}

TEST_F(Recording, TheLastEncoderMayTakeLongToStart) {
    const std::string path = std::getenv("PATH");
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    write(home / "bin/ffmpeg", fmt::format(R"sh(#!/bin/sh
        case "$*" in *pipe:0*libx264*) sleep 9;; *pipe:0*) exit 1;; esac
        exec {} "$@")sh",
                                           base::find_program("ffmpeg")->native()));
    fs::permissions(home / "bin/ffmpeg", fs::perms::owner_all);
    ::setenv("PATH", fmt::format("{}/bin:{}", home.native(), path).c_str(), 1);
    start();
    film(1);
    EXPECT_TRUE(assemble_recording(recorder->end(now()).value()));
}

TEST_F(Recording, AWindowKeepsItsSizeAndEndsTheRecordingWithItself) {
    plan.source = WindowSource{7, 1};
    start();
    film(1);
    EXPECT_TRUE(hears_all);
    screen.still = true;  // minimised
    const fs::path first = track_paths(plan.base).video;
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(eventually([&, before = base::size_of(first)] { return base::size_of(first) > before; }));
    pauses->set_paused(true, now());
    EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
    screen.window_width = 400;
    screen.still = false;
    pauses->set_paused(false, now());
    film(2);
    screen.gone = true;
    EXPECT_TRUE(eventually([&] { return recorder->wants_stop(); }));
    EXPECT_EQ(ffmpeg::probe_media(recorder->end(now())->segments.at(1).file)->width, 160u);
    EXPECT_THAT(news.drain(), IsEmpty());
}

TEST_F(Recording, ASingleFileHasThePointerInItsPicture) {
    plan.one_file = true;
    start();
    film(1);
    EXPECT_TRUE(screen.pointer_drawn);
    EXPECT_TRUE(assemble_recording(recorder->end(now()).value()));
    EXPECT_THAT(media::names_in(work), IsEmpty()) << "a trail would give it a second one";
}

TEST_F(Recording, EndsWithThePictureThatItsUserHasStoppedOnTheDesktop) {
    start();
    film(1);
    pauses->set_paused(true, now());
    EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
    screen.stopped = true;
    pauses->set_paused(false, now());
    EXPECT_TRUE(eventually([&] { return recorder->wants_stop(); }));
    EXPECT_EQ(recorder->end(now())->segments.size(), 1u);

    screen.still = true;  // before its first picture
    start();
    EXPECT_TRUE(eventually([&] { return screen.streams == 1; }));
    screen.stopped = true;
    EXPECT_TRUE(eventually([&] { return recorder->wants_stop(); }));
    EXPECT_THAT(news.drain(), IsEmpty());
}

TEST_F(Recording, ThePictureGoesOnWhenItsMonitorOrWindowIsBack) {
    plan.source = DisplaySource{1};
    start();
    film(1);
    EXPECT_EQ(screen.filmed_display, 1u) << "it is filmed wherever it is moved to";
    screen.unplugged = true;
    EXPECT_TRUE(eventually([&] { return read(cursor_trail_path(plan.base)).contains(",0,0,0]"); }));
    pauses->set_paused(true, now());
    EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
    pauses->set_paused(false, now());
    EXPECT_EQ(next_news(), "video_resume_failed: Видео не продолжилось. Звук и текст пишутся.");
    for (int i = 0; i < 3; ++i) {
        clock.advance(5s);
        two_turns();
    }
    screen.unplugged = false;
    EXPECT_TRUE(eventually([&] {
        clock.advance(5s);
        return segments == 2;
    }));
    pauses->set_paused(true, now());
    EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
    screen.refusal = base::ErrorKind::no_answer;  // as of a minimised window
    screen.refuses = true;
    pauses->set_paused(false, now());
    EXPECT_THAT(next_news(), testing::StartsWith("video_resume_failed"));
    screen.refuses = false;
    EXPECT_TRUE(eventually([&] { return segments == 3; }));
    EXPECT_EQ(recorder->end(now())->segments.size(), 3u);
    EXPECT_THAT(news.drain(), IsEmpty()) << "each was told once";
}

TEST_F(Recording, AMonitorThatGoesIsMissedUntilItIsBack) {
    plan.source = DisplaySource{1};
    start();
    film(1);
    screen.mirrors = true;
    clock.advance(5s);
    two_turns();
    EXPECT_THAT(news.drain(), IsEmpty()) << "it shows the same as another one, and is filmed all the same";
    screen.mirrors = false;
    screen.unplugged = true;
    clock.advance(5s);
    EXPECT_EQ(next_news(), "video_lost: Видео остановилось. Звук и текст пишутся дальше.");
    screen.unplugged = false;
    clock.advance(5s);
    EXPECT_TRUE(eventually([&] { return segments == 2; })) << "nobody is told that the picture runs again";
    EXPECT_EQ(runs_again, 2);
    EXPECT_THAT(news.drain(), IsEmpty());
}

TEST_F(Recording, ACallGoesOnWithoutItsWindow) {
    plan.source = WindowSource{7, 1};
    expect_only_the_sound_of_a_call_after(screen.gone);
}

TEST_F(Recording, ACallGoesOnWithoutThePictureThatItsUserHasStopped) {
    expect_only_the_sound_of_a_call_after(screen.stopped);
}

TEST_F(Recording, AnAreaIsFilmedWhereItIsDroppedOrElseWhereItWas) {
    start();
    film(1);
    moves->send({now()});
    moves->send({now(), std::pair(300, 0)});
    film(2);
    EXPECT_EQ(screen.left, 300);

    screen.button = true;
    moves->send({now()});
    EXPECT_TRUE(eventually([&] { return screen.streams == 0; }));
    clock.advance(10s);
    two_turns();
    screen.button = false;
    two_turns();
    EXPECT_EQ(screen.streams + segments, 2);
    clock.advance(2s);
    film(3);
    EXPECT_EQ(screen.left, 300);

    const Instant end = now();
    pauses->add({end - 500ms, end});  // over before the recorder looks
    const auto recording = recorder->end(end).value();
    const VideoSegment& last = recording.segments.back();
    EXPECT_NEAR(static_cast<double>(last.at_ms + *last.video_ms), recording.duration_ms, 2)
        << "nothing of a pause is to be seen";
}

TEST_F(Recording, StopsBeforeTheDiskIsFull) {
    start();
    film(1);
    room = 3'500'000'000;
    for (int i = 0; i < 2; ++i) {
        clock.advance(5s);
        two_turns();
    }
    EXPECT_THAT(news.drain(), ElementsAre("Recordings 14"));
    room = 2'000'000'000;
    clock.advance(5s);
    EXPECT_THAT(next_news(), testing::StartsWith("disk_full"));
    EXPECT_TRUE(eventually([&] { return recorder->wants_stop(); }));
    EXPECT_TRUE(assemble_recording(recorder->end(now()).value()));
}

// The video is made there when the recordings' drive lets others write.
TEST_F(Recording, StopsBeforeTheDiskOfOurFilesIsTooFullForTheVideo) {
    constexpr uint64_t kReserve = 2'000'000'000;
    const DriveWithoutRights drive;
    for (const fs::path& folder : {plan.target.parent_path(), drive.folder}) {
        plan.target = folder / plan.target.filename();
        room_at_home = UINT64_MAX;
        segments = 0;
        start();
        film(1);
        room_at_home = kReserve + 1;
        clock.advance(5s);
        EXPECT_THAT(next_news(), testing::StartsWith(folder == drive.folder ? "disk_full" : "App 0"));
        recorder->end(now());
        remove_recording_files(plan.base);
    }
}

TEST_F(Recording, TheScreenGoesOnWithoutCameraAndTrack) {
    plan.camera = "Камера";
    fs::create_symlink("/dev/full", track_paths(plan.base).mic48);
    start();
    EXPECT_THAT(next_news(), testing::StartsWith("track_failed: Звук микрофона"));
    grow(camera_segment_path(plan.base, 1));
    camera.gone = true;
    EXPECT_THAT(next_news(), testing::StartsWith("camera_failed: Камера отключилась"));
    film(1);
    EXPECT_EQ(recorder->end(now())->camera->segments.size(), 1u);

    camera.busy = true;
    plan.mic = false;
    for (const auto& [refusal, told] : {std::pair(base::ErrorKind::busy, "Камера занята"),
                                        {base::ErrorKind::not_allowed, "Нет доступа к камере"}}) {
        camera.refusal = refusal;
        segments = 0;
        remove_recording_files(plan.base);
        start();
        EXPECT_THAT(next_news(), testing::StartsWith(fmt::format("camera_failed: {}", told)));
        film(1);
        EXPECT_FALSE(recorder->end(now())->camera);
        EXPECT_TRUE(record()["video_lead_ms"]["mic"].is_null());
    }
}

TEST_F(Recording, TheCameraNeedsNoRoomForItsSmallPicture) {
    const fs::path unfinished = preview_image_path() += ".tmp";
    fs::create_symlink("/dev/full", unfinished);
    plan.camera = "";
    start();
    film(1);
    grow(camera_segment_path(plan.base, 1));
    EXPECT_EQ(recorder->end(now())->camera->segments.size(), 1u);
    EXPECT_THAT(news.drain(), IsEmpty());
    fs::remove(unfinished);
}

TEST_F(Recording, ACameraThatHangsHoldsNothingUp) {
    ASSERT_EQ(camera_devices(true).size(), 1u);
    camera.hangs = true;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(camera_devices(true).size(), 1u);
    EXPECT_EQ(camera.enquiries, 1);
    plan.camera = "";
    start();
    film(1);
    EXPECT_THAT(next_news(), testing::StartsWith("camera_failed: Камера не включилась"));
    EXPECT_TRUE(recorder->end(now()));
    camera.hangs = false;
    EXPECT_TRUE(
        eventually([&] { return camera.frames > 0 && camera.streams == 0 && camera.enquiries == 0; }));
}

TEST_F(Recording, WithoutAPictureNoFilesStay) {
    plan.camera = "";
    screen.refuses = true;
    using enum base::ErrorKind;
    for (const auto& [refusal, told] :
         {std::pair(failed, "Видео не записывается. Звук и текст пишутся."),
          {no_tool, "Видео не записывается\u00a0— установите пакет ffmpeg."},
          {not_allowed, "Видео не записывается: сначала запишите экран сами"}}) {
        screen.refusal = refusal;
        start();
        EXPECT_THAT(next_news(), testing::StartsWith(fmt::format("video_failed: {}", told)));
        EXPECT_FALSE(recorder->end(now()));
        EXPECT_THAT(media::names_in(work), IsEmpty());
        EXPECT_EQ(camera.streams, 0);
    }
}

TEST_F(Recording, AKilledFilterLeavesTheCleanSound) {
    const Json stored = Json::parse(R"([{"id":"quiet1","type":"gain","on":true,"db":-20}])");
    plan.mic_chain = {{{.id = "quiet1", .effect = live_filters::Gain{-20}}}, stored};
    sound.loud_from = origin;
    sound.held_at = origin + 2s;  // a filter that starts slowly would be given up for lagging
    plan.source = DisplaySource{1};
    start();
    film(1);
    const fs::path mic = track_paths(plan.base).mic48, clean = live_filters::clean_copy_path(mic);
    ASSERT_TRUE(eventually([&] { return base::size_of(mic) > 0; }));
    const int filter = child_with("volume=");
    ASSERT_GT(filter, 0);
    screen.unplugged = true;
    clock.advance(5s);
    EXPECT_THAT(next_news(), testing::StartsWith("video_lost"));
    ::kill(filter, SIGKILL);
    EXPECT_FALSE(news.receive_for(1s)) << "the graver news stays in sight";
    screen.unplugged = false;
    clock.advance(5s);
    sound.held_at = Instant::max();
    EXPECT_EQ(next_news(), "filters_lost: Фильтры звука не сработали. Звук пишется без них.");
    EXPECT_TRUE(
        eventually([&, before = base::size_of(clean)] { return base::size_of(clean) > before + 100'000; }));
    ASSERT_TRUE(recorder->end(now()));

    EXPECT_EQ(record()["mic_live"]["chain"], stored);
    const size_t filtered = 96 * (record()["mic_live"]["failed_at_ms"].get<size_t>() + 1);
    EXPECT_TRUE(read(mic).substr(0, 9600) != read(clean).substr(0, 9600));
    EXPECT_TRUE(read(mic).substr(filtered) == read(clean).substr(filtered));
}

TEST_F(Recording, TheStandbyTriesUntilTheCameraIsFree) {
    base::Channel<StandbyReport> reports;
    auto report = [&](StandbyReport what) { reports.send(what); };
    run_camera_standby("Другая", {}, report);
    EXPECT_THAT(reports.drain(), ElementsAre(StandbyReport::failed));

    auto run = [&](const base::CancelFlag& stop) { run_camera_standby("", stop, report); };
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", home.c_str(), 1);  // no converter: nobody else has the camera, and no try helps
    auto standby = base::spawn("standby", run);
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::opened);
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::failed);
    *standby = {};
    ::setenv("PATH", path.c_str(), 1);

    camera.busy = true;
    standby = base::spawn("standby", run);
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::opened);
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::problem);
    camera.refusal = base::ErrorKind::not_allowed;
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::refused);
    camera.busy = false;
    EXPECT_EQ(reports.receive_for(60s), StandbyReport::picture_ready);
    EXPECT_THAT(read(preview_image_path()), testing::StartsWith("\xff\xd8"));
    *standby = {};
    EXPECT_EQ(camera.streams, 0);

    const std::string memory = std::getenv("XDG_RUNTIME_DIR");
    EXPECT_TRUE(base::lies_in(preview_image_path(), memory));
    ::unsetenv("XDG_RUNTIME_DIR");  // as in a session without it
    EXPECT_TRUE(base::lies_in(preview_image_path(), data));
    ::setenv("XDG_RUNTIME_DIR", memory.c_str(), 1);
}

}  // namespace
}  // namespace screenrec
