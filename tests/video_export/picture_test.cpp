#include "base/numbers.h"
#include "screenrec/screenrec.h"
#include "video_export/exporting.h"
#include "video_export/webp.h"

using testing::HasSubstr;

namespace {

using PictureTest = ExportTest;

constexpr Colour kGreen{32, 160, 64}, kWhite{255, 255, 255}, kYellow{240, 220, 0};

// What a player shows at the moment of each frame of the clip.
std::vector<int> shown_in_editor(const Json& job, int last_frame) {
    const int fps = job["fps"];
    std::vector<int> numbers;
    double clip_ms = 0;
    for (const Json& segment : job["segments"]) {
        const double from = segment[0], length = segment[1].get<double>() - from;
        const double out = segment.size() > 2 ? segment[2].get<double>() : length;
        for (double ms; (ms = numbers.size() * 1000.0 / fps - clip_ms) < out;)
            numbers.push_back(
                std::min(static_cast<int>((from + ms * length / out + 2) * 30 / 1000), last_frame));
        clip_ms += out;
    }
    return numbers;
}

}  // namespace

TEST_F(PictureTest, EveryFrameIsTheOneThatTheEditorShowed) {
    make_numbered(video, 10);
    for (
        const char* changes : {
            R"({"segments": [[0, 500], [2000, 2501]], "frames": 31})",
            R"({"segments": [[1010, 1400], [1470, 1520], [2990, 3100]]})",  // between frames, before key
                                                                            // frames
            R"({"segments": [[0, 2000, 1000, 0], [2000, 2500], [3000, 7000, 500, 1], [7000, 8500, 1000, 0]]})",
            R"({"segments": [[500, 3000]], "fps": 12})",
            R"({"segments": [[500, 1000]], "fps": 60})",
            R"({"segments": [[9000, 9650], [9650, 9800, 19, 0], [9800, 10200], [10900, 11500]]})",  // over
                                                                                                    // the end
            R"({"segments": [[0, 100], [200, 300], [400, 500], [600, 700], [800, 900], [1000, 1100], [1200, 1300],
                              [1400, 1410], [1500, 1510], [1600, 1700], [1800, 1900], [2000, 2030]]})",
        }) {
        const Json sent = job(changes);
        EXPECT_EQ(Frames(exported(sent)).numbers(), shown_in_editor(sent, 299)) << changes;
    }
}

TEST_F(PictureTest, OtherContainersAreCutAsExactly) {
    const Arguments silent = {"-c:v", "libx264", "-bf", "0"};
    Arguments with_sound = {"-f", "lavfi", "-i",
                            "sine=duration=4"};  // which begins a little before the picture
    ffmpeg::append(with_sound, silent);
    for (const auto& [name, how] : {std::pair("a.mkv", silent),
                                    {"a.avi", silent},
                                    {"a.ts", silent},
                                    {"b.ts", with_sound},
                                    {"b.mpg", with_sound}}) {
        Json sent = job(R"({"segments": [[1000, 1500], [3200, 4500]]})");
        sent["key"] = import(make_numbered(home / name, 4, how));
        EXPECT_EQ(Frames(exported(sent)).numbers(), shown_in_editor(sent, 119)) << name;
    }
}

// Slides of 2.5 s, as browsers and screen recorders write them; the last one stands while somebody speaks on.
TEST_F(PictureTest, PicturesThatStandAreCutAsExactly) {
    const Arguments slides = {"-f",        "lavfi",      "-i",
                              "sine=d=20", "-vf",        "select='lt(n,3)+not(mod(n,75))'",
                              "-fps_mode", "passthrough"};
    for (const auto& [name, how] :
         {std::pair("a.mkv", Arguments{"-c:v", "libx264"}),
          {"reordered.mp4", {"-c:v", "libx264", "-x264-params", "keyint=4:scenecut=0"}},
          {"browser.webm", {"-c:v", "libvpx", "-live", "1"}}}) {
        Arguments all = slides;
        ffmpeg::append(all, how);
        Json sent = job(R"({"segments": [[4000, 4200], [8000, 8200], [11000, 11200], [17000, 19000]]})");
        sent["key"] = import(make_numbered(home / name, 16, all));
        std::vector<int> shown(78, 450);
        for (int i = 0; i < 18; ++i) shown[i] = std::array{75, 225, 300}[i / 6];
        EXPECT_EQ(Frames(exported(sent)).numbers(), shown) << name;
    }
}

// A call in a browser does that when the line gets better or worse.
TEST_F(PictureTest, PictureThatChangesItsSizeStaysWhole) {
    const Arguments usual = {"-c:v", "libvpx"}, large = {"-c:v", "libvpx", "-vf", "scale=384:192"};
    make_numbered(home / "usual.webm", 1, usual);
    make_numbered(home / "large.webm", 1, large);
    write(home / "parts.txt", "file usual.webm\nfile large.webm\nfile usual.webm\n");
    run("ffmpeg", {"-f", "concat", "-i", home / "parts.txt", "-c", "copy", home / "call.webm"});
    Json sent = job(R"({"segments": [[500, 2500], [2600, 2700]]})");
    sent["key"] = import(home / "call.webm");
    const Frames clip(exported(sent));
    ASSERT_EQ(clip.count(), 63);
    for (int frame = 0; frame < 63; ++frame) {
        EXPECT_EQ(clip.number(frame), (frame < 60 ? frame + 15 : frame + 18) % 30) << frame;
        EXPECT_THAT(clip.at(frame, 16, 64), Shows(kRed)) << frame;
        EXPECT_THAT(clip.at(frame, 176, 64), Shows(kBlue)) << frame;
    }
}

TEST_F(PictureTest, NoFrameIsDoubledOrLostWherePiecesMeet) {
    make_numbered(video, 60.2, {"-preset", "ultrafast"});
    const std::pair<const char*, const char*> cases[] = {{R"({"segments": [[0, 60000]]})", "1 кусков"},
                                                         {R"({"segments": [[10, 60011]]})", "2 кусков"},
                                                         {R"({"segments": [[0, 60200]]})", "2 кусков"}};
    for (auto [changes, pieces] : cases) {
        const size_t logged = log().size();
        const Json sent = job(changes);
        EXPECT_EQ(Frames(exported(sent)).numbers(), shown_in_editor(sent, 1805)) << changes;
        EXPECT_THAT(log().substr(logged), HasSubstr(pieces));
    }
}

TEST_F(PictureTest, ZoomAndSpritesMoveOnTheirFrames) {
    make_numbered(video, 4);
    Json sent = job(R"({"segments": [[0, 400], [1000, 1300], [2000, 2300]], "stage": {"w": 256, "h": 192},
                        "content": {"x": 32, "y": 16, "w": 192, "h": 96}, "camera": []})");
    sent["backdrop_png"] = "data:image/png;base64," + png(256, 192, "0x20A040");
    sent["mask_png"] =
        png(192, 96, "white", "pad=208:96:16:color=black@0,crop=192:96:0:0");  // hides the left edge
    sent["chrome"] = {{"png", png(192, 16, "white")}, {"x", 32}, {"y", 0}};
    sent["cursor"]["png"] = png(64, 64, "white");
    sent["ripples"] = {{"png", png(32, 32, "0xF0DC00")},
                       {"slots", Json::parse("[[], [[7, 200, 120, 16, 1], [9, 0, 0, 2, 0]]]")}};
    for (int frame = 0; frame < 30; ++frame) {
        sent["camera"].push_back(frame % 3 == 0   ? Json{frame, 0, 0, 192, 96}
                                 : frame % 3 == 1 ? Json{frame, 0, 32, 64, 32}
                                                  : Json{frame, 112, 32, 80, 40});
        sent["cursor"]["track"].push_back(
            {frame, 8 * frame - 8, 144, frame % 2 ? 32 : 16, frame % 5 == 4 ? 0.5 : 1.0});
    }

    const Frames clip(exported(sent), 256, 192);
    ASSERT_EQ(clip.count(), 30);
    for (int frame = 0; frame < 30; ++frame) {
        SCOPED_TRACE(frame);
        EXPECT_THAT(clip.at(frame, 40, 80), Shows(kGreen));
        EXPECT_THAT(clip.at(frame, 100, 6), Shows(kWhite));
        EXPECT_THAT(clip.at(frame, 70, 80), Shows(frame % 3 == 2 ? kBlue : kRed));
        EXPECT_THAT(clip.at(frame, 200, 80), Shows(frame % 3 == 1 ? kRed : kBlue));
        EXPECT_EQ(clip.at(frame, 208, 128).is_near(kYellow, 40), frame == 7 || frame == 8);

        auto pointer_at = [&](int x, int y) { return clip.at(frame, 8 * frame + x, y).r; };
        EXPECT_NEAR(pointer_at(2, 150), frame % 5 == 4 ? 144 : 255, 30);
        EXPECT_EQ(pointer_at(2, 168) > 100, frame % 2 == 1);
        EXPECT_TRUE(frame < 2 || (pointer_at(-4, 150) > 100 && pointer_at(-12, 150) < 100));
    }
}

TEST_F(PictureTest, AreasAreHiddenAndLitOnTheirFrames) {
    make_numbered(video, 1);
    Json sent = job(
        R"({"blur": [[2, 4, 64, 32, 64, 64, 0, 15], [6, 8, 64, 32, 64, 64, 1, 64], [8, 9, 0, 94, 2, 2, 0, 1],
                                 [9, 10, 0, 94, 2, 2, 1, 2], [22, 26, 64, 32, 64, 64, 1, 64]],
                        "spot": {"runs": [[12, 14, 0, 32, 64, 64, 50, -1], [16, 18, 0, 32, 64, 64, 50, 0]]}})");
    sent["spot"]["masks"] = {png(32, 64, "white", "pad=64:64:color=black@0")};
    sent["segments"].clear();  // so many that the second piece begins at frame 24, in the last blur
    for (int ms = 0; ms < 1000; ms += 100) sent["segments"].push_back({ms, ms + 100});
    const Frames clip(exported(sent));
    ASSERT_EQ(clip.count(), 30);
    for (int frame = 0; frame < 30; ++frame) {
        SCOPED_TRACE(frame);
        const int pair = frame / 2;
        EXPECT_EQ(!clip.at(frame, 90, 64).is_near(kRed, 30) && clip.at(frame, 90, 64).b > 70,
                  pair == 1 || pair == 3 || pair == 11 || pair == 12);
        EXPECT_THAT(clip.at(frame, 160, 64), Shows(pair == 6 || pair == 8 ? Colour{20, 30, 100} : kBlue));
        EXPECT_THAT(clip.at(frame, 16, 64), Shows(kRed));
        EXPECT_THAT(clip.at(frame, 48, 64), Shows(pair == 8 ? Colour{100, 20, 20} : kRed));
    }
}

// The encoder looks some 40 frames ahead: what comes before that tells whether it got the same pictures.
TEST_F(PictureTest, HiddenAreaLeavesTheOtherPicturesAsTheyAre) {
    make_numbered(video, 3, {"-vf", "noise=alls=90"});
    auto first_frames = [&](const char* changes) {
        return run("ffmpeg", {"-i", exported(job(changes)), "-an", "-frames:v", "20", "-f", "framemd5", "-"});
    };
    EXPECT_EQ(first_frames(R"({"segments": [[0, 3000]], "blur": [[88, 90, 64, 32, 64, 64, 1, 16]]})"),
              first_frames(R"({"segments": [[0, 3000]]})"));
}

TEST_F(PictureTest, WebcamKeepsInStepAndChangesItsView) {
    make_numbered(video, 4);
    Json sent = job(R"({"segments": [[0, 1000], [1500, 3500]], "stage": {"w": 192, "h": 288},
                        "webcam": {"x": 0, "y": 96, "w": 192, "h": 96, "crop": [0, 0, 192, 96]},
                        "webcam_runs": [[20, 21, -1], [21, 23, 0]]})");
    sent["backdrop_png"] = png(192, 288, "0x20A040");
    sent["webcam"]["mask_png"] = png(192, 48, "white", "pad=192:96:color=black@0");
    sent["webcam_layouts"] = Json::array({sent["webcam"]});
    sent["webcam_layouts"][0]["y"] = 192;
    sent["webcam"]["ring_png"] = png(16, 16, "0xF0DC00", "pad=192:96:0:80:color=black@0");
    EXPECT_THAT(Frames(exported(sent), 192, 288).at(0, 50, 130), Shows(kGreen));
    EXPECT_THAT(log(), HasSubstr("файла камеры нет"));

    // It starts at frame 15 of the screen and ends at frame 75, then lingers for 15 frames.
    const auto camera = screenrec::camera_companion_paths(video);
    make_numbered(camera.video, 2);
    write(camera.description, screenrec::camera_json_text({500, 192, 96}, "Камера"));
    const fs::path file = exported(sent);
    const Frames clip(file, 192, 288);
    ASSERT_EQ(clip.count(), 90);
    for (int frame = 0; frame < 90; ++frame) {
        SCOPED_TRACE(frame);
        const int source = frame < 30 ? frame : frame + 15, filmed = std::clamp(source - 15, 0, 59);
        const bool moved = frame == 21 || frame == 22, at_home = !moved && frame != 20 && source < 90;
        EXPECT_EQ(clip.number(frame), source);
        EXPECT_THAT(clip.at(frame, 50, 130), Shows(at_home ? kRed : kGreen));
        EXPECT_THAT(clip.at(frame, 50, 226), Shows(moved ? kRed : kGreen));
        EXPECT_THAT(clip.at(frame, 50, 170), Shows(kGreen));
        EXPECT_EQ(clip.at(frame, 8, 184).is_near(kYellow, 40), at_home);
        EXPECT_TRUE(!(at_home || moved) || clip.number(frame, 0, moved ? 192 : 96) == filmed);
    }

    // Four pieces, two of them very short, and every frame still has its own time.
    const std::string times =
        run("ffprobe", {"-show_entries", "frame=pts_time", "-of", "default=nw=1:nk=1", file});
    int frame = 0;
    for (std::string_view time : base::split_lines(base::trim(times)))
        EXPECT_NEAR(base::parse_number(time).value_or(-1), frame++ / 30.0, 0.0002);
}

TEST_F(PictureTest, HdrOfAPhoneGetsUsualColours) {
    for (const std::string transfer : {"smpte2084", "arib-std-b67"}) {
        make_numbered(video, 1,
                      {"-vf",
                       "zscale=pin=bt709:tin=bt709:min=bt709:p=bt2020:m=bt2020nc:npl=203:t=" + transfer +
                           ",format=yuv420p10le",
                       "-color_primaries", "bt2020", "-color_trc", transfer});
        const fs::path clip = exported(job());
        const Frames frames(clip);
        EXPECT_EQ(frames.number(20), 20);
        EXPECT_THAT(frames.at(20, 40, 60), Shows(kRed)) << transfer;
        EXPECT_THAT(frames.at(20, 140, 60), Shows(kBlue)) << transfer;
        EXPECT_EQ(ffmpeg::probe_media(clip)->color_transfer, "bt709");
    }
}

TEST_F(PictureTest, AnimationsKeepTheirFramesAndColours) {
    make_numbered(video, 4, three_tracks(4));
    Json sent =
        job(R"({"format": "gif", "fps": 15, "segments": [[0, 1000], [2000, 3001]], "music": [{"file": "x",
                        "at_ms": -1, "len_ms": 0, "volume": 0}]})");
    const Frames gif(exported(sent));
    EXPECT_EQ(gif.numbers(), shown_in_editor(sent, 119));
    EXPECT_THAT(gif.around(3, 40, 60), Shows(kRed));

    sent["format"] = "webp";
    const fs::path file = exported(sent);
    const Frames webp(file);
    EXPECT_EQ(webp.numbers(), shown_in_editor(sent, 119));
    EXPECT_THAT(webp.at(3, 40, 60), Shows(kRed));
    EXPECT_TRUE(webp.at(3, 32, 8).is_near({255, 255, 255}, 1)) << webp.at(3, 32, 8);
    fs::resize_file(file, fs::file_size(file) - 2);
    EXPECT_FALSE(video_export::count_webp_frames(file));

    sent["segments"] = {{0, 60}};  // one frame is a still picture
    EXPECT_THAT(Frames(exported(sent)).at(0, 40, 60), Shows(kRed));

    // What doesn't change takes no room.
    make_numbered(video, 4, {"-vf", "noise=alls=90,trim=end_frame=1,tpad=stop_mode=clone:stop_duration=4"});
    const uint64_t size = fs::file_size(exported(sent));
    sent["segments"] = {{0, 4000}};
    EXPECT_LT(fs::file_size(exported(sent)), 10 * size);

    // What changes little from frame to frame has changed much in the end.
    make_numbered(video, 4, {"-vf", "fade=out:d=4"});
    EXPECT_THAT(Frames(exported(sent)).at(59, 40, 60), Shows(Colour{3, 1, 1}));
}
