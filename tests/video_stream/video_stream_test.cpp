#include "video_stream/video_stream.h"

#include <future>

#include "base/channel.h"
#include "base/disk.h"
#include "ffmpeg/ffmpeg.h"
#include "support/manual_clock.h"
#include "support/videos.h"
#include "video_stream/folder.h"
#include "video_stream/streams.h"

using base::Json;
using testing::HasSubstr;
using namespace video_stream;
using namespace std::chrono_literals;

namespace {

class PlaybackTest : public TempHome {
protected:
    ~PlaybackTest() override { ::setenv("PATH", old_path_.c_str(), 1); }
    void replace_converter(const std::string& script) {
        write(home / "bin/ffmpeg", "#!/bin/sh\n" + script);
        ::chmod((home / "bin/ffmpeg").c_str(), 0755);
        fs::create_symlink(*base::find_program("ffprobe"), home / "bin/ffprobe");
        ::setenv("PATH", fmt::format("{}:{}", (home / "bin").native(), old_path_).c_str(), 1);
    }
    std::string open(const fs::path& file) { return playback.open_stream(file).value()["sid"]; }
    fs::path segment(auto& server, const std::string& sid, int number) {
        auto answer = server.serve(fmt::format("{}/seg{}.ts", sid, number));
        EXPECT_EQ(answer.status, 200) << answer.body;
        write(home / "segment.ts", answer.body);
        return home / "segment.ts";
    }
    std::pair<std::string, Json> end_of_copy() {
        while (auto event = events.receive_for(120s))
            if (event->first != "preview:progress") return *event;
        return {};
    }
    // Neither its odd size nor its 10 bits in 4:2:2 would play.
    fs::path make_awkward() {
        return videos::make_numbered(home / "awkward.mkv", 3,
                                     {"-vf", "scale=190:95", "-c:v", "ffv1", "-pix_fmt", "yuv422p10le"});
    }
    static std::string form_of(const fs::path& file) {
        return videos::run("ffprobe",
                           {"-show_entries", "stream=codec_name,height,pix_fmt", "-of", "csv=p=0", file});
    }

    ManualClock clock;  // no segment is ever late
    base::Channel<std::pair<std::string, Json>> events;
    Playback playback{[this](std::string name, Json payload) { events.send({name, payload}); }};

private:
    const std::string old_path_ = ::getenv("PATH");
};

}  // namespace

TEST(StreamSession, RestOfLessThanHalfASecondIsNoSegment) {
    for (auto [seconds, count] : {std::pair{10.4, 5u}, {10.5, 6u}, {10.0, 5u}, {0.3, 1u}})
        EXPECT_EQ(StreamSession{.duration_sec = seconds}.segments(), count) << seconds;
    EXPECT_THAT(StreamSession{.duration_sec = 3}.playlist(),
                testing::EndsWith("#EXTINF:2.000,\nseg0.ts\n#EXTINF:1.000,\nseg1.ts\n#EXT-X-ENDLIST\n"));
}

TEST_F(PlaybackTest, SegmentsOfEveryRunFitTogether) {
    StreamConverter converter;
    Streams streams(converter, clock);
    const fs::path video = videos::make_numbered(home / "Созвон (1).avi", 90, {"-q:v", "2"});
    const StreamSession session = streams.open(video, preview_copy_name(video).value()).value();
    const std::string& sid = session.sid;
    EXPECT_THAT(streams.serve("/" + sid + "/index.m3u8").body, HasSubstr("seg44.ts\n#EXT-X-ENDLIST"));
    std::optional<double> offset;
    for (int number : {42, 43, 3, 44}) {
        const fs::path file = segment(streams, sid, number);
        const std::vector<int> frames = videos::Frames(file).numbers();
        ASSERT_EQ(frames.size(), 60u);
        EXPECT_EQ(frames.front(), 60 * number);
        const double start =
            std::stod(videos::run("ffprobe", {"-show_entries", "format=start_time", "-of", "csv=p=0", file}));
        if (!offset) offset = start - 2 * number;
        EXPECT_NEAR(start, *offset + 2 * number, 0.001);
        // It didn't work its way there from the beginning.
        EXPECT_FALSE(fs::exists(session.segment_file(0)));
    }
    for (const char* name :
         {"seg45.ts", "seg.ts", "seg+3.ts", "seg4294967296.ts", "seg3.ts/", "../seg3.ts", "live.m3u8"})
        EXPECT_EQ(streams.serve(sid + "/" + name).status, 404) << name;
    EXPECT_EQ(streams.serve("0123456789abcdef/seg3.ts").body, "поток закрыт");
}

TEST_F(PlaybackTest, BroadcastStreamIsTakenUpBetweenItsKeyFrames) {
    // In its second n the tone has (n + 1) · 200 Hz.
    const fs::path video = videos::make_numbered(
        home / "a.ts", 17,
        {"-f", "lavfi", "-i", "aevalsrc='0.25*sin(2*PI*200*(floor(t)+1)*t)':c=stereo:s=48000:d=17", "-c:v",
         "libx264"});
    StreamConverter converter;
    Streams streams(converter, clock);
    const std::string sid = streams.open(video, preview_copy_name(video).value()).value().sid;
    for (int number : {7, 2}) {
        const fs::path file = segment(streams, sid, number);
        const std::vector<int> frames = videos::Frames(file).numbers();
        ASSERT_EQ(frames.size(), 60u);
        EXPECT_EQ(frames.front(), 60 * number);
        EXPECT_EQ(frames.back(), 60 * number + 59);
        const videos::Sound sound(file);
        EXPECT_NEAR(sound.level(200 * (2 * number + 1), 850), 0.25, 0.03);
        EXPECT_NEAR(sound.level(200 * (2 * number + 2), 1050), 0.25, 0.03);
    }
}

TEST_F(PlaybackTest, PictureThatStandsHasTheSoundOfItsMoment) {
    // In its second n the tone has (n + 1) · 100 Hz.
    const auto slides = [&](const char* name, const ffmpeg::Arguments& how, const char* sound = "") {
        ffmpeg::Arguments all = {
            "-f",
            "lavfi",
            "-i",
            fmt::format("aevalsrc='0.25*sin(2*PI*100*(floor(t)+1)*t)':c=stereo:s=48000:d=60{}", sound),
            "-vf",
            "select='lt(n,3)+not(mod(n,210))'",
            "-fps_mode",
            "passthrough"};
        ffmpeg::append(all, how);
        return videos::make_numbered(home / name, 48, all);
    };
    StreamConverter converter;
    Streams streams(converter, clock);
    // As browsers write them, with pictures in another order, and with sound that was written long before
    // them.
    for (const fs::path& video : {slides("a.webm", {"-c:v", "libvpx", "-live", "1"}),
                                  slides("b.mp4", {"-c:v", "libx264", "-x264-params", "keyint=4:scenecut=0"}),
                                  slides("d.mkv", {"-c:v", "libx264"})}) {
        const std::string sid = streams.open(video, preview_copy_name(video).value()).value().sid;
        for (auto [number, slide] : {std::pair{12, 630}, {28, 1260}}) {
            const fs::path file = segment(streams, sid, number);
            EXPECT_EQ(videos::Frames(file).numbers(), std::vector<int>(60, slide)) << video << number;
            EXPECT_NEAR(videos::Sound(file).level(100 * (2 * number + 1), 500), 0.25, 0.03) << number;
        }
    }
    // Where nobody speaks any more there is silence: a segment would wait for more sound.
    const fs::path video = slides("c.mkv", {"-c:v", "libx264"}, ",atrim=end=5");
    const fs::path silent = segment(streams, streams.open(video, "c").value().sid, 11);
    EXPECT_EQ(videos::Frames(silent).numbers(), std::vector<int>(60, 630));
    EXPECT_NEAR(videos::Sound(silent).level(2300, 500), 0, 0.01);
}

TEST_F(PlaybackTest, OnlySlidesAndFilmsThatEndApartNeedAStream) {
    const auto film = [&](const char* name, const char* pictures, ffmpeg::Arguments more = {}) {
        ffmpeg::Arguments how = {"-vf", pictures, "-fps_mode", "passthrough", "-c:v", "libx264"};
        ffmpeg::append(how, more);
        return videos::make_numbered(home / name, 20, how);
    };
    const fs::path slides = film("slides.mp4", "select=not(mod(n\\,150))");  // at 0, 5, 10 and 15 s
    const fs::path keyed =
        film("keyed.mp4", "select=lt(n\\,5)+not(mod(n\\,60))", {"-x264-params", "keyint=7:scenecut=0"});
    const fs::path mixed = film("mixed.mp4", "select=lt(n\\,240)+eq(n\\,360)+gt(n\\,480)");
    const fs::path even = film("even.mp4", "null", {"-g", "600", "-bf", "16", "-b_strategy", "0"});
    const fs::path slow = film("slow.mp4", "fps=1");
    const fs::path late = film("late.mp4", "setpts=PTS+8/TB");
    const auto with_sound = [&](const char* name, const char* start, const char* length) {
        videos::run("ffmpeg", {"-i", even, "-itsoffset", start, "-f", "lavfi", "-t", length, "-i", "sine",
                               "-c:v", "copy", home / name});
        return home / name;
    };
    const fs::path silent = with_sound("silent.mp4", "0", "7"), silent_mkv = with_sound("s.mkv", "0", "7");
    const fs::path heard_late = with_sound("heard.mp4", "8", "11.7");
    for (const auto& [video, place, needed] : {std::tuple{slides, 0.0, true},
                                               {slides, 7.3, true},
                                               {slides, 17.0, true},
                                               {keyed, 3.0, true},
                                               {keyed, 5.0, true},
                                               {keyed, 9.0, true},
                                               {mixed, 7.0, false},
                                               {mixed, 9.0, true},
                                               {mixed, 13.0, true},
                                               {mixed, 17.0, false},
                                               {even, 0.0, false},
                                               {even, 12.3, false},
                                               {even, 19.5, false},
                                               {slow, 7.5, false},
                                               {late, 3.0, false},
                                               {late, 10.0, false},
                                               {silent, 3.0, true},
                                               {silent_mkv, 12.3, true},
                                               {heard_late, 12.3, false},
                                               {home / "none.mp4", 3.0, false}})
        EXPECT_EQ(playback.needs_stream(video, place), needed) << video << place;
    EXPECT_TRUE(playback.needs_stream(silent, std::nullopt));
    EXPECT_FALSE(playback.needs_stream(slides, std::nullopt));
}

TEST_F(PlaybackTest, PictureThatGrowsMidwayGoesOn) {
    videos::make_numbered(home / "small.webm", 3, {"-c:v", "libvpx"});
    videos::make_numbered(home / "large.webm", 3, {"-vf", "scale=384:192", "-c:v", "libvpx"});
    write(home / "parts.txt", "file small.webm\nfile large.webm\n");
    videos::run("ffmpeg", {"-f", "concat", "-i", home / "parts.txt", "-c", "copy", home / "call.webm"});
    const std::string sid = open(home / "call.webm");
    const std::vector<int> frames = videos::Frames(segment(playback, sid, 1)).numbers();
    ASSERT_EQ(frames.size(), 60u);
    for (int i = 0; i < 60; ++i) EXPECT_EQ(frames[i], (60 + i) % 90);
}

TEST_F(PlaybackTest, StreamThatWasLeftHoldsItsFileNoLonger) {
    struct : base::Clock {
        int64_t millis() const override { return 10 * ++looks; }
        mutable std::atomic<int> looks = 0;
    } waits;
    const fs::path file = make_awkward();
    replace_converter("exec sleep 1000");
    StreamConverter converter([] { return std::vector<ffmpeg::Encoder>(1); });
    Streams streams(converter, waits);
    const std::string left = streams.open(file, "a").value().sid;
    const std::string watched = streams.open(file, "a").value().sid;
    // The player's last request waits, and must not start the converter anew.
    auto answer = std::async(std::launch::async, [&] { return streams.serve(watched + "/seg0.ts").body; });
    while (waits.looks < 3) base::sleep_ms(1);
    streams.leave(left);
    EXPECT_TRUE(converter.folder());
    streams.leave(watched);
    EXPECT_EQ(answer.get(), "поток закрыт");
    EXPECT_FALSE(converter.folder());
}

TEST_F(PlaybackTest, AClosedPageHoldsNoFileNorOneThatItIsOpening) {
    const fs::path file = make_awkward();
    replace_converter("exec sleep 1000");
    StreamConverter converter([] { return std::vector<ffmpeg::Encoder>(1); });
    Streams streams(converter);
    const StreamSession watched = streams.open(file, "a").value();
    EXPECT_TRUE(converter.supervise(watched, 0));
    fs::remove(home / "bin/ffprobe");  // a link
    write(home / "bin/ffprobe", fmt::format("#!/bin/sh\ncd {}\n>asked\nuntil [ -e go ]; do sleep 0.01; done\n"
                                            "echo 3\n",
                                            home.native()));
    ::chmod((home / "bin/ffprobe").c_str(), 0755);
    auto opening = std::async(std::launch::async, [&] { return streams.open(file, "b"); });
    while (!fs::exists(home / "asked")) base::sleep_ms(1);
    streams.page_closed();
    EXPECT_FALSE(converter.folder());
    write(home / "go", "");
    EXPECT_FALSE(opening.get());
    EXPECT_TRUE(streams.open(file, "b")) << "from the next page";
}

TEST_F(PlaybackTest, AnyPictureBecomesOneThatPlays) {
    const fs::path file = make_awkward();
    EXPECT_THAT(form_of(segment(playback, open(file), 0)), HasSubstr("h264,94,yuv420p"));

    EXPECT_EQ(*playback.make_preview(file), nullptr);
    const auto [name, ready] = end_of_copy();
    ASSERT_EQ(name, "preview:ready") << ready;
    EXPECT_EQ(ready["file"], file.native());
    EXPECT_THAT(form_of(ready["path"].get<std::string>()), HasSubstr("h264,94,yuv420p"));
    EXPECT_EQ(*playback.make_preview(file), ready["path"]);
    EXPECT_EQ(*playback.open_stream(file), (Json{{"copy", ready["path"]}}));
}

TEST_F(PlaybackTest, SoundOnlyGetsATableOfItsPlaces) {
    const fs::path tape = home / "old tape.MP3", radio = home / "radio.aac", call = home / "call.amr",
                   joined = home / "joined.opus";
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "sine=d=3", "-write_xing", "0", tape});
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "sine=d=3", radio});
    std::string frames = "#!AMR\n";
    for (int i = 0; i < 150; ++i) frames += "\x3c" + std::string(31, '\x15');
    write(call, frames);
    std::string parts;
    for (int i = 0; i < 2; ++i) {
        videos::run("ffmpeg", {"-y", "-f", "lavfi", "-i", "sine=d=1.5", joined});
        EXPECT_FALSE(playback.is_endless(joined));
        parts += *base::read_file(joined);
    }
    write(joined, parts);
    EXPECT_TRUE(playback.is_endless(joined));
    for (const auto& [file, codec] :
         {std::pair{tape, "mp3"}, {radio, "aac"}, {call, "amr_nb"}, {joined, "opus"}}) {
        EXPECT_EQ(*playback.make_preview(file), nullptr);
        const auto [name, ready] = end_of_copy();
        ASSERT_EQ(name, "preview:ready") << ready;
        const auto copy = ready["path"].get<std::string>();
        EXPECT_THAT(form_of(copy), HasSubstr(codec));
        EXPECT_NEAR(*ffmpeg::ffprobe_duration(copy), 3, 0.1);
    }
}

TEST_F(PlaybackTest, HalfACopyIsNotKeptWhenItsDiskWasPulledOut) {
    const fs::path tape = home / "tape.mp3";
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "sine=d=1", tape});
    replace_converter(
        fmt::format("{} \"$@\" && case \"$*\" in *'-c:a copy'*) rm {}; echo 'Input/output error' >&2;; esac",
                    base::find_program("ffmpeg")->native(), tape.native()));
    ASSERT_TRUE(playback.make_preview(tape));
    EXPECT_EQ(end_of_copy().first, "preview:error");
    EXPECT_THAT(base::entries_of(copies_dir()), testing::IsEmpty());
}

TEST_F(PlaybackTest, CopyAskedForTwiceIsMadeOnce) {
    const fs::path file = make_awkward();
    {
        const base::BackgroundPause recording;
        for (int i = 0; i < 2; ++i) EXPECT_EQ(*playback.make_preview(file), nullptr);
    }
    EXPECT_EQ(end_of_copy().first, "preview:ready");
    EXPECT_THAT(playback.in_use(), testing::IsEmpty());
    EXPECT_EQ(base::running_children(), 0u);
    EXPECT_EQ(events.size(), 0u);
}

TEST_F(PlaybackTest, CopyOfADeletedRecordIsNotFinished) {
    const fs::path file = make_awkward();
    const base::BackgroundPause recording;
    ASSERT_TRUE(playback.make_preview(file));
    playback.remove_copies(home / "another.avi");
    EXPECT_THAT(playback.in_use(), testing::SizeIs(1));
    fs::remove(file);
    playback.remove_copies(file);
    EXPECT_THAT(playback.in_use(), testing::IsEmpty());
    EXPECT_THAT(base::entries_of(copies_dir()), testing::IsEmpty());
    EXPECT_EQ(events.size(), 0u);
}

TEST_F(PlaybackTest, WhatCannotBeConvertedSaysSo) {
    write(home / "text.avi", "text");
    EXPECT_EQ(playback.open_stream(home / "text.avi").error().text, "ролик не читается");
    EXPECT_THAT(playback.open_stream(home / "gone.avi").error().text, HasSubstr("не найден"));
    ASSERT_TRUE(playback.make_preview(home / "text.avi"));
    EXPECT_THAT(end_of_copy().second["message"].dump(), HasSubstr("предпросмотр не собрался"));

    videos::run("ffmpeg", {"-f", "lavfi", "-i", "sine=d=3", home / "sound.wav"});
    const auto answer = playback.serve(open(home / "sound.wav") + "/seg0.ts");
    EXPECT_EQ(answer.status, 500);
    EXPECT_THAT(answer.body, HasSubstr("FFmpeg не пережимает ролик"));

    // Two frames of a week each.
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "color=r=1/600000", "-frames:v", "2", "-c:v", "ffv1",
                           home / "endless.mkv"});
    EXPECT_EQ(playback.open_stream(home / "endless.mkv").error().text, "ролик не читается");
}

TEST_F(PlaybackTest, ProcessorStandsInForAVideoCardThatFails) {
    StreamConverter converter([] {
        return std::vector<ffmpeg::Encoder>{{"card", {"-c:v", "no_such_encoder"}},
                                            StreamConverter::usual_encoders().back()};
    });
    Streams streams(converter, clock);
    const StreamSession session = streams.open(make_awkward(), "a").value();
    EXPECT_THAT(session.folder.native(), HasSubstr("1080p"));
    EXPECT_EQ(streams.serve(session.sid + "/seg0.ts").status, 200);
    EXPECT_FALSE(converter.uses_video_card());
}

TEST_F(PlaybackTest, HousekeepingRemovesTheOldAndTheAbandoned) {
    const fs::path folder = copies_dir();
    auto make = [&](const char* name, std::chrono::minutes age) {
        write(folder / name, "1234567890");
        fs::last_write_time(folder / name, fs::file_time_type::clock::now() - age);
    };
    make("expired.mp4", std::chrono::days(61));
    make("abandoned.part.mp4", 30min);
    make("growing.part.mp4", 1min);
    make("headless.720p.hls/seg0.ts", 0min);
    make("oldest.720p.hls/index.m3u8", 3h);
    make("older.mp4", 2h);
    make("newest.720p.hls/index.m3u8", 1h);
    prune_copies(20);
    EXPECT_THAT(base::entries_of(folder),
                testing::UnorderedElementsAre(folder / "growing.part.mp4", folder / "older.mp4",
                                              folder / "newest.720p.hls"));

    // The place of older versions is emptied, but no link there is followed.
    ::setenv("TMPDIR", home.c_str(), 1);
    base::ScopeGuard restore([] { ::unsetenv("TMPDIR"); });
    write(home / "documents/precious.mp4", "x");
    fs::create_directory(home / "korvel");
    fs::create_directory_symlink(home / "documents", home / "korvel/preview");
    prune_preview_copies();
    EXPECT_TRUE(fs::exists(home / "documents/precious.mp4"));
    fs::remove(home / "korvel/preview");
    write(home / "korvel/preview/moved.mp4", "x");
    prune_preview_copies();
    EXPECT_TRUE(fs::exists(folder / "moved.mp4"));
    EXPECT_FALSE(fs::exists(home / "korvel/preview"));
}
