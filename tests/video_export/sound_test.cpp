#include "video_export/sound.h"

#include "base/disk.h"
#include "screenrec/screenrec.h"
#include "video_export/exporting.h"

namespace {

using SoundTest = ExportTest;

constexpr double kMusicHz = 3000, kCleanHz = 5000;

fs::path make_tone(const fs::path& file, const std::string& expression, double seconds) {
    fs::create_directories(file.parent_path());
    run("ffmpeg",
        {"-f", "lavfi", "-i", fmt::format("aevalsrc='{}':s=48000:d={}", expression, seconds), file});
    return file;
}

}  // namespace

TEST_F(SoundTest, TracksAreChosenLevelledAndFiltered) {
    make_numbered(video, 1, three_tracks(1));
    make_tone(screenrec::clean_mic_path(video), "0.25*sin(2*PI*5000*t)", 1);
    // What was mixed or levelled goes through the limiter, which brings its limit to full scale.
    constexpr double kLimited = 1 / 0.95;
    struct Case {
        const char* changes;
        double mix, sys, mic, clean;
    };
    for (const Case& wanted : {
             Case{"{}", 0.25, 0, 0, 0},
             Case{R"({"audio": "mic", "volume": {"mic": 200}})", 0, 0, 0.5 * kLimited, 0},
             Case{R"({"volume": {"sys": 50}})", 0, 0.125 * kLimited, 0.177 * kLimited, 0},
             Case{R"({"filters": {"sys": [{"id": "g", "type": "gain", "db": -6}]}})", 0, 0.125 * kLimited,
                  0.177 * kLimited, 0},
             Case{R"({"mic_clean": true})", 0, 0.25 * kLimited, 0, 0.177 * kLimited},
         }) {
        SCOPED_TRACE(wanted.changes);
        const Sound sound(exported(job(wanted.changes)));
        for (auto [hz, level] : {std::pair{kMixHz, wanted.mix},
                                 {kSysHz, wanted.sys},
                                 {kMicHz, wanted.mic},
                                 {kCleanHz, wanted.clean}})
            EXPECT_NEAR(sound.level(hz, 500), level, 0.02) << hz;
    }
    EXPECT_TRUE(ffmpeg::probe_media(exported(job(R"({"audio": "none"})")))->audio_channels.empty());
}

TEST_F(SoundTest, TheTracksOfOtherRecordersAreNoSidesOfOurs) {
    Json sent = job(R"({"volume": {"mix": 50}, "filters": {"mic": [{"id": "p", "type": "vst3",
        "path": "/removed.vst3", "cid": "0123456789abcdef0123456789ABCDEF", "name": "P"}]}})");
    sent["key"] = import(make_numbered(home / "film.mkv", 1, three_tracks(1)));
    const Sound sound(exported(sent));
    EXPECT_NEAR(sound.level(kMixHz, 500), 0.125, 0.02);
    EXPECT_NEAR(sound.level(kSysHz, 500), 0, 0.02);
}

TEST_F(SoundTest, TheSpeechOfAFilmInSurroundStaysLoud) {
    Json sent = job("{}");
    sent["key"] = import(make_numbered(
        home / "film.mkv", 1,
        {"-f", "lavfi", "-i", "aevalsrc='0|0|0.5*sin(2*PI*400*t)|0|0|0':c=5.1:s=48000:d=1", "-c:a", "ac3"}));
    EXPECT_NEAR(Sound(exported(sent)).level(400, 500), 0.354, 0.03) << "in each ear, 3 dB less";
}

TEST_F(SoundTest, SoundFollowsTheCutsAcrossChunks) {
    // In its second n the tone has (n + 1) · 200 Hz.
    make_numbered(video, 24,
                  {"-f", "lavfi", "-i", "aevalsrc='0.25*sin(2*PI*200*(floor(t)+1)*t)':s=48000:d=24"});
    Json sent = job(R"({"segments": [[0, 1000, 200, 0], [1000, 1200, 200, 1]]})");
    for (int second = 2; second < 20; ++second)
        sent["segments"].push_back({1000 * second + 800, 1000 * second + 1000});
    const Sound sound(exported(sent));
    EXPECT_GT(sound.level(200, 20), 0.15);
    EXPECT_NEAR(sound.level(400, 250), 0, 0.01);
    for (int second = 2; second < 20; ++second)
        for (int into : {10, 90})
            EXPECT_NEAR(sound.level(200 * (second + 1), 200 * second + into), 0.25, 0.02) << second;
}

TEST_F(SoundTest, SoundThatBeginsLateOrBreaksOffStaysInStep) {
    // In its second n the tone has (n + 1) · 200 Hz; the file holds none of it in the seconds 0 and 2.
    for (const char* name : {"a.mkv", "a.ts"}) {
        SCOPED_TRACE(name);
        Json sent = job(R"({"segments": [[0, 4000]]})");
        sent["key"] = import(
            make_numbered(home / name, 4,
                          {"-f", "lavfi", "-i", "aevalsrc='0.25*sin(2*PI*200*(floor(t)+1)*t)':s=48000:d=4",
                           "-af", "aselect='mod(floor(t),2)'", "-c:v", "libx264", "-c:a", "ac3"}));
        const Sound sound(exported(sent));
        EXPECT_NEAR(sound.level(400, 850), 0, 0.01);
        EXPECT_NEAR(sound.level(400, 1850), 0.25, 0.02);
        EXPECT_NEAR(sound.level(800, 2850), 0, 0.01);
        EXPECT_NEAR(sound.level(800, 3100), 0.25, 0.02);
    }
}

TEST_F(SoundTest, SoundThatChangesItsFormStaysInStep) {
    // Advertising in stereo, the film in surround: in its second n the tone has (n + 1) · 200 Hz.
    std::string broadcast;
    for (const char* channels : {"2", "6"}) {
        const fs::path part = home / "part.ac3";
        const int first = *channels == '2' ? 1 : 3;
        const std::string tone =
            fmt::format("aevalsrc='0.25*sin(2*PI*200*(floor(t)+{})*t)':s=48000:d=2", first);
        ASSERT_TRUE(base::run_process({.program = "ffmpeg",
                                       .arguments = {"-y", "-f", "lavfi", "-i", tone, "-ac", channels, part}})
                        ->status.ok());
        broadcast += *base::read_file(part);
    }
    write(home / "whole.ac3", broadcast);
    for (const char* filters : {"[]", R"([{"id": "i", "type": "invert"}])"}) {
        SCOPED_TRACE(filters);
        Json sent = job(R"({"segments": [[0, 1000], [1500, 4000]]})");
        sent["filters"] = {{"mix", Json::parse(filters)}};
        sent["key"] = import(make_numbered(home / "film.mkv", 4,
                                           {"-i", home / "whole.ac3", "-c:v", "libx264", "-c:a", "copy"}));
        const Sound sound(exported(sent));
        for (const auto& [hz, ms] : {std::pair{200, 500}, {400, 1250}, {600, 2000}, {800, 3000}})
            EXPECT_GT(sound.level(hz, ms), 0.1) << hz;
    }
}

TEST_F(SoundTest, SoundIsWholeBeforeTheFirstPictureAndOnDiscs) {
    const fs::path picture = make_numbered(home / "picture.mp4", 6, {"-c:v", "libx264"});
    // The time stamps of a disc's sound stray by one of its frames now and then.
    const Arguments strays = {"-c:a", "ac3", "-bsf:a", "setts=PTS+not(mod(N+1\\,40))*0.97*DURATION"};
    for (const auto& [name, late, how] : {std::tuple{"a.flv", "1.5", Arguments{"-c:a", "aac"}},
                                          {"b.ts", "1.5", Arguments{"-c:a", "aac"}},
                                          {"c.mkv", "0", strays}}) {
        SCOPED_TRACE(name);
        Arguments all = {"-f",         "lavfi", "-i",   "aevalsrc=0.25*sin(2*PI*400*t):s=48000:d=6",
                         "-itsoffset", late,    "-i",   picture,
                         "-map",       "1:v",   "-map", "0:a"};
        ffmpeg::append(all, how);
        all.push_back(home / name);
        run("ffmpeg", all);
        Json sent = job(R"({"segments": [[0, 150], [200, 5200]]})");
        sent["key"] = import(home / name);
        const Sound sound(exported(sent));
        EXPECT_GT(sound.level(400, 20), 0.2);
        for (int ms = 200; ms < 5000; ms += 50) ASSERT_GT(sound.level(400, ms), 0.2) << ms;
    }
}

TEST_F(SoundTest, SoundIsFoundThatLiesLongBeforeItsSlides) {
    // In its second n the tone has (n + 1) · 200 Hz. The encoder holds the slides back to the end.
    Json sent = job(R"({"segments": [[0, 1000], [11000, 13000]]})");
    sent["key"] = import(
        make_numbered(home / "slides.mkv", 30,
                      {"-f", "lavfi", "-i", "aevalsrc='0.25*sin(2*PI*200*(floor(t)+1)*t)':s=48000:d=30",
                       "-vf", "select='not(mod(n,150))'", "-fps_mode", "passthrough", "-c:v", "libx264"}));
    const Sound sound(exported(sent));
    for (const auto& [hz, ms] : {std::pair{200, 500}, {2400, 1500}, {2600, 2500}})
        EXPECT_NEAR(sound.level(hz, ms), 0.25, 0.03) << hz;
}

TEST_F(SoundTest, MixHasItsLengthToTheSampleWhenTheSourceIsShorter) {
    using namespace video_export;
    const SoundTrack track{.name = "mix", .source = {make_tone(home / "short.m4a", "0.1", 1), 0, true}};
    ASSERT_TRUE(render_sound({"ffmpeg", out}, {{0, 2000, 2000}, {3000, 6000, 1500}}, {track}, [](double) {}))
        << log();
    EXPECT_EQ(base::size_of(out / kMixFile), 672'000u);
}

TEST_F(SoundTest, MusicIsFoundBesideTheAnchorAndGivesWayToSpeech) {
    make_numbered(video, 4, {"-f", "lavfi", "-i", "aevalsrc='0.5*sin(2*PI*400*t)*gt(t,2)':s=48000:d=4"});
    Json sent = job(R"({"segments": [[0, 4000]], "music": [{"file": "rec-1.video-music-1.wav", "at_ms": 1000,
                        "len_ms": 2500, "offset_ms": 1000, "volume": 50, "duck": true}]})");
    EXPECT_EQ(queue.start(sent).error().text, "Файл музыки не найден — выберите его на дорожке заново.");

    make_tone(beside_anchor("video-music-1.wav"), "0.4*sin(2*PI*3000*t)*gt(t,1)", 5);
    const Sound sound(exported(sent));
    const double alone = sound.level(kMusicHz, 1020);
    EXPECT_NEAR(sound.level(kMusicHz, 880), 0, 0.01);
    EXPECT_NEAR(alone, 0.2 / std::numbers::sqrt2, 0.02);
    EXPECT_LT(sound.level(kMusicHz, 3000), alone / 3);
    EXPECT_NEAR(sound.level(kMixHz, 3880), 0.5, 0.03);

    sent["audio"] = "none";
    const Sound only_music(exported(sent));
    EXPECT_NEAR(only_music.level(kMusicHz, 3380), alone, 0.02);
    EXPECT_NEAR(only_music.level(kMusicHz, 3880), 0, 0.01);
}
