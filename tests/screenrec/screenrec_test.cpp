#include "screenrec/screenrec.h"

#include <sys/stat.h>

#include "screenrec/cursor_trail.h"
#include "screenrec/filming.h"
#include "screenrec/media.h"
#include "support/temp_home.h"

namespace screenrec {
namespace {

using testing::UnorderedElementsAre;

TEST(Areas, AreFittedOntoOneDisplay) {
    const std::vector<DisplayEntry> displays = {{.area = {0, 0, 1000, 800}}, {.area = {1000, 0, 500, 400}}};
    const std::pair<Area, std::optional<Area>> cases[] = {
        {{11, 13, 65, 101}, Area{11, 13, 64, 100}},
        {{10, 10, 63, 200}, std::nullopt},
        {{900, 0, 300, 100}, Area{1000, 0, 200, 100}},       // where its centre is
        {{1450, 0, 90, 100}, std::nullopt},                  // cut first, measured then
        {{1300, 300, 600, 600}, Area{1300, 300, 200, 100}},  // its centre is nowhere
        {{2000, 0, 100, 100}, std::nullopt},
        {{INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX}, std::nullopt},
        {{500, 500, -200, -200}, std::nullopt}};
    for (const auto& [area, fitted] : cases) EXPECT_EQ(area_on_display(displays, area), fitted) << area.x;
}

TEST(VideoSize, KeepsTheShapeAndNeverGrows) {
    EXPECT_EQ(video_size({3840, 2400}, 1080), (FrameSize{1728, 1080}));
    EXPECT_EQ(video_size({3841, 2161}, 2160), (FrameSize{3838, 2160}));
    EXPECT_EQ(video_size({641, 361}, 1080), (FrameSize{640, 360}));
    EXPECT_EQ(video_size({0, 500}, 1080), (FrameSize{1920, 1080}));
}

TEST(Slot, KeepsTheLastFramesForAReaderThatStalls) {
    FrameSlot slot({2, 2});
    auto publish = [&](uint8_t from, uint8_t to) {
        for (uint8_t n = from; n <= to; ++n) slot.publish({2, 2, std::vector<uint8_t>(6, n), now()});
    };
    publish(1, 8);
    for (int n : {4, 5, 6, 7, 8, 8}) EXPECT_EQ(slot.take({}).bytes.at(0), n);
    publish(9, 11);
    EXPECT_EQ(slot.take_newest().bytes.at(0), 11);
    EXPECT_EQ(slot.take({}).bytes.at(0), 11);
}

TEST(Room, AStartNeedsFiveGigabytes) {
    EXPECT_TRUE(is_room_to_start(5'000'000'000, kQualityPresets[0]));
    EXPECT_FALSE(is_room_to_start(4'999'999'999, kQualityPresets[3]));
    EXPECT_NEAR(minutes_left(50e9, quality_preset({{"recording", {{"quality", "HIGH"}}}})), 451.2, 0.1);
}

TEST(Trail, TellsChangesInPixelsOfTheVideo) {
    TrailLines lines({1280, 720});
    const platform::Rect wide{100, 100, 2560, 1440}, square{0, 0, 360, 360};
    EXPECT_EQ(lines.header(), "{\"v\":1,\"w\":1280,\"h\":720,\"cursor\":\"hidden\"}\n");
    EXPECT_EQ(lines.line(0, platform::Pointer{{5, 5}}, wide), "[0,0,0,0,0,0]\n");
    EXPECT_EQ(lines.line(1234, platform::Pointer{{1380, 820}, true}, wide), "[1234,640,360,1,1,0]\n");
    EXPECT_EQ(lines.line(1250, platform::Pointer{{1380, 820}, true}, wide), "");
    EXPECT_EQ(lines.line(1300, platform::Pointer{{99, 820}, true}, wide), "[1300,640,360,0,0,0]\n");
    EXPECT_EQ(lines.line(1400, platform::Pointer{{0, 0}, false, true, true}, square), "[1400,280,0,6,1,0]\n");
}

TEST(Labels, AreTidied) {
    EXPECT_EQ(shorten_label(" Web\t\tCam  HD ", 40), "Web Cam HD");
    EXPECT_EQ(shorten_label("Камера", 6), "Камера");
    EXPECT_EQ(shorten_label("Моя веб камера", 9), "Моя веб…");
    EXPECT_EQ(tidy_error_text("no '@device_pnp_x' and @device_2"), "no '@device' and @device");
}

using Files = TempHome;

TEST_F(Files, ALogGivesItsLastLineThatSaysSomething) {
    write(home / "log", "first\n[mp4 @ 0x1] [x] no space\r\nDTS 1700000000000000 late\n \n");
    EXPECT_EQ(ffmpeg_log_last_line(home / "log"), "no space");
    EXPECT_EQ(ffmpeg_log_last_line(home / "none"), std::nullopt);
}

TEST_F(Files, OnlyWorkingFilesAreRemoved) {
    for (auto name :
         {"s.wav", "s.mic.wav", "s.video.mp4", "s.video.2.mp4", "s.video.2.ffmpeg.log", "s.video.concat.txt",
          "s.video.x.mp4", "s.video-edit.json", "s.camera.mp4", "s.camera.1.mp4", "s.camera.json",
          "s.mic48.pcm", "s.sys48.clean.pcm", "s.cursor.jsonl", "s (2).video.mp4"})
        write(home / name, "x");
    remove_recording_files(home / "s.wav");
    EXPECT_THAT(media::names_in(home),
                UnorderedElementsAre("s.wav", "s.mic.wav", "s.video.x.mp4", "s.video-edit.json",
                                     "s.camera.mp4", "s.camera.json", "s (2).video.mp4"));
}

TEST_F(Files, OnlyTheDefaultFolderIsMade) {
    auto with = [](const std::string& folder) {
        return ensure_recordings_dir({{"recording", {{"dir", folder}}}});
    };
    EXPECT_EQ(with("  ").value_or(""), home / "Movies/Korvel");
    EXPECT_TRUE(fs::is_empty(home / "Movies/Korvel"));
    EXPECT_EQ(fs::status(home / "Movies/Korvel").permissions(), fs::perms::owner_all)
        << "recordings are private";
    EXPECT_THAT(with(home / "gone").error().text, testing::StartsWith("Папки для записей нет"));
    for (auto wrong : {"file:///tmp", "videos"})
        EXPECT_THAT(with(wrong).error().text, testing::StartsWith("Папка для записей задана неверно"));
    EXPECT_THAT(with("/tmp/50% готово").error().text, testing::HasSubstr("«%»"));
    EXPECT_THAT(with("/proc").error().text, testing::StartsWith("В папку для записей нельзя писать"));

    EXPECT_TRUE(check_companion_dir(home));
    fs::create_directory_symlink(home / "Movies", home / ".korvel");
    EXPECT_THAT(check_companion_dir(home).error().text, testing::HasSubstr("закрыта для вас"));
}

TEST_F(Files, OldCompanionsMoveButNeverOverNewOnes) {
    const fs::path folder = default_recordings_dir();
    for (auto name : {"Clip.MP4", "Clip.mic.m4a", "Clip.sys.m4a", "Clip.camera.mp4", "Lone.mic.m4a"})
        write(folder / name, "old");
    write(folder / ".korvel/Clip.sys.m4a", "new");
    migrate_companions();
    EXPECT_THAT(media::names_in(folder),
                UnorderedElementsAre("Clip.MP4", "Clip.sys.m4a", "Lone.mic.m4a", ".korvel/Clip.mic.m4a",
                                     ".korvel/Clip.sys.m4a", ".korvel/Clip.camera.mp4"));
    EXPECT_EQ(read(folder / ".korvel/Clip.sys.m4a"), "new");
}

// In a shared folder another account may lay a link to one that only the user may enter.
TEST_F(Files, AMereStartOpensNoFolderOfTheUsers) {
    const fs::path folder = default_recordings_dir(), own = home / "private";
    for (const fs::path& file : {folder / "Clip.mp4", folder / "Clip.mic.m4a", own / "letter"})
        write(file, "");
    fs::permissions(folder, fs::perms::owner_all | fs::perms::group_all | fs::perms::set_gid);
    fs::create_directory_symlink(own, folder / ".korvel");
    migrate_companions();
    EXPECT_EQ(fs::status(own).permissions(), fs::perms::owner_all);
    EXPECT_THAT(media::names_in(own), UnorderedElementsAre("letter"));
}

TEST_F(Files, TheCameraDescriptionIsReadStrictly) {
    auto accepted = [&](const std::string& text) {
        write(home / "c.json", text);
        return read_camera_meta(home / "c.json").has_value();
    };
    const std::string text = camera_json_text({-600'000, 1280, 720}, "a\"b");
    EXPECT_EQ(text, R"({"v":1,"w":1280,"h":720,"offset_ms":-600000,"device":"a\"b"})");
    EXPECT_TRUE(accepted(text));
    for (const std::string& wrong :
         {camera_json_text({600'001, 1280, 720}, ""), camera_json_text({0, 15, 720}, ""),
          text + std::string(5000, ' '), std::string(R"({"w":1280,"h":720,"offset_ms":12.5})"),
          std::string("[]")})
        EXPECT_FALSE(accepted(wrong)) << wrong;
    fs::remove(home / "c.json");
    ASSERT_EQ(::mkfifo((home / "c.json").c_str(), 0600), 0);
    EXPECT_FALSE(read_camera_meta(home / "c.json")) << "nobody ever writes into it";
}

}  // namespace
}  // namespace screenrec
