#include "ffmpeg/ffmpeg.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <cmath>
#include <cstring>
#include <fstream>

#include "base/hash.h"
#include "base/process.h"
#include "base/time.h"
#include "models/models.h"
#include "support/eventually.h"
#include "support/temp_home.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class FfmpegTest : public TempHome {
protected:
    FfmpegTest() : old_path_(std::getenv("PATH")) {}
    ~FfmpegTest() override {
        ::setenv("PATH", old_path_.c_str(), 1);
        EXPECT_EQ(base::running_children(), 0u);
    }

    // Media made by the converter itself: what to make, in its own words.
    std::filesystem::path make(const std::string& name, std::vector<std::string> arguments) {
        auto file = home / name;
        arguments.insert(arguments.begin(), {"-v", "error", "-y", "-f", "lavfi"});
        arguments.push_back(file.native());
        auto made = base::run_process({.program = "ffmpeg", .arguments = arguments});
        EXPECT_TRUE(made && made->status.ok()) << made->errors;
        return file;
    }
    // A converter that does what the script says.
    std::filesystem::path script(const std::string& text) {
        auto file = home / "bin/ffmpeg";
        write(file, "#!/bin/sh\n" + text);
        ::chmod(file.c_str(), 0755);
        ::setenv("PATH", ((home / "bin").string() + ":" + old_path_).c_str(), 1);
        return file;
    }

    base::CancelFlag cancel;

private:
    std::string old_path_;
};

double level(std::span<const float> samples) {
    double power = 0;
    for (float sample : samples) power += sample * sample;
    return std::sqrt(power / static_cast<double>(samples.size()));
}

}  // namespace

TEST_F(FfmpegTest, AnyMediaBecomesSamples) {
    auto sound = make("s.wav", {"-i", "sine=frequency=440:sample_rate=44100:duration=1", "-ac", "2"});
    auto samples = ffmpeg::decode_f32_16k(sound, cancel);
    ASSERT_TRUE(samples) << samples.error().text;
    EXPECT_NEAR(samples->size(), 16'000, 20);
    EXPECT_NEAR(level(*samples), 0.125 / std::sqrt(2), 0.005);

    auto film = make("film — «ё».mkv",
                     {"-i", "testsrc=duration=0.5:size=64x64", "-f", "lavfi", "-i", "sine=duration=0.5"});
    EXPECT_NEAR(ffmpeg::decode_f32_16k(film, cancel)->size(), 8'000, 400);
    EXPECT_NEAR(*ffmpeg::ffprobe_duration(film), 0.5, 0.05);
    EXPECT_FALSE(ffmpeg::ffprobe_duration(home / "none"));

    // How long one without a table was to be is only guessed.
    for (const char* table : {"0", "1"}) {
        auto guessed = make("a.mp3", {"-i", "sine=duration=2", "-write_xing", table});
        EXPECT_EQ(ffmpeg::find_sound_tracks(guessed, cancel).promised_seconds.has_value(), *table == '1');
    }

    // No sound in the seconds 0 and 2: silence stands in.
    for (const char* name : {"gaps.mkv", "gaps.ts"}) {
        auto gaps = make(name, {"-i", "testsrc=duration=4:size=64x64", "-f", "lavfi", "-i", "sine=duration=4",
                                "-af", "aselect='mod(floor(t),2)'", "-c:v", "libx264", "-c:a", "ac3"});
        samples = ffmpeg::decode_f32_16k(gaps, cancel);
        ASSERT_TRUE(samples) << samples.error().text;
        auto loudest = [&](double from) {
            return std::ranges::max(std::span(*samples).subspan(static_cast<size_t>(from * 16'000), 8'000));
        };
        for (int second = 0; second < 4; ++second)
            EXPECT_EQ(loudest(second + 0.25) > 0.05, second % 2 == 1) << name;
    }

    auto silent = make("silent.mkv", {"-i", "testsrc=duration=0.1:size=64x64"});
    write(home / "text.mp3", "no media at all");
    ASSERT_EQ(::mkfifo((home / "pipe.mp3").c_str(), 0600), 0);  // by another account
    for (const auto& file : {silent, home / "text.mp3", home / "none", home / "pipe.mp3"})
        EXPECT_EQ(ffmpeg::decode_f32_16k(file, cancel).error().text,
                  "файл повреждён или это не аудио и не видео");
}

TEST_F(FfmpegTest, WordsKeepTheirTimeWhereTheSoundChangesItsForm) {
    struct Case {
        const char* name;
        std::vector<std::string> before, after;
    };
    for (const Case& c : {
             Case{"joined.mp2", {"-ac", "1"}, {"-ac", "2"}},
             {"broadcast.ac3", {"-ac", "2"}, {"-ac", "6"}},
             {"faster.mp2", {"-ar", "44100"}, {"-ar", "48000"}},
             {"slower.mp2", {"-ar", "48000"}, {"-ar", "44100"}},
         }) {
        // Each part is silent in its first half.
        std::string both;
        for (auto options : {c.before, c.after}) {
            options.insert(options.begin(), {"-i", "sine=duration=5,adelay=5000:all=1"});
            both += *base::read_file(make(c.name, options));
        }
        write(home / c.name, both);
        auto samples = ffmpeg::decode_f32_16k(home / c.name, cancel);
        ASSERT_TRUE(samples) << c.name << samples.error().text;
        EXPECT_NEAR(samples->size(), 20 * 16'000, 2'000) << c.name;
        for (size_t second = 0; second < 20; ++second)
            EXPECT_EQ(level(std::span(*samples).subspan(second * 16'000 + 4'000, 8'000)) > 0.02,
                      second / 5 % 2 == 1)
                << c.name << " in second " << second;
    }
}

TEST_F(FfmpegTest, WhatCantBeDecodedIsTold) {
    // A telephone sends no sound while nobody speaks.
    const std::string speech = "\x3c" + std::string(31, '\x15');
    std::string call = "#!AMR\n";
    for (int i = 0; i < 300; ++i) call += i < 50 || i >= 250 ? speech : "\x7c";
    write(home / "call.amr", call);
    auto samples = ffmpeg::decode_f32_16k(home / "call.amr", cancel);
    ASSERT_TRUE(samples) << samples.error().text;
    EXPECT_NEAR(samples->size(), 6 * 16'000, 1'000);

    const std::vector<std::string> sound = {"-i",       "anoisesrc=duration=60", "-c:a", "aac", "-movflags",
                                            "faststart"};
    const auto whole = *base::read_file(make("a.m4a", sound));
    auto without = [&](const char* name, size_t from, size_t to) {
        std::string bytes = whole;
        write(home / name, bytes.replace(from, to - from, to - from, '\0'));
        return home / name;
    };
    const auto begun = without("begun.m4a", whole.size() / 4, whole.size());
    samples = ffmpeg::decode_f32_16k(begun, cancel);
    ASSERT_TRUE(samples) << samples.error().text;
    EXPECT_NEAR(samples->size(), 15 * 16'000, 32'000);
    EXPECT_TRUE(ffmpeg::find_sound_tracks(begun, cancel).breaks_off_at(15));
    EXPECT_FALSE(ffmpeg::find_sound_tracks(begun, cancel).breaks_off_at(59));

    const auto hollow = without("hollow.m4a", whole.size() / 8, whole.size() * 7 / 8);
    EXPECT_EQ(ffmpeg::decode_f32_16k(hollow, cancel).error().text,
              "файл повреждён или это не аудио и не видео")
        << "nobody would see that it isn't whole";
    const std::string key(32, '7');
    auto bought = make("bought.m4a", {"-i", "sine=duration=5", "-c:a", "aac", "-encryption_scheme",
                                      "cenc-aes-ctr", "-encryption_key", key, "-encryption_kid", key});
    EXPECT_EQ(ffmpeg::decode_f32_16k(bought, cancel).error().text, "файл защищён от копирования");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these need more addresses themselves
TEST_F(FfmpegTest, LongSoundEndsWithAnErrorWhenTheMemoryDoes) {
    script("exec cat /dev/zero\n");
    rlimit before{};
    ::getrlimit(RLIMIT_AS, &before);
    const rlimit scarce{rlim_t{1} << 30, before.rlim_max};
    ::setrlimit(RLIMIT_AS, &scarce);
    const base::ScopeGuard restore([&] { ::setrlimit(RLIMIT_AS, &before); });
    EXPECT_EQ(ffmpeg::decode_f32_16k(home / "a.wav", cancel).error().text,
              "недостаточно памяти для декодирования аудио");
}
#endif

TEST_F(FfmpegTest, AWavIsReadBeyondWhatItsHeadSays) {
    std::string wav = *base::read_file(make("s.wav", {"-i", "sine=duration=10", "-ar", "16000"}));
    const size_t data = wav.find("data") + 4;
    const uint32_t half = 160'000;
    auto seconds = [&](const std::string& bytes) {
        write(home / "s.wav", bytes);
        return ffmpeg::decode_f32_16k(home / "s.wav", cancel)->size() / 16'000.0;
    };
    EXPECT_EQ(seconds(wav + "LIST" + std::string(20'000, '\1')), 10) << "what isn't sound isn't heard";
    std::string filled = wav + std::string(4, '\0') + "\x20\x4e" + std::string(20'002, '\0');
    const auto length = static_cast<uint32_t>(filled.size() - 8);
    std::memcpy(filled.data() + 4, &length, sizeof length);
    EXPECT_EQ(seconds(filled), 10) << "nor is what the head knows of, whatever its name";
    for (size_t size : {size_t{4}, data}) std::memcpy(wav.data() + size, &half, sizeof half);
    EXPECT_EQ(seconds(wav), 10) << "its recorder lost its power";
    EXPECT_FALSE(ffmpeg::find_sound_tracks(home / "s.wav", cancel).breaks_off_at(10));
    write(home / "s.wav", "RIFF");
    EXPECT_FALSE(ffmpeg::decode_f32_16k(home / "s.wav", cancel));
}

TEST_F(FfmpegTest, NoSideOfStereoIsLost) {
    struct Case {
        const char* right;  // beside "sin(440*2*PI*t)"
        double amplitude;
    };
    const double half = std::sqrt(0.5);
    for (const Case& c : {
             Case{"sin(440*2*PI*t)", 2 * half},
             {"0", half},
             {"-sin(440*2*PI*t)", 1},
             {"-0.7*sin(440*2*PI*t)", 1},
             {"-2*sin(440*2*PI*t)", 2},
             {"sin(440*2*PI*t)*if(between(t\\,1\\,2)\\,-1\\,0.4)", 1},
         }) {
        auto file = make("s.wav", {"-i", fmt::format("aevalsrc=sin(440*2*PI*t)|{}:d=3:s=16000", c.right),
                                   "-c:a", "pcm_f32le"});
        auto samples = ffmpeg::decode_f32_16k(file, cancel);
        ASSERT_TRUE(samples) << samples.error().text;
        ASSERT_EQ(samples->size(), 48'000u);
        for (size_t second = 0; second < 3; ++second)
            EXPECT_NEAR(level(std::span(*samples).subspan(second * 16'000, 16'000)), c.amplitude * half, 0.01)
                << c.right << " in second " << second;
    }
}

TEST_F(FfmpegTest, EachMicrophoneOfAMixingDeskIsHeard) {
    struct Case {
        const char* name;  // Matroska doesn't say where a bare sound's channels belong
        size_t channels;
        bool all;
    };
    for (const Case& c : {Case{"three.mkv", 3, true},
                          {"desk.mkv", 6, true},
                          {"hall.mkv", 10, true},
                          {"studio.mkv", 64, true},
                          {"cinema.wav", 6, false}}) {
        // One after another for a quarter of a second, then all, of which every second one is inverted.
        std::string source = "aevalsrc=";
        for (size_t i = 0; i < c.channels; ++i)
            source += fmt::format("{}sin(440*2*PI*t)*(eq(floor(t*4)\\,{})+{}*gte(t*4\\,{}))",
                                  i > 0 ? "|" : "", i, i % 2 == 0 ? 1 : -1, c.channels);
        source += fmt::format(":s=16000:d={}", static_cast<double>(c.channels + 1) / 4);
        auto samples = ffmpeg::decode_f32_16k(make(c.name, {"-i", source, "-c:a", "pcm_s16le"}), cancel);
        ASSERT_TRUE(samples) << samples.error().text;
        auto amplitude = [&](size_t quarter) {
            return level(std::span(*samples).subspan(quarter * 4'000 + 1'000, 2'000)) * std::sqrt(2);
        };
        for (size_t i = 0; i < c.channels; ++i)
            EXPECT_EQ(amplitude(i) > 0.15, c.all || i != 3) << c.name << " channel " << i;
        EXPECT_GT(amplitude(c.channels), 1.5) << "neither cancelled nor cut off";
    }
}

TEST_F(FfmpegTest, TracksAreHeardTogetherUnlessTheyAreLanguages) {
    struct Case {
        const char* name;
        std::vector<std::string> options;
        bool first, second, left_out;
    };
    for (const Case& c : {
             Case{"game.mkv", {}, true, true, false},
             {"game.mp4", {"-ac:a:1", "2"}, true, true, false},
             {"own.mp4", {"-metadata:s:a:0", "handler_name=Общая"}, true, false, false},
             {"film.mkv",
              {"-metadata:s:a:0", "language=rus", "-disposition:a:0", "default"},
              true,
              false,
              true},
             {"dubbed.mkv",
              {"-metadata:s:a:1", "language=rus", "-disposition:a:0", "0", "-disposition:a:1", "default"},
              false,
              true,
              true},
             {"old film.avi", {}, true, false, true},
             {"nameless film.mkv", {"-ac:a:0", "6", "-ac:a:1", "2"}, true, false, true},
             {"loud game.mkv", {"-ac:a:0", "6"}, true, true, false},
         }) {
        std::vector<std::string> arguments = {"-i",   "testsrc=duration=2:size=64x64",
                                              "-f",   "lavfi",
                                              "-i",   "sine=duration=2,atrim=end=1,apad=whole_dur=2",
                                              "-f",   "lavfi",
                                              "-i",   "sine=duration=1,adelay=1000",
                                              "-map", "0",
                                              "-map", "1",
                                              "-map", "2",
                                              "-c:a", "ac3"};
        std::ranges::copy(c.options, std::back_inserter(arguments));
        auto file = make(c.name, arguments);
        auto samples = ffmpeg::decode_f32_16k(file, cancel);
        ASSERT_TRUE(samples) << samples.error().text;
        const auto heard = std::span(*samples);
        EXPECT_EQ(level(heard.subspan(4'000, 8'000)) > 0.02, c.first) << c.name;
        EXPECT_EQ(level(heard.subspan(20'000, 8'000)) > 0.02, c.second) << c.name;
        EXPECT_EQ(ffmpeg::find_sound_tracks(file, cancel).left_out, c.left_out) << c.name;
    }
}

TEST_F(FfmpegTest, SamplesComeInAnyPieces) {
    // 1.0 is 00 00 80 3f.
    script(R"(printf '\000\000\200'; sleep 0.1; printf '\077\000'; sleep 0.1; printf '\000\200\077')");
    EXPECT_THAT(*ffmpeg::decode_f32_16k("x", cancel), ElementsAre(1.0f, 1.0f));
    script(R"(printf '\000\000\200\077\000\000')");
    EXPECT_THAT(ffmpeg::decode_f32_16k("x", cancel).error().text,
                StartsWith("FFmpeg неожиданно остановился"));
    script(R"(printf '\000\000\200\077'; echo 'x: Input/output error' >&2)");
    EXPECT_FALSE(ffmpeg::decode_f32_16k("x", cancel)) << "its disk was pulled out";
    script(R"(head -c 3000000 /dev/zero | tr '\0' 'e' >&2; exit 3)");
    EXPECT_EQ(ffmpeg::decode_f32_16k("x", cancel).error().text, "файл повреждён или это не аудио и не видео")
        << "its own words are for the log";
    script("echo 'x: Permission denied' >&2; exit 1");
    EXPECT_EQ(ffmpeg::decode_f32_16k("x", cancel).error().text, "нет прав на запись или чтение");
}

TEST_F(FfmpegTest, SilentConverterCanBeCancelled) {
    script(fmt::format("touch {}/started; exec sleep 3000", home.native()));
    auto later = base::spawn("cancel", [this, flag = cancel] {
        eventually([&] { return std::filesystem::exists(home / "started"); });
        flag.set();
    });
    auto result = ffmpeg::decode_f32_16k("x", cancel);
    EXPECT_TRUE(result.error().cancelled());
    EXPECT_EQ(result.error().text, "задача отменена");
}

TEST_F(FfmpegTest, ConversionTellsItsProgress) {
    std::vector<std::pair<uint64_t, uint64_t>> progress;
    auto outcome =
        ffmpeg::run_with_progress(*ffmpeg::ffmpeg_path(), home,
                                  {"-f", "lavfi", "-i", "testsrc=duration=1:size=64x64:rate=25", "out.mkv"},
                                  {cancel}, [&](uint64_t frames, uint64_t time) {
                                      progress.push_back({frames, time});
                                  });
    EXPECT_EQ(outcome.kind, ffmpeg::FfmpegOutcome::finished) << outcome.text;
    ASSERT_FALSE(progress.empty());
    EXPECT_EQ(progress.back().first, 25u);
    EXPECT_NEAR(progress.back().second, 1e6, 2e5);  // counted at the encoder
    EXPECT_TRUE(std::filesystem::exists(home / "out.mkv"));

    progress.clear();
    auto odd = script(
        "echo frame= +3; echo out_time_us=7; echo out_time_us=N/A; echo progress=end; exec 1>&-; "
        "head -c 9000 /dev/zero | tr '\\0' a >&2; printf '\\377 b' >&2; sleep 0.4; exit 1");
    outcome = ffmpeg::run_with_progress(odd, {}, {}, {cancel}, [&](uint64_t frames, uint64_t time) {
        progress.push_back({frames, time});
    });
    EXPECT_THAT(progress, ElementsAre(std::pair(3, 7)));
    EXPECT_EQ(outcome.text, "exit status: 1: " + std::string(1997, 'a') + "\uFFFD b");

    outcome = ffmpeg::run_with_progress(home / "none", {}, {}, {cancel});
    EXPECT_EQ(outcome.kind, ffmpeg::FfmpegOutcome::not_started);
    EXPECT_EQ(outcome.text, "Не найден FFmpeg — без него выгрузка не работает. (No such file or directory)");
}

TEST_F(FfmpegTest, ConversionIsHeldAndCancelled) {
    // It has closed its progress early: holding must work all the same.
    ASSERT_EQ(::mkfifo((home / "go").c_str(), 0600), 0);
    auto converter = script("exec 1>&-; echo $$ >pid.part; mv pid.part pid; read word <go");
    auto started = [&] { return std::filesystem::exists(home / "pid"); };
    auto stopped = [&] {
        return read(fmt::format("/proc/{}/stat", std::stoi(read(home / "pid")))).contains(") T ");
    };
    std::atomic<bool> is_busy = true;
    std::atomic<int> asked = 0;
    const ffmpeg::FfmpegControl control{cancel, [&] { return ++asked, is_busy.load(); }};
    auto user = base::spawn("user", [&] {
        EXPECT_TRUE(eventually([&] { return asked > 1; }));
        EXPECT_FALSE(started());
        is_busy = false;
        ASSERT_TRUE(eventually(started));
        is_busy = true;
        EXPECT_TRUE(eventually(stopped));
        is_busy = false;
        std::ofstream(home / "go") << "on\n";
    });
    auto outcome = ffmpeg::run_with_progress(converter, home, {}, control);
    user->join();
    EXPECT_EQ(outcome.kind, ffmpeg::FfmpegOutcome::finished);

    std::filesystem::remove(home / "pid");
    auto later = base::spawn("cancel", [&] {
        ASSERT_TRUE(eventually(started));
        is_busy = true;
        EXPECT_TRUE(eventually(stopped));
        cancel.set();
    });
    outcome = ffmpeg::run_with_progress(converter, home, {}, control);
    later->join();
    EXPECT_EQ(outcome.kind, ffmpeg::FfmpegOutcome::cancelled);
}

TEST_F(FfmpegTest, GraphsFromFilesWorkWithTheConverterAtHand) {
    auto converter = *ffmpeg::ffmpeg_path();
    write(home / "graph", "sine=duration=0.2[o]");
    auto outcome = ffmpeg::run_with_progress(
        converter, home, {ffmpeg::filter_script_option(converter), "graph", "-map", "[o]", "o.wav"}, {});
    EXPECT_EQ(outcome.kind, ffmpeg::FfmpegOutcome::finished) << outcome.text;

    int number = 0;
    for (const auto& [version, option] : {std::pair("7.1-static", "-/filter_complex"),
                                          {"n7.0", "-/filter_complex"},
                                          {"N-117-gab", "-/filter_complex"},
                                          {"5.1.9-0+deb12u1", "-filter_complex_script"}}) {
        auto other = home / fmt::format("converter-{}", ++number);
        std::filesystem::copy_file(script(fmt::format("echo ffmpeg version {} Copyright", version)), other);
        EXPECT_EQ(ffmpeg::filter_script_option(other), option) << version;
    }
}

TEST_F(FfmpegTest, CheckedCopyComesFirst) {
    models::BuildPins pins = models::build_pins(), before = pins;
    std::string content = "#!/bin/sh\n";
    write(data / "bin/ffmpeg", content);
    pins.tools = {{"ffmpeg", "", "", base::sha256_hex(content)}};
    models::set_build_pins(pins);
    EXPECT_EQ(ffmpeg::ffmpeg_path(), data / "bin/ffmpeg");
    write(data / "bin/ffmpeg", "changed");
    auto packaged = *models::packaged_tool("ffmpeg");
    EXPECT_EQ(ffmpeg::ffmpeg_path(), packaged);
    models::set_build_pins(before);
}

TEST_F(FfmpegTest, ProbeTellsAVideoAsItIsShown) {
    auto wide = make("-a:b.mp4", {"-i", "color=s=720x576:r=25:d=1,setsar=16/15", "-f", "lavfi", "-i",
                                  "sine=d=1", "-map", "0", "-map", "1", "-map", "1", "-ac:a:1", "2"});
    auto probe = ffmpeg::probe_media(wide);
    ASSERT_TRUE(probe) << probe.error().text;
    EXPECT_EQ(std::tuple(probe->width, probe->raw_width, probe->height), std::tuple(768u, 720u, 576u));
    EXPECT_EQ(probe->video_duration_ms, 1000u);
    EXPECT_THAT(probe->audio_channels, ElementsAre(1, 2));
    EXPECT_EQ(ffmpeg::count_frames(wide), 25u);

    // Versions before 6 know only the mark, later ones only the matrix.
    const bool old = ffmpeg::major_version(*ffmpeg::ffmpeg_path()) < 6;
    std::vector<std::string> turn = {"-i", ffmpeg::file_url(wide), "-c", "copy"};
    if (old)
        turn.insert(turn.end(), {"-metadata:s:v", "rotate=90"});
    else
        turn.insert(turn.begin(), {"-display_rotation", "-90"});
    turn.push_back("turned.mp4");
    ASSERT_TRUE(ffmpeg::run_ffmpeg_timed("ffmpeg", home, turn));
    probe = ffmpeg::probe_media(home / "turned.mp4");
    ASSERT_TRUE(probe) << probe.error().text;
    EXPECT_EQ(std::tuple(probe->width, probe->raw_width, probe->height), std::tuple(540u, 576u, 720u));

    // Packets come in the order of decoding, and of a video that was cut those before the cut as well.
    auto whole = make("whole.mp4", {"-i", "testsrc=s=64x48:r=25:d=2", "-c:v", "libx264", "-bf", "2"});
    ASSERT_TRUE(ffmpeg::run_ffmpeg_timed(
        "ffmpeg", home, {"-ss", "1", "-i", ffmpeg::file_url(whole), "-c", "copy", "cut.mp4"}));
    const auto starts = *ffmpeg::frame_starts_ms(home / "cut.mp4");
    ASSERT_EQ(starts.size(), 25u);
    for (size_t i = 0; i < starts.size(); ++i) EXPECT_EQ(starts[i], 40 * static_cast<int64_t>(i));

    // A browser's recording states no length. Its last picture may stand while somebody speaks on.
    auto from_browser = make("b.webm", {"-i", "color=s=64x48:r=25:d=2", "-c:v", "libvpx", "-live", "1"});
    EXPECT_FALSE(ffmpeg::ffprobe_duration(from_browser));
    EXPECT_EQ(ffmpeg::probe_media(from_browser)->duration_ms, 2000u);
    auto spoken_on = make("c.webm", {"-i", "color=s=64x48:r=1:d=1", "-f", "lavfi", "-i", "sine=d=3", "-c:v",
                                     "libvpx", "-live", "1"});
    EXPECT_NEAR(ffmpeg::probe_media(spoken_on)->duration_ms, 3000, 30);

    auto sound = make("s.wav", {"-i", "sine=d=1"});
    EXPECT_EQ(ffmpeg::probe_media(sound).error().text, "ролик повреждён, или в нём нет картинки");
    EXPECT_FALSE(ffmpeg::count_frames(sound));
}

TEST_F(FfmpegTest, ALargerPictureIsFoundWithoutDecodingAWholeFilm) {
    // VP9's decoder passes over no picture.
    for (const char* size : {"64x48", "128x96"})
        make(fmt::format("{}.webm", size), {"-i", fmt::format("testsrc=s={}:r=25:d=1", size), "-c:v",
                                            "libvpx-vp9", "-deadline", "realtime", "-cpu-used", "8"});
    write(home / "parts.txt", "file 64x48.webm\nfile 128x96.webm\nfile 64x48.webm\n");
    ASSERT_TRUE(ffmpeg::run_ffmpeg_timed("ffmpeg", home,
                                         {"-f", "concat", "-i", "parts.txt", "-c", "copy", "film.webm"}));
    const std::string probe = *base::find_program("ffprobe");
    const auto seen = home / "seen";
    const auto bin = script("").parent_path();
    std::filesystem::remove(bin / "ffmpeg");
    write(bin / "ffprobe", fmt::format("#!/bin/sh\n{} \"$@\" | tee {}", probe, seen.native()));
    ::chmod((bin / "ffprobe").c_str(), 0755);
    const auto largest = ffmpeg::largest_of_several(home / "film.webm", cancel);
    ASSERT_TRUE(largest);
    EXPECT_EQ(std::pair(largest->width, largest->height), std::pair(128, 96));
    EXPECT_EQ(*base::read_file(seen), "64,48\n128,96\n64,48\n");
    EXPECT_FALSE(ffmpeg::largest_of_several(home / "64x48.webm", cancel));

    // Of a film that was once an AVI, the packets don't say when they are shown.
    for (const char* size : {"64x48", "128x96"})
        make(fmt::format("{}.avi", size),
             {"-i", fmt::format("testsrc=s={}:r=25:d=1", size), "-c:v", "mpeg4", "-bf", "2"});
    write(home / "parts.txt", "file 64x48.avi\nfile 128x96.avi\n");
    ASSERT_TRUE(ffmpeg::run_ffmpeg_timed(
        "ffmpeg", home,
        {"-fflags", "+genpts", "-f", "concat", "-i", "parts.txt", "-c", "copy", "-bitexact", "old.mkv"}));
    std::string film = *base::read_file(home / "old.mkv");
    const size_t codec = film.find("V_MPEG4/ISO/ASP"), setup = film.find("\x63\xA2", codec) + 3;
    film.replace(codec, 15, "V_MS/VFW/FOURCC")
        .replace(setup, 40, "\x28" + std::string(15, '\0') + "XVID" + std::string(20, '\0'));
    write(home / "old.mkv", film);
    EXPECT_TRUE(ffmpeg::largest_of_several(home / "old.mkv", cancel));
}

TEST_F(FfmpegTest, ShortRunsEndInTime) {
    EXPECT_EQ(ffmpeg::run_ffmpeg_timed(script("echo ' плохо ' >&2; exit 1"), home, {}).error().text,
              "exit status: 1: плохо");
    EXPECT_EQ(
        ffmpeg::run_ffmpeg_timed(script("sleep 600"), home, {}, std::chrono::milliseconds(50)).error().text,
        "FFmpeg не уложился в 1 с");
}

TEST_F(FfmpegTest, ShortRunWhoseLastWriteFailsIsNoSuccess) {
    // The header fits; all the rest is written at once, at the end.
    auto cramped = script(
        fmt::format("trap '' XFSZ; ulimit -f 2; exec {} \"$@\"", base::find_program("ffmpeg")->native()));
    auto ran = ffmpeg::run_ffmpeg_timed(cramped, home, {"-f", "lavfi", "-i", "sine=d=1", "cut.mp4"});
    ASSERT_FALSE(ran);
    EXPECT_THAT(ran.error().text, testing::HasSubstr("File too large"));
}
