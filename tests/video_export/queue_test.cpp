#include "base/hash.h"
#include "config/config.h"
#include "platform/volumes.h"
#include "record_files/exports.h"
#include "support/drive_without_rights.h"
#include "support/full_disk.h"
#include "support/manual_clock.h"
#include "video_export/exporting.h"
#include "video_export/progress.h"
#include "video_export/render.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;
using namespace std::chrono_literals;

namespace {

class QueueTest : public ExportTest {
protected:
    ~QueueTest() override {
        EXPECT_EQ(base::running_children(), 0u);
        EXPECT_EQ(read(video), source_);
        EXPECT_THAT(base::entries_of(video.parent_path()), ElementsAre(video));
    }

    // The converter of a piece tells its pid and waits, without a child: a shell that is stopped while it
    // starts one doesn't count as stopped.
    void hold_converters() {
        ASSERT_EQ(::mkfifo((home / "go").c_str(), 0600), 0);
        before_pieces(fmt::format(
            "exec 3<>{0}/go; echo $$ >{0}/pid.part; mv {0}/pid.part {0}/pid; read -r go <&3", home.native()));
    }
    void wait_for_converter() {
        ASSERT_TRUE(eventually([&] { return fs::exists(home / "pid"); }));
    }
    bool is_converter_stopped() const {
        const std::string pid = read(home / "pid");
        return read(fmt::format("/proc/{}/status", base::trim(pid))).contains("T (stopped)");
    }
    void release_converters() { write(home / "go", "\n"); }

private:
    const std::string source_ = read(make_numbered(video, 2));
};

}  // namespace

TEST_F(QueueTest, ExportWaitsForARecordingAndGoesOn) {
    hold_converters();
    const uint64_t id = start(job());
    wait_for_converter();
    recording = true;
    EXPECT_EQ(wait_for(id, {"waiting"})["reason"], "идёт запись");
    EXPECT_TRUE(eventually([&] { return is_converter_stopped(); }));
    EXPECT_EQ(queue.status()["current"]["state"], "waiting");
    release_converters();
    recording = false;
    const Json end = wait_for(id);
    EXPECT_EQ(end["bytes"], fs::file_size(out / "clip.mp4"));

    std::vector<std::string> states;
    double pct = 0;
    for (const Json& event : events_of(id)) {
        const std::string state = event["state"];
        if (states.empty() || states.back() != state) states.push_back(state);
        EXPECT_GE(event["pct"].get<double>(), std::exchange(pct, event["pct"]));
    }
    EXPECT_THAT(states, ElementsAre("queued", "running", "waiting", "running", "done"));
    EXPECT_EQ(queue.status()["recent"], Json::array({end}));
}

TEST_F(QueueTest, CancelAndQuitLeaveNothing) {
    hold_converters();
    const uint64_t running = start(job()), dropped = start(job()), next = start(job()), last = start(job());
    wait_for_converter();
    queue.cancel(dropped);
    EXPECT_EQ(events_of(dropped).back()["state"], "cancelled");
    EXPECT_EQ(queue.status()["queued"].size(), 2u);
    queue.cancel(running);
    EXPECT_EQ(wait_for(running)["state"], "cancelled");

    wait_for(next, {"running"});
    fs::rename(video, home / "trash.mp4");  // that isn't why it ends
    queue.wind_down(60s);
    fs::rename(home / "trash.mp4", video);
    EXPECT_FALSE(queue.busy());
    EXPECT_EQ(events_of(next).back()["state"], "cancelled");
    EXPECT_EQ(events_of(last).back()["reason"], "Выход из программы.");
    EXPECT_THAT(base::entries_of(out), IsEmpty());
}

TEST_F(QueueTest, QuitGoesOnWhenTheExportDoesNotEnd) {
    base::Channel<bool> asked, answer;
    video_export::ExportQueue stuck({.emit = [](auto, auto) {},
                                     .busy_reason =
                                         [&] {
                                             asked.send(true);
                                             answer.receive();
                                             return std::nullopt;
                                         }});
    ASSERT_TRUE(stuck.start(job()));
    asked.receive();
    stuck.wind_down(10ms);
    answer.close();
    EXPECT_THAT(log(), HasSubstr("выход: выгрузка не успела убрать за собой"));
}

TEST_F(QueueTest, FailureIsNeverCalledDone) {
    write(out / "clip.mp4", "the old file");
    const std::pair<const char*, const char*> cases[] = {
        {"echo 'No space left on device' >&2; exit 1", "Кончилось место на диске."},
        {"sed -i 's/end_frame=30/end_frame=20/' g0000.txt",
         "FFmpeg остановился с ошибкой"},  // ends well, too early
        {"echo frame=30; echo progress=end; ffmpeg -f lavfi -i color=r=30:d=0.5 v0000.mp4; exit 0",
         "FFmpeg остановился с ошибкой"},  // counts frames that it doesn't write
        {"echo 'film.mp4: Input/output error' >&2",
         "FFmpeg остановился с ошибкой"},  // has repeated the last frame it could read
    };
    Json sent = job();
    sent["dest_path"] = (out / "clip.mp4").native();
    for (auto [commands, reason] : cases) {
        before_pieces(commands);
        EXPECT_THAT(base::json_string(wait_for(start(sent)), "reason"), StartsWith(reason)) << commands;
    }
    EXPECT_THAT(log(), HasSubstr("в out.mp4 кадров 15 вместо 30"));
    EXPECT_THAT(base::entries_of(out), ElementsAre(out / "clip.mp4"));
    EXPECT_EQ(read(out / "clip.mp4"), "the old file");
}

TEST_F(QueueTest, TheRecordAndItsVideoMayGoMeanwhile) {
    const fs::path trash = home / "trash.mp4";
    // With its disk: what only moves can still be read.
    before_pieces(fmt::format("mv '{}' '{}'; exit 1", video.native(), trash.native()));
    EXPECT_THAT(base::json_string(wait_for(start(job())), "reason"), StartsWith("Ролика записи больше нет"));
    fs::rename(trash, video);

    before_pieces(fmt::format("rm '{}'/*", record_files::history_dir().native()));
    exported(job());
    EXPECT_THAT(record_files::record_exports(key), IsEmpty());
}

// Filters can run commands.
TEST_F(QueueTest, AnotherAccountCannotLayItsFiltersUnderAnExport) {
    const fs::path trap = video.parent_path() / fmt::format(".korvel-export-{}-1", ::getpid());
    write(trap / "list.txt", "theirs");
    before_pieces("here=$(pwd -P); mv \"$here\" \"$here-\"; cp -r " + trap.native() + " \"$here\"");
    EXPECT_EQ(Frames(exported(job())).count(), 30);
    for (const fs::path& entry : base::entries_of(video.parent_path())) {
        if (entry == video) continue;
        EXPECT_EQ(read(entry / "list.txt"), "theirs");
        fs::remove_all(entry);
    }
}

TEST_F(QueueTest, AnExportHasTheGroupOfItsSharedFolder) {
    constexpr gid_t kShared = 1;
    if (::chown(out.c_str(), ::getuid(), kShared) != 0) GTEST_SKIP() << "this account is in no such group";
    for (auto [mode, group] : {std::pair(0775, ::getgid()), std::pair(02775, kShared)}) {
        ASSERT_EQ(::chmod(out.c_str(), static_cast<mode_t>(mode)), 0);
        struct stat clip {};
        ASSERT_EQ(::stat(exported(job()).c_str(), &clip), 0);
        EXPECT_EQ(clip.st_gid, group);
    }
}

TEST_F(QueueTest, PictureEndsWithTheSoundThatFails) {
    hold_converters();
    write(beside_anchor("video-music-1.wav"), "no sound");
    Json sent =
        job(R"({"music": [{"file": "rec-1.video-music-1.wav", "at_ms": 0, "len_ms": 1000, "volume": 50}]})");
    EXPECT_THAT(base::json_string(wait_for(start(sent)), "reason"),
                StartsWith("FFmpeg остановился с ошибкой"));
}

TEST_F(QueueTest, NextEncoderStandsInForOneThatFails) {
    using namespace video_export;
    const Export work = prepare_export(job()).value();
    auto encoders = encoders_for(work.job);
    encoders.insert(encoders.begin(), {"absent", {"-c:v", "no_such_encoder"}});
    EXPECT_EQ(videos::Frames(render(work, {"ffmpeg", out}, encoders, [](double) {}).file.value()).count(),
              30);
}

TEST_F(QueueTest, NoFileIsLostToAnotherOfItsName) {
    ASSERT_TRUE(
        config::change([&](Json& settings) { config::set(settings, "video.export_dir", out.native()); }));
    const fs::path first = out / "Урок 100% · правка.mp4", second = out / "Урок 100% · правка (2).mp4";
    Json sent = job();
    sent["dest_path"] = video_export::video_export_suggest(key, "mp4").value();
    ASSERT_EQ(sent["dest_path"], first.native());
    recording = true;
    const uint64_t one = start(sent), two = start(sent);
    recording = false;
    EXPECT_EQ(wait_for(one)["path"], first.native());
    EXPECT_EQ(wait_for(two)["path"], second.native());
    EXPECT_THAT(announced, ElementsAre(first, second));

    // One that was there when it was chosen is replaced.
    sent["segments"] = {{0, 100}};
    EXPECT_EQ(Frames(exported(sent)).count(), 3);
    EXPECT_THAT(record_files::record_exports(key), ElementsAre(first, second));

    const fs::path long_named = home / (std::string(250, 'a') + ".mp4");
    fs::copy(video, long_named);
    sent.update({{"key", import(long_named)}, {"dest_path", "  "}});
    EXPECT_THAT(exported(sent).native(), testing::EndsWith("a · правка.mp4"));
    EXPECT_THAT(exported(sent).native(), testing::EndsWith("a · правка (2).mp4"));
}

TEST_F(QueueTest, BadDestinationsAreRefusedAtOnce) {
    fs::create_symlink(video, out / "link.mp4");
    fs::create_directory(out / "folder.mp4");
    const std::pair<std::string, const char*> cases[] = {{out / "link.mp4", "Нельзя сохранить поверх"},
                                                         {out / "folder.mp4", "Сюда сохранить нельзя"},
                                                         {home / "gone/a.mp4", "Сюда сохранить нельзя"},
                                                         {"a.mp4", "Сюда сохранить нельзя"},
                                                         {"", "Папки для выгрузки нет"}};
    ASSERT_TRUE(config::change(
        [&](Json& settings) { config::set(settings, "video.export_dir", (home / "gone").native()); }));
    Json sent = job();
    for (const auto& [path, refusal] : cases) {
        sent["dest_path"] = path;
        EXPECT_THAT(queue.start(sent).error().text, StartsWith(refusal)) << path;
    }
    EXPECT_FALSE(queue.busy());
}

TEST_F(QueueTest, ResultCrossesToAnotherVolume) {
    const fs::path far = fs::path("/dev/shm") / ("korvel-test-" + base::random_hex(8));
    base::ScopeGuard clear_up([&] { fs::remove_all(far); });
    write(far / "a.mp4", "taken");
    const std::string bytes(3 << 20, 'v');
    write(out / "result", bytes);
    auto placed = video_export::place_result(out / "result", {far, "a.mp4"}, [](const fs::path&) {}, {});
    EXPECT_EQ(read(placed.value()), bytes);
    EXPECT_THAT(base::entries_of(far), UnorderedElementsAre(far / "a.mp4", far / "a (2).mp4"));

    // As on a FAT32 stick, but there it takes 4 GB.
    write(out / "result", bytes);
    const FullDisk small_files(1 << 20);
    placed = video_export::place_result(out / "result", {far, "b.mp4"}, [](const fs::path&) {}, {});
    EXPECT_THAT(placed.error().text, HasSubstr("Выберите папку на другом диске"));
    EXPECT_EQ(base::entries_of(far).size(), 2u);
}

// "/proc" refuses such names like a memory stick.
TEST_F(QueueTest, ProposedNameSuitsTheDisk) {
    const fs::path titled = home / "Урок 7: Дроби.mp4";
    fs::copy(video, titled);
    const std::string imported = import(titled);
    for (auto [folder, name] : {std::pair(fs::path("/proc"), "Урок 7_ Дроби · правка.gif"),
                                std::pair(out, "Урок 7: Дроби · правка.gif")}) {
        ASSERT_TRUE(config::change(
            [&](Json& settings) { config::set(settings, record_files::kLastExportDir, folder.native()); }));
        EXPECT_EQ(video_export::video_export_suggest(imported, "gif"), (folder / name).native());
    }
    EXPECT_THAT(base::entries_of(out), IsEmpty()) << "the disk was asked by a file";
}

TEST_F(QueueTest, ResultOutlivesItsMemoryStick) {
    const fs::path usual = home / "Выгрузки";
    fs::create_directory(usual);
    ASSERT_TRUE(
        config::change([&](Json& settings) { config::set(settings, "video.export_dir", usual.native()); }));
    before_pieces(fmt::format("rm -rf '{}'", out.native()));
    for (const fs::path& kept : {usual, video.parent_path()}) {
        const Json end = wait_for(start(job()));
        ASSERT_EQ(end["path"], (kept / "clip.mp4").native()) << end;
        EXPECT_EQ(end["reason"],
                  fmt::format("В выбранную папку записать не удалось. Ролик сохранён в папке «{}».",
                              base::file_name(kept)));
        EXPECT_EQ(Frames(kept / "clip.mp4").count(), 30);
        fs::remove_all(usual);
        fs::create_directories(out);
    }
    fs::remove(video.parent_path() / "clip.mp4");
}

TEST_F(QueueTest, MemoryStickNeedsRoomForTheResultOnly) {
    video_export::Export work = video_export::prepare_export(job()).value();
    const uint64_t free = platform::free_bytes(out).value();
    work.probe.width = 192, work.probe.height = 96, work.probe.duration_ms = 1000;
    work.probe.file_size = free / 2;  // half as much again is reckoned with
    EXPECT_TRUE(video_export::check_room(work, ""));
    work.probe.file_size = free;
    EXPECT_THAT(video_export::check_room(work, "").error().text, StartsWith("Не хватает места"));
}

TEST(Progress, WaitingIsNoPartOfTheEstimate) {
    ManualClock clock;
    std::vector<Json> told;
    video_export::Progress progress(
        1, "key", [&](Json event) { told.push_back(event); }, clock);
    clock.advance(10s);
    progress.reach(0.25);
    progress.reach(0.5);  // too soon to be told
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told.back()["eta_sec"], 30);
    progress.wait_for("идёт запись");
    clock.advance(1h);
    progress.reach(0.1);  // what the converter wrote before it was stopped
    EXPECT_EQ(told.back()["state"], "waiting");
    EXPECT_EQ(told.back()["eta_sec"], nullptr);
    progress.wait_for(std::nullopt);
    EXPECT_EQ(told.back()["eta_sec"], 10);
    EXPECT_EQ(told.back()["pct"], 0.5);
}

TEST_F(QueueTest, RoomIsLookedForWhereTheWorkIsDone) {
    const DriveWithoutRights drive;
    video_export::Export work = video_export::prepare_export(job()).value();
    work.work_parent = drive.folder;
    work.probe.file_size = uint64_t{1} << 60;
    const std::string refusal = video_export::make_work_folder(work).error().text;
    EXPECT_THAT(refusal, AllOf(StartsWith("Не хватает места"), Not(HasSubstr("«shm»"))));
}
