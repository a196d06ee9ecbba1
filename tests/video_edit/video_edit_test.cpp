#include "video_edit/video_edit.h"

#include "base/disk.h"
#include "base/threads.h"
#include "record_files/side_files.h"
#include "record_files/videos.h"
#include "support/videos.h"
#include "video_defaults/video_defaults.h"

using namespace video_edit;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

const std::string kPng = "\x89PNG\r\n\x1a\n...", kJpeg = "\xff\xd8\xff...";

class EditTest : public videos::Recording {
protected:
    Json open() { return video_project_get(key).value(); }
    std::string file(const std::string& name, std::string_view bytes) {
        write(home / name, bytes);
        return home / name;
    }
    static Json look_with_plugin(const char* id) {
        Json plugin = {
            {"id", id}, {"type", "vst3"}, {"path", "/p.vst3"}, {"cid", std::string(32, 'A')}, {"name", "P"}};
        return {{"background", {{"kind", "image"}}},
                {"sound", {{"filters", {{"mic", Json::array({plugin})}}}}}};
    }
    const fs::path project = beside_anchor("video-edit.json"), defaults = data / "video-defaults";
};

}  // namespace

TEST_F(EditTest, ProjectComesBackAsItWasSaved) {
    write(video, "12345");
    write(beside_anchor("cursor.jsonl"), "{}\n");
    Json first = open();
    EXPECT_EQ(first["project"], nullptr);
    EXPECT_EQ(first["defaults"], Json::object());
    EXPECT_EQ(first["source"]["size"], 5);
    EXPECT_EQ(first["cursor_bytes"], 3);
    EXPECT_EQ(*video_cursor_read(key), "{}\n");

    const Json edit = {{"v", 2}, {"trim", {{"start", 10}}}, {"zoom", {{"level", 1.8}}}};
    ASSERT_TRUE(video_project_save(key, edit));
    const std::pair<Json, const char*> refused[] = {
        {Json::array(), "неверный формат"},
        {{{"v", 2.0}}, "неизвестная версия"},
        {{{"v", 2}, {"x", std::string(1 << 20, 'x')}}, "слишком большая"}};
    for (const auto& [sent, why] : refused)
        EXPECT_THAT(video_project_save(key, sent).error().text, HasSubstr(why));
    EXPECT_EQ(open()["project"], edit);
    EXPECT_EQ(open()["defaults"], nullptr);
}

TEST_F(EditTest, ProjectThatCannotBeReadIsNeverLost) {
    write(project, R"({"v":3})");
    EXPECT_EQ(open()["project"], (Json{{"newer", true}}));
    EXPECT_THAT(video_project_save(key, {{"v", 2}}).error().text, HasSubstr("более новая версия"));
    EXPECT_EQ(read(project), R"({"v":3})");

    for (const char* damaged : {"[]", "{\"v\":2,\"x\":\"\xff\"}", R"({"v":-1})"}) {
        write(project, damaged);
        EXPECT_EQ(open()["project"], nullptr);
        ASSERT_TRUE(video_project_save(key, {{"v", 2}}));
        EXPECT_EQ(read(beside_anchor("video-edit.json.bad")), damaged);
    }
}

TEST_F(EditTest, ProjectOfAnotherVideoIsKeptAside) {
    auto edit = [](int size, int ms) {
        return Json{{"v", 2}, {"source", {{"size", size}, {"mtime", 7}, {"ms", ms}}}};
    };
    for (const Json& next :
         {edit(10, 60'000), edit(4, 59'900), edit(9, 5'000), edit(9, 5'000), edit(3, 90'000)})
        ASSERT_TRUE(video_project_save(key, next));
    EXPECT_EQ(base::parse_json(read(beside_anchor("video-edit.json.old1"))).value(), edit(4, 59'900));
    EXPECT_EQ(base::parse_json(read(beside_anchor("video-edit.json.old2"))).value(), edit(9, 5'000));
    EXPECT_FALSE(fs::exists(beside_anchor("video-edit.json.old3")));
    EXPECT_EQ(open()["project"], edit(3, 90'000));

    // Each comes back with its video.
    for (const Json& back : {edit(4, 59'900), edit(9, 5'000), edit(3, 90'000), edit(4, 59'900)}) {
        write(video, std::string(back["source"]["size"].get<int>(), 'x'));
        EXPECT_EQ(open()["project"], back);
    }
}

TEST_F(EditTest, VideoMovedByHandToTheChosenFolderIsFoundWithWhatWasHiddenBesideIt) {
    const fs::path folder = home / "Другой диск", moved = folder / video.filename();
    const fs::path camera = fs::path(".korvel") / (video.stem().native() + ".camera.mp4");
    write(data / "config.json", Json{{"recording", {{"dir", folder.native()}}}}.dump());
    const fs::path voice = fs::path(".korvel") / (video.stem().native() + ".mic.m4a");
    write(video.parent_path() / camera, "camera");
    write(video.parent_path() / voice, "older");
    write(folder / voice, "voice");
    EXPECT_EQ(open()["source"]["exists"], false) << "it isn't there either";
    write(moved, "12345");
    EXPECT_EQ(open()["source"]["size"], 5);
    EXPECT_EQ(record_files::load_transcript(key)->at("video"), moved.native());
    EXPECT_EQ(read(folder / camera), "camera");
    EXPECT_FALSE(fs::exists(video.parent_path() / camera));
    EXPECT_EQ(read(folder / voice), "voice");

    fs::rename(moved, home / moved.filename());  // and on
    write(data / "config.json", Json{{"recording", {{"dir", home.native()}}}}.dump());
    EXPECT_EQ(record_files::history_files(key)["video"], (home / moved.filename()).native());

    // Another person's may be called like it, and would be deleted with the record.
    ASSERT_TRUE(record_files::modify_history_entry(key, [](Json& stored) {
        stored[record_files::kMadeVideo] = {{"size", 5}};
        return true;
    }));
    fs::remove(home / moved.filename());
    write(data / "config.json", Json{{"recording", {{"dir", folder.native()}}}}.dump());
    write(moved, "another's");
    EXPECT_EQ(record_files::history_files(key)["video"], nullptr);
    write(moved, "12345");
    EXPECT_EQ(record_files::history_files(key)["video"], moved.native());
}

TEST_F(EditTest, OnePictureIsKeptAndOnlyAWholeOneReplacesIt) {
    ASSERT_TRUE(video_bg_import(key, file("a.jpg", kPng))) << "as the web names them";
    const std::pair<std::string, const char*> refused[] = {{"//server/a.png", "на этом компьютере"},
                                                           {file("a.gif", "GIF89a"), "Нужна картинка"},
                                                           {file("empty.png", ""), "не найдена"},
                                                           {file("text.jpg", "text"), "не похож"}};
    for (const auto& [from, why] : refused)
        EXPECT_THAT(video_bg_import(key, from).error().text, HasSubstr(why));

    write(beside_anchor("video-bg.png") / "in the way", "");
    EXPECT_THAT(video_bg_import(key, file("b.PNG", kPng)).error().text, HasSubstr("не скопировалась"));
    EXPECT_EQ(open()["bg"], beside_anchor("video-bg.jpg").native());

    fs::remove_all(beside_anchor("video-bg.png"));
    EXPECT_EQ(*video_bg_import(key, home / "b.PNG"), beside_anchor("video-bg.png").native());
    EXPECT_THAT(base::entries_of(project.parent_path()),
                testing::UnorderedElementsAre(key, beside_anchor("video-bg.png")));
}

TEST_F(EditTest, MusicTakesTheFirstFreeNumber) {
    for (const char* name : {"video-music-1.mp3", "video-music-3.mp3", "video-music-4.txt"})
        write(beside_anchor(name), "x");
    write(project.parent_path() / "other.video-music-1.mp3", "x");
    Json imported = video_music_import(key, file("Песня.MP3", "\xff\xfb..")).value();
    EXPECT_EQ(imported["file"], "rec-1.video-music-2.mp3");
    EXPECT_EQ(imported["name"], "Песня");
    EXPECT_THAT(video_music_import(key, file("short.wav", "RIFF")).error().text, HasSubstr("не похож"));
    EXPECT_EQ(open()["music"].size(), 3u);
    EXPECT_FALSE(is_music_file_name("../x.video-music-1.mp3"));
}

TEST_F(EditTest, LookPassesToTheNextRecordingWithItsFiles) {
    write(beside_anchor("video-bg.jpg"), kJpeg);
    write(beside_anchor("video-vst-f1.state"), "this clip's knobs");
    write(defaults / "bg.png", kPng);
    write(defaults / "defaults.video-vst-f1.state", "knobs");
    write(defaults / "defaults.video-vst-old.state", "old knobs");
    Json sent = look_with_plugin("f1");
    sent.update({{"trim", {{"start", 5}}}, {"zoom", 2}});

    // While the new look can't be written, the old one keeps what it needs.
    write(defaults / "defaults.json/in the way", "");
    EXPECT_FALSE(video_defaults::video_defaults_save(std::nullopt, sent));
    EXPECT_EQ(read(defaults / "defaults.video-vst-old.state"), "old knobs");
    fs::remove_all(defaults / "defaults.json");

    ASSERT_TRUE(video_defaults::video_defaults_save(key, sent));
    EXPECT_THAT(base::entries_of(defaults),
                testing::UnorderedElementsAre(defaults / "defaults.json", defaults / "bg.jpg",
                                              defaults / "defaults.video-vst-f1.state"));
    EXPECT_FALSE(
        video_defaults::video_defaults_save(key, {{"sound", {{"filters", {{"voice", Json::array()}}}}}}));

    const std::string next = import(file("next.mp4", "x"));
    Json opened = video_project_get(next).value();
    EXPECT_EQ(opened["defaults"], look_with_plugin("f1"));
    EXPECT_EQ(read(opened["bg"].get<std::string>()), kJpeg);
    const fs::path state =
        record_files::companion_path(record_files::resolve_record(next)->work, "video-vst-f1.state");
    EXPECT_EQ(read(state), "knobs");
    write(state, "its own");
    ASSERT_TRUE(video_project_get(next));
    EXPECT_EQ(read(state), "its own");
}

TEST_F(EditTest, TracksAskedForAtOnceAreWhole) {
    EXPECT_THAT(video_audio_tracks(key).error().text, HasSubstr("Ролик не найден"));
    videos::make_numbered(video, 2, videos::three_tracks(2));
    Json answers[4];
    {
        std::vector<Result<base::Thread>> threads;
        for (Json& answer : answers)
            threads.push_back(base::spawn("ask", [&] { answer = video_audio_tracks(key).value_or(Json()); }));
    }
    ASSERT_THAT(answers,
                testing::Each(testing::Truly([](const Json& answer) { return answer.is_object(); })));
    EXPECT_NEAR(videos::Sound(answers[0]["mic"].get<std::string>()).level(videos::kMicHz, 1800), 0.25, 0.02);
    EXPECT_NEAR(videos::Sound(answers[0]["sys"].get<std::string>()).level(videos::kSysHz, 1800), 0.25, 0.02);
    EXPECT_EQ(*video_audio_tracks(import(video)), nullptr);
}

TEST_F(EditTest, FramesThatLastUnequallyLongAreTold) {
    videos::make_numbered(video, 0.5);
    EXPECT_EQ(*video_frame_steps(key), nullptr);
    videos::make_numbered(video, 0.5, {"-vf", "select='lt(mod(n,6),2)'", "-fps_mode", "vfr"});
    EXPECT_EQ(*video_frame_steps(key), (Json{0, 33, 167, 33, 167, 33}));
}

TEST_F(EditTest, ThumbnailsStandInTheOrderOfTime) {
    write(video, "no video");
    EXPECT_THAT(video_thumbs(key, 8).error().text, HasSubstr("Ролик не читается"));
    videos::make_numbered(video, 39);  // a key frame every 45 frames
    EXPECT_EQ(*video_source_meta(key), (Json{{"w", 192}, {"h", 96}, {"ms", 39000}}));
    EXPECT_FALSE(video_thumbs(key, 121));

    ::setenv("TMPDIR", home.c_str(), 1);
    base::ScopeGuard restore([] { ::unsetenv("TMPDIR"); });
    auto numbers_in = [&](const Json& strip) {
        EXPECT_EQ(strip["tile_w"], 180);
        videos::run("ffmpeg", {"-y", "-i", strip["path"], "-vf", "untile=13x1,scale=192:96", "-f", "gif",
                               home / "tiles.gif"});
        return videos::Frames(home / "tiles.gif").numbers();
    };
    const Json strip = video_thumbs(key, 13).value();
    const fs::path picture = strip["path"].get<std::string>();
    EXPECT_THAT(base::entries_of(picture.parent_path()), ElementsAre(picture));
    std::vector<int> numbers = numbers_in(strip);
    ASSERT_EQ(numbers.size(), 13u);
    for (int i = 0; i < 13; ++i) EXPECT_NEAR(numbers[i], 90 * i + 45, 45);

    // A broadcast stream shows nothing after its last key frame.
    numbers = numbers_in(video_thumbs(import(videos::make_numbered(home / "a.ts", 13)), 13).value());
    ASSERT_EQ(numbers.size(), 13u);
    for (int i = 0; i < 13; ++i) EXPECT_NEAR(numbers[i], 30 * i + 30, 45);
}
