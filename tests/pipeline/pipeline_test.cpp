#include "pipeline/pipeline.h"

#include <gtest/gtest.h>

#include "base/disk.h"
#include "base/log.h"
#include "base/sound.h"
#include "base/text.h"
#include "pipeline/arriving.h"
#include "pipeline/call_speakers.h"
#include "pipeline/compress.h"
#include "pipeline/file_match.h"
#include "pipeline/job.h"
#include "pipeline/job_record.h"
#include "pipeline/recognise.h"
#include "pipeline/speakers.h"
#include "platform/volumes.h"
#include "record_files/remains.h"
#include "sinks/sinks.h"
#include "store/store.h"
#include "support/desktop_data.h"
#include "support/drive_without_rights.h"
#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/manual_clock.h"
#include "support/silent_file.h"
#include "support/temp_home.h"
#include "support/videos.h"

using namespace pipeline;

namespace {

std::string shown(const Lines& lines) {
    std::string text;
    for (const auto& line : lines) {
        if (!text.empty()) text += '|';
        if (line.speaker) text += fmt::format("{}: ", *line.speaker);
        text += fmt::format("{}-{} {}", line.start, line.end, line.text);
    }
    return text;
}

}  // namespace

TEST(Lines, BreakAtPausesAndSpeakers) {
    // A pause is measured from start to start, as the page does while the words arrive.
    EXPECT_EQ(shown(lines_of({{"a", 0, 0.5f}, {"b", 1, 3}, {"c", 2, 2.5f}, {"d", 3.5f, 4}}, {})),
              "0-3 a b c|3.5-4 d");
    // Few words that are spread over a window touch one another.
    EXPECT_EQ(shown(lines_of({{"a", 0, 3}, {"b", 3, 6}, {"c", 6, 9}}, {})), "0-9 a b c");
    asr::Segments steady;
    for (int i = 0; i < 15; ++i) steady.push_back({"w", static_cast<float>(i), static_cast<float>(i) + 0.5f});
    EXPECT_EQ(lines_of(steady, {}).size(), 2u);
    EXPECT_EQ(lines_of(steady, {})[1].start, 13);
    // A line that has grown too long ends with a sentence, else with a clause.
    auto begins = [](std::string_view text) {
        asr::Segments words;
        for (std::string_view word : base::split(text, " "))
            words.push_back({std::string(word), static_cast<float>(words.size()), 0});
        std::string firsts;
        for (const auto& line : lines_of(words, {})) firsts += line.text.substr(0, line.text.find(' ')) + '|';
        return firsts;
    };
    EXPECT_EQ(begins("Что ж, я, т. е. мы, в этом году не поедем. Вы тогда где?"), "Что|Вы|");
    EXPECT_EQ(begins("Нет, в этом году читать вслух нам будут не А. С. Пушкина, а кого тогда?"), "Нет,|а|");
    EXPECT_EQ(begins("что ж, я, т. е. мы, в этом году не поедем никуда до зимы"), "что|в|");
    // Without marks the longest pause counts.
    steady[5].end = 5.1f;
    EXPECT_EQ(lines_of(steady, {})[1].start, 6);

    const std::vector<SpeakerTurn> turns = {{0, 10, 0}, {2, 3, 1}, {3.5f, 5, 2}, {12, 13, 1}};
    struct Case {
        float middle;
        uint32_t speaker;
    };
    // In both turns 0 speaks on; in the gap the nearer turn counts.
    for (Case c : {Case{2.5f, 0}, Case{4, 0}, Case{10.5f, 0}, Case{11.5f, 1}, Case{12.5f, 1}, Case{99, 1}})
        EXPECT_EQ(lines_of({{"a", c.middle, c.middle}}, turns)[0].speaker, c.speaker) << c.middle;
    EXPECT_EQ(shown(lines_of({{"a", 1, 1.2f}, {"b", 2, 2.2f}, {"c", 3, 3.2f}}, {{1, 2, 1}, {1.5f, 4, 0}})),
              "1: 1-1.2 a|0: 2-3.2 b c");
}

TEST(Lines, LanguageByItsSmallWords) {
    auto spoken = [](std::string_view word, int of, std::string_view rest) {
        asr::Segments words;
        for (int i = 0; i < of; ++i) words.push_back({std::string(i % 10 == 0 ? word : rest), 0, 0});
        return detect_language(words);
    };
    EXPECT_EQ(spoken("И,", 50, "слово"), "ru");
    EXPECT_EQ(spoken("The", 50, "word"), "en");
    EXPECT_EQ(spoken("und", 50, "wort"), "other");
    EXPECT_EQ(spoken("и", 49, "слово"), "");
}

TEST(Plan, FollowsTheActionElseTheSwitches) {
    struct Case {
        std::optional<std::string> action;
        const char* settings;
        std::string plan;  // recognise, separate, compress
        int height;
    };
    for (const Case& c : std::initializer_list<Case>{
             {{}, "{}", "rs", 720},
             {{},
              R"({"switches":{"compression":true,"diarization":false},"compression":{"height":1080}})",
              "rc",
              1080},
             {{}, R"({"switches":{"transcription":0,"compression":1}})", "c", 720},
             {{}, R"({"switches":{"transcription":0}})", "rs", 720},
             {"transcribe", R"({"switches":{"transcription":0,"compression":1}})", "rs", 720},
             {"speakers", R"({"switches":{"diarization":false}})", "rs", 720},
             {"both", R"({"compression":{"height":100}})", "rsc", 240},
             {"compress_+480", "{}", "c", 480},
             {"compress_9000", "{}", "c", 2160},
         }) {
        Plan plan = plan_of(c.action, base::Json::parse(c.settings));
        EXPECT_EQ(
            std::string(plan.recognise ? "r" : "") + (plan.separate ? "s" : "") + (plan.compress ? "c" : ""),
            c.plan);
        EXPECT_EQ(plan.height, c.height) << c.settings;
    }
}

TEST(Corrections, OfTheFirstVersionsCountWithoutTheirMark) {
    EXPECT_TRUE(record_files::is_corrected(base::Json{{"num_speakers", 0}}));
    EXPECT_FALSE(record_files::is_corrected(base::Json{{"num_speakers", 2}, {"source_stamp", "1:1"}}));
    EXPECT_FALSE(record_files::is_corrected(base::Json{{"updated_at", 1}})) << "a voice was named elsewhere";
}

TEST(Compression, NamesStayShortFragments) {
    EXPECT_EQ(copy_name("/f/a.b.mkv", "_small"), "a.b_small.mp4");
    // "/proc" refuses such names like a memory stick.
    EXPECT_EQ(copy_name("/proc/a.mkv", " 16:9"), "a 16_9.mp4");
    EXPECT_LE(copy_name("/f/" + std::string(250, 'x') + ".mkv", "_сжатый")->size(), 255u);
    for (const char* suffix :
         {"", " ", "/../x", "a\\b", "a\nb", "_a_suffix_that_is_longer_than_forty_letters"})
        EXPECT_FALSE(copy_name("/f/a.mkv", suffix)) << suffix;
}

class Jobs : public TempHome {
protected:
    AppState& state =
        *new AppState([](const std::string&, const base::Json&) {});  // lives as long as the program
};

class CallSpeakersTest : public Jobs {
protected:
    // "m0 t1 t-": the user says something in voice 0, the other side in voice 1 and in one that wasn't
    // computed.
    static CallPhrases call(std::string_view items) {
        CallPhrases phrases;
        for (std::string_view item : base::split(items, " ")) {
            diar::Embedding voice(item[1] == '-' ? 0 : 4);
            if (!voice.empty()) voice[static_cast<size_t>(item[1] - '0')] = 1;
            auto at = static_cast<float>(phrases.size() * 5);
            phrases.push_back({item[0] == 'm' ? "me" : "them", at, at + 4, "", voice, voice});
        }
        return phrases;
    }
    std::string labelled(std::string_view items, std::optional<uint32_t> count = {}) {
        CallSpeakers found = label_speakers(state, settings, call(items), count);
        std::string text;
        for (uint32_t label : found.labels) text += std::to_string(label);
        for (const std::string& name : found.names) text += " " + name;
        return text;
    }
    base::Json settings = base::Json::object();
};

TEST_F(CallSpeakersTest, TellsTheOtherSideApart) {
    struct Case {
        const char* call;
        std::optional<uint32_t> count;
        const char* speakers;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"m0 t1 t-", {}, "011 Вы Собеседник"},
             {"m0 t1 m0 t1", {}, "0101 Вы Собеседник"},
             {"m0 t1 t2 t- t1", {}, "01221 Вы Спикер 2 Спикер 3"},
             {"m- t1 t2", {}, "012 Вы Спикер 2 Спикер 3"},
             {"t1 t2", {}, "01 Спикер 1 Спикер 2"},
             {"t1 t1", {}, "00 Собеседник"},
             {"m0 m1 t- m0", {}, "0010 Вы Собеседник"},
             {"m0 m1 t- m0", 2, "0110 Спикер 1 Спикер 2"},
             {"m0 m0 m0", 2, "000 Вы"},
         })
        EXPECT_EQ(labelled(c.call, c.count), c.speakers) << c.call;

    auto& saved = state.voices.base(state.voices.lock()).db.speakers;
    saved = {{"Анна", {0, 1, 0, 0}, 1}};
    EXPECT_EQ(labelled("m0 t1 t2"), "012 Вы Анна Спикер 3");
    saved.push_back({"Анна", {1, 0, 0, 0}, 1});
    EXPECT_EQ(labelled("m0 t1 t2"), "012 Вы Анна Спикер 3") << "nobody is on both sides";
    EXPECT_EQ(labelled("m0 t2 t2"), "011 Анна Собеседник");
    saved = {{"Анна", {0, 0.8f, 0.9f, 0}, 1}};
    settings = {{"speakers", {{"match_threshold", 0.6}}}};
    EXPECT_EQ(labelled("m0 t1 t2"), "012 Вы Анна Анна");
    EXPECT_EQ(labelled("m0 t1 t2", 3), "012 Вы Спикер 2 Анна")
        << "the user says that they are different people";
    saved = {{"Олег", {0.9f, 0.8f, 0, 0}, 1}};
    EXPECT_EQ(labelled("m0 t1 t1"), "011 Олег Собеседник") << "who only sounds like him";
    EXPECT_EQ(labelled("m1 t0 t0"), "011 Вы Олег");
}

TEST_F(CallSpeakersTest, WhoSaysNoWordIsNoSpeakerOfAFile) {
    diar::FileVoices heard;
    for (const diar::CallPhrase& phrase : call("t0 t1 t2")) {
        heard.turns.push_back({phrase.start, phrase.end, static_cast<uint32_t>(heard.voices.size())});
        heard.voices.push_back({phrase.cl, phrase.xv, phrase.start, phrase.end});
    }
    Speakers found =
        tell_speakers_apart(state, base::Json::object(), {{"да", 6, 7}, {"нет", 11, 12}}, heard, 3);
    EXPECT_EQ(shown(found.lines), "0: 6-7 да|1: 11-12 нет");
    EXPECT_EQ(found.names, (std::vector<std::string>{"Спикер 1", "Спикер 2"}));
    EXPECT_EQ(found.centroids, (std::vector<diar::Embedding>{heard.voices[1].xv, heard.voices[2].xv}));
}

TEST_F(CallSpeakersTest, AnOddSyllableIsNobody) {
    diar::CallVoices heard{.phrases = call("m0 t1 m0"), .lost = {}};
    heard.phrases[1].end = heard.phrases[1].start + 1.9f;
    drop_far_side_scraps(heard);
    EXPECT_EQ(heard.phrases.size(), 2u);
    heard.phrases = call("m0 t1");
    drop_far_side_scraps(heard);
    EXPECT_EQ(heard.phrases.size(), 2u);
}

using Copies = TempHome;

TEST_F(Copies, AnUnreadableCopyIsNeverWhole) {
    const auto source = std::filesystem::path(KORVEL_SOURCE) / "resources/speech-30s.wav";
    write(home / "copy.mp4", "what a full disk left");
    EXPECT_EQ(is_as_long(home / "copy.mp4", source), std::optional(false));
    EXPECT_EQ(is_as_long(source, source), std::optional(true));
}

TEST_F(Jobs, ACopyThatMayNotBeWrittenSaysWhy) {
    const DriveWithoutRights drive;  // so the work is done at home, whose disk is told
    write(drive.folder / "film.mkv", "a film");
    const std::string path = ::getenv("PATH");
    ::setenv("PATH", (home / "bin").c_str(), 1);
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    for (int reason : {ENOSPC, EACCES, EROFS}) {
        write(home / "bin/ffmpeg",
              fmt::format("#!/bin/sh\necho libx264; echo 'a.mp4: {}' >&2; exit 1", std::strerror(reason)));
        ::chmod((home / "bin/ffmpeg").c_str(), 0755);
        const auto copy =
            compress(drive.folder / "film.mkv", 720, base::Json::object(), Events(state, "film.mkv"), {});
        ASSERT_FALSE(copy);
        EXPECT_EQ(copy.error().text,
                  std::string(kNotCompressed) +
                      platform::failure_at(home, base::system_failure(reason)).error().text);
    }
}

TEST_F(Jobs, TwoAccountsThatWatchOneFolderWriteNoCopyTogether) {
    const fs::path video = videos::make_numbered(home / "v.mkv", 0.2),
                   others = home / "v_compressed.part.mp4";
    write(others, "being written");
    const auto copy = compress(video, 720, base::Json::object(), Events(state, video), {});
    ASSERT_TRUE(copy) << copy.error().text;
    EXPECT_EQ(copy->file, home / "v_compressed.mp4");
    EXPECT_EQ(base::read_file(others), "being written");
}

// Held upright or not, and with a last sound track that only its maker can read.
TEST_F(Jobs, AVideoFromAPhoneGetsTheChosenQualityAndKeepsItsSound) {
    struct Case {
        const char *size, *smaller;
        int tracks;
        const char* kept;
    };
    for (const Case& c : {Case{"480x960", "240,480", 3, "audio\naudio\n"}, {"960x480", "480,240", 1, ""}}) {
        const fs::path video = home / fmt::format("{}.mp4", c.size);
        ffmpeg::Arguments arguments = {"-f",   "lavfi", "-i", fmt::format("color=s={}:r=5:d=1", c.size),
                                       "-f",   "lavfi", "-i", "sine=d=1",
                                       "-map", "0"};
        for (int track = 0; track < c.tracks; ++track) ffmpeg::append(arguments, {"-map", "1"});
        ffmpeg::append(arguments, {"-c:a", "aac", video});
        videos::run("ffmpeg", arguments);
        std::string bytes = read(video);
        for (const auto& [usual, own] : {std::pair("mp4a", "apac"), {"esds", "dapa"}})
            bytes.replace(bytes.rfind(usual), 4, own);
        write(video, bytes);
        const auto copy = compress(video, 240, base::Json::object(), Events(state, video), {});
        ASSERT_TRUE(copy) << copy.error().text;
        EXPECT_EQ(videos::run("ffprobe", {"-show_entries", "stream=codec_type,width,height", "-of", "csv=p=0",
                                          copy->file}),
                  fmt::format("video,{}\n{}", c.smaller, c.kept));
    }
}

// A call in a browser grows with the line, and its original may go to the trash.
TEST_F(Jobs, AVideoThatGrowsMidwayKeepsItsLargestSize) {
    videos::make_numbered(home / "small.webm", 1, {"-c:v", "libvpx"});
    videos::make_numbered(home / "large.webm", 1, {"-vf", "scale=576:288", "-c:v", "libvpx"});
    write(home / "parts.txt", "file small.webm\nfile large.webm\nfile small.webm\n");
    const fs::path video = home / "call.webm";
    videos::run("ffmpeg", {"-f", "concat", "-i", home / "parts.txt", "-c", "copy", video});
    for (const auto& [height, width] : {std::pair{720, 576}, {240, 480}}) {
        const auto copy = compress(video, height, base::Json::object(), Events(state, video), {});
        ASSERT_TRUE(copy) << copy.error().text;
        EXPECT_EQ(
            videos::run("ffprobe", {"-show_entries", "stream=width,height", "-of", "csv=p=0", copy->file}),
            fmt::format("{},{}\n", width, width / 2));
        EXPECT_EQ(videos::Frames(copy->file, width, width / 2).count(), 90);
    }
}

// Between its parts lie advertisements, or another evening.
TEST_F(Jobs, ABroadcastWhoseTimeStampsJumpHasASmallerCopy) {
    std::string parts;
    for (const char* start : {"0", "4000"}) {
        videos::run("ffmpeg", {"-y", "-f", "lavfi", "-i", "color=s=320x240:r=25:d=2", "-output_ts_offset",
                               start, home / "part.ts"});
        parts += read(home / "part.ts");
    }
    write(home / "talk.ts", parts);
    auto copy_of = [&](const char* name) {
        return compress(home / name, 240, base::Json::object(), Events(state, name), {});
    };
    const auto copy = copy_of("talk.ts");
    ASSERT_TRUE(copy) << copy.error().text;
    EXPECT_NEAR(*ffmpeg::ffprobe_duration(copy->file), 4, 0.2);
    videos::run("ffmpeg", {"-copyts", "-i", home / "part.ts", "-c", "copy", home / "cut out.mkv"});
    EXPECT_TRUE(copy_of("cut out.mkv")) << "it begins at 4000 s";
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "color=s=320x240:r=25:d=8", "-itsoffset", "7", "-f", "lavfi",
                           "-i", "sine=d=1", "-b:v", "8M", "-minrate", "8M", "-maxrate", "8M", "-bufsize",
                           "8M", home / "late sound.ts"});
    EXPECT_TRUE(ffmpeg::find_streams(copy_of("late sound.ts")->file)->sound)
        << "after all that the probe looks at";

    // By its own stamps nobody can tell that the half is missing.
    const std::string path = ::getenv("PATH");
    write(home / "bin/ffmpeg", fmt::format("#!/bin/sh\n{} \"$@\"\necho 'talk.ts: Input/output error' >&2",
                                           base::find_program("ffmpeg")->native()));
    ::chmod((home / "bin/ffmpeg").c_str(), 0755);
    std::filesystem::create_symlink(*base::find_program("ffprobe"), home / "bin/ffprobe");
    ::setenv("PATH", fmt::format("{}:{}", (home / "bin").native(), path).c_str(), 1);
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    EXPECT_FALSE(copy_of("talk.ts")) << "the source might go to the trash";
}

TEST_F(Jobs, ASourceGoesToTheTrashOnlyWhenItsRecordNamesTheCopy) {
    const auto source = home / "v.mkv", small = home / "v_small.mp4";
    const base::Json settings = {{"output", {{"delete_source_after_success", true}}}};
    write(source, "a film");
    Compressed copy{.file = small, .bytes = 1, .source = *base::file_stamp(source)};
    auto note = [&](bool was_all) {
        return note_compression(Events(state, source), settings, copy, was_all);
    };

    EXPECT_EQ(note(false).value(), std::nullopt);  // the user has deleted the record
    write(data / "transcripts", "no folder");
    EXPECT_FALSE(note(true));
    std::filesystem::remove(data / "transcripts");
    write(source, "another film");  // under the same name
    EXPECT_EQ(base::json_string(note(true).value().value(), "compressed"), small);
    EXPECT_TRUE(base::is_regular_file(source));

    copy.source = *base::file_stamp(source);
    const auto stays = [&] { return !base::json_bool(note(true).value().value(), "source_deleted"); };
    EXPECT_TRUE(stays()) << "it was switched off since";
    write(data / "config.json", settings.dump());
    const std::string call = data / "Созвоны/a.wav";
    for (const base::Json& film :
         {base::Json{{"video", "/before/v.mkv"}},
          {{"video", "/before/a.mp4"}, {"video_made", {{"size", copy.source.size}}}}}) {
        base::Json record = {{"key", call}, {"kind", "call"}};
        record.update(film);
        ASSERT_TRUE(record_files::upsert_history_entry(record));
        EXPECT_TRUE(stays()) << "it is the video of a recording";
    }
    ASSERT_TRUE(record_files::upsert_history_entry(
        {{"key", call}, {"kind", "call"}, {"video", "/another.mp4"}, {"video_made", {{"size", 1}}}}));
    EXPECT_FALSE(stays());
    EXPECT_FALSE(base::is_regular_file(source));
}

TEST_F(Jobs, AResumedCompressionLeavesAFileInWorkAlone) {
    const auto source = home / "v.mkv", part = home / "v_compressed.part.mp4";
    write(source, "a film");
    write(part, "being written");
    write(data / "compressing.json",
          fmt::format(R"([{{"src":"{}","part":"{}","height":720}}])", source.native(), part.native()));
    const auto in_work = state.queue.reserve(source);
    resume_compressions_at_start(state);
    EXPECT_TRUE(base::is_regular_file(part));
    EXPECT_TRUE(state.queue.snapshot().waiting.empty());
}

TEST_F(Jobs, ALinkThatFailsWithoutAWindowIsToldWhenThereIsOne) {
    const std::string path = ::getenv("PATH");
    write(home / "bin/yt-dlp", "#!/bin/sh\n[ \"$1\" != --version ] || exec echo 2099.01.01\nexit 1");
    ::chmod((home / "bin/yt-dlp").c_str(), 0755);
    ::setenv("PATH", fmt::format("{}:{}", (home / "bin").native(), path).c_str(), 1);
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    ASSERT_TRUE(state.links.transcribe_url("https://example.org/talk"));
    ASSERT_TRUE(eventually([&] { return state.links.fetched().empty(); }));
    EXPECT_EQ(queue_snapshot(state)["held"][0]["key"], "https://example.org/talk");
}

TEST_F(Jobs, AWindowThatOpensMeanwhileIsToldHowFarAFileIs) {
    const auto told = [&] {
        std::string all;
        for (const base::Json& event : queue_snapshot(state).value("told", base::Json::array()))
            all += fmt::format("{} {}, ", std::string(event[0]).substr(4), event[1].value("n", 0));
        return all;
    };
    const auto tell = [&](const char* event, int n) {
        state.emit(event, {{"key", "/a"}, {"n", n}});
        return told();
    };
    EXPECT_EQ(tell("job:stage", 1), "") << "it only waits";
    tell("job:start", 2);
    tell("job:words", 3);
    EXPECT_EQ(tell("job:words", 4), "start 2, words 4, ");
    tell("job:stage", 5);
    EXPECT_EQ(tell("job:saved", 6), "start 2, stage 5, ")
        << "the record has the text, with what is corrected in it";
    EXPECT_EQ(tell("job:log", 7), "start 2, stage 5, ");
    EXPECT_EQ(tell("job:done", 8), "");
}

// The program may be killed at any moment, and another job be noted meanwhile.
TEST_F(Jobs, AFileIsOnTheListWhileItsDiskIsLookedAt) {
    struct Looks : base::Clock {
        int64_t millis() const override {
            if (std::this_thread::get_id() == thread) at_each();
            return 0;
        }
        const std::thread::id thread = std::this_thread::get_id();
        std::function<void()> at_each;
    };
    Looks& looks = *new Looks;  // the queue's thread may be in the middle of one
    base::disk_clock = &looks;
    base::ScopeGuard restore([] { base::disk_clock = &base::steady_clock(); });
    const std::string earlier = home / "earlier.wav", now = home / "now.wav";
    for (const std::string& file : {earlier, now}) {
        write(file, "sound");
        if (file == earlier) write(data / "queue.json", base::Json::array({{{"path", file}}}).dump());
        const std::ofstream copying(file, std::ios::app);  // it waits for that
        std::string listed;
        looks.at_each = [&] {
            state.unfinished.save(state.queue);
            listed += read(data / "queue.json").contains(file) ? "+" : "-";
        };
        if (file == earlier)
            resume_jobs_at_start(state);
        else
            EXPECT_TRUE(enqueue_paths(state, {file}));
        EXPECT_THAT(listed, testing::MatchesRegex("\\++"));
        cancel_job(state, file);
        looks.at_each = [] {};
    }
}

// The program may start and end with nobody looking, and disks come late.
TEST_F(Jobs, AGivenFileIsForgottenOnlyWhenTheUserKnowsWhy) {
    const std::string gone = home / "gone.wav", broken = home / "broken.mp4", away = home / "stick/a.mp4",
                      later = home / "stick/b.mp4";
    write(broken, "no film");
    base::Json list = base::Json::array();
    for (const std::string& path : {gone, away, later})
        list.push_back({{"path", path}, {"begun", 0}, {"action", "compress_720"}});
    write(data / "queue.json", list.dump());
    write(data / "compressing.json", fmt::format(R"([{{"src":"{}","part":"","height":720}}])", broken));
    const auto is_listed = [&](const std::string& path) { return read(data / "queue.json").contains(path); };
    const auto has_disk = std::make_shared<std::atomic<bool>>(false);
    state.emit = [=](const std::string& event, const base::Json& payload) {
        if (event == "job:queued" && payload["key"] == away) *has_disk = !payload.contains("awaits");
    };
    resume_jobs_at_start(state);
    resume_compressions_at_start(state);
    EXPECT_TRUE(state.held.contains(gone) && is_listed(gone));
    ASSERT_TRUE(eventually([&] { return state.held.contains(broken); }));
    cancel_job(state, gone);  // as the page does when it has told it
    EXPECT_FALSE(is_listed(gone));
    EXPECT_TRUE(is_listed(broken));
    cancel_job(state, broken);
    EXPECT_FALSE(is_listed(broken));

    EXPECT_TRUE(state.queue.holds(away));
    EXPECT_EQ(queue_snapshot(state)["pending"][0].value("awaits", ""), "disk");
    EXPECT_TRUE(base::disk_answers(away)) << "a record whose file has gone from there is looked for";
    EXPECT_FALSE(*has_disk);
    write(away, "no film");
    ASSERT_TRUE(eventually([&] { return state.held.contains(away); }));
    EXPECT_TRUE(*has_disk) << "others may still be before it";
    EXPECT_EQ(queue_snapshot(state)["pending"][0].value("awaits", ""), "disk") << "files may come one by one";
    write(later, "no film");
    ASSERT_TRUE(eventually([&] { return state.held.contains(later); }));
}

TEST_F(Jobs, AFullDiskBringsNoQuestionAboutAnotherRecording) {
    std::call_once(state.worker_started, [] {});  // what is queued stays there
    const std::string file = home / "REC001.wav";
    write(file, "the first recording");
    base::Json record = {{"key", file}, {"file", file}, {"corrected", true}};
    record.update(source_members(file, *base::file_stamp(file)));
    ASSERT_TRUE(record_files::upsert_history_entry(record));
    write(file, "the second recording under this name");
    {
        const FullDisk full(0);
        EXPECT_TRUE(enqueue_paths(state, {file}));
    }
    EXPECT_TRUE(state.held.all().empty());
    EXPECT_TRUE(state.queue.holds(file));
}

TEST_F(Jobs, AFileIsWholeWhenNobodyWritesItOrItStandsStillSinceTheFirstLook) {
    using namespace std::chrono_literals;
    static ManualClock clock;
    state.clock = &clock;
    enum Writer { nobody, somebody, unknown };
    struct Case {
        Writer writer;
        std::chrono::seconds age, still;  // by its disk's clock, and by ours
        bool grows, is_whole;
    };
    int number = 0;
    for (const Case& c : std::initializer_list<Case>{
             {nobody, 0s, 0s, false, true},
             {unknown, 1s, 4s, false, false},
             {unknown, 1s, 5s, false, true},  // it waited behind others
             {unknown, 1s, 100s, true, false},
             {unknown, 900s, 0s, false, true},
             {somebody, 1s, 5s, false, false},
             {somebody, 1s, 60s, false, true},  // and has forgotten it
             {somebody, 120s, 4s, false, false},
             {somebody, 120s, 5s, false, true},
             {somebody, 120s, 5s, true, false},  // the disk's clock is behind
         }) {
        SCOPED_TRACE(++number);
        const fs::path file = home / fmt::format("{}.wav", number);
        write(file, "half");
        std::ofstream writing;
        if (c.writer == somebody) writing.open(file, std::ios::app);
        std::optional<SilentFile> elsewhere;
        if (c.writer == unknown) elsewhere.emplace(file);
        const auto changed = fs::file_time_type::clock::now() - c.age;
        fs::last_write_time(file, changed);
        EXPECT_EQ(is_whole(state, file), c.is_whole && c.still == 0s);
        if (c.grows) fs::last_write_time(file, changed + 1s);
        clock.advance(c.still);
        EXPECT_EQ(is_whole(state, file), c.is_whole);
    }
}

TEST_F(Jobs, TheListThatAFullDiskRefusedIsWrittenWhenThereIsRoom) {
    static std::atomic<bool> is_refused = false;
    base::set_log_sink(
        [](auto, std::string_view line) { is_refused = is_refused || line.starts_with("слежка: "); });
    const base::ScopeGuard silent([] { base::set_log_sink({}); });
    write(data / "config.json", base::Json({{"watch_folder", home}}).dump());
    const base::ScopeGuard stop([&] { stop_watching(state); });
    {
        const FullDisk full(0);
        watch_restart(state);
        ASSERT_TRUE(eventually([&] { return is_refused.load(); }));
    }
    EXPECT_TRUE(eventually([&] { return base::is_regular_file(data / "watched.json"); }));
}

TEST_F(Jobs, AStartThatIsLateLeavesTheUsersWatcherAlone) {
    watch_restart(state);
    const uint64_t users = state.watcher_generation;
    watch_from_last_time(state);
    EXPECT_EQ(state.watcher_generation, users);
}

TEST_F(Jobs, TheWatchedFolderWaitsForTheNewsOfHowAJobEnded) {
    const auto folder = home / "watched";
    const std::string first = folder / "a.mp4", second = folder / "b.mp4";
    ASSERT_TRUE(base::make_private_folder(folder));
    write(data / "config.json",
          base::Json({{"watch_folder", folder}, {"watch", {{"action", "compress"}}}}).dump());
    struct Seen {
        std::atomic<int> first = 0, second = 0, errors = 0;
    };
    auto seen = std::make_shared<Seen>();
    state.emit = [=, this](const std::string& event, const base::Json& payload) {
        const bool is_first = payload.value("key", "") == first;
        if (event == "job:queued") ++(is_first ? seen->first : seen->second);
        if (event != "job:error" || !is_first) return;
        state.held.take(first);  // it has left the queue, and nobody has told more yet
        ++seen->errors;
    };
    watch_restart(state);
    const base::ScopeGuard stop([&] { stop_watching(state); });
    ASSERT_TRUE(eventually([&] { return base::is_regular_file(data / "watched.json"); }));
    write(first, "no film");
    ASSERT_TRUE(eventually([&] { return seen->errors > 0; }));
    write(second, "no film");  // taken after several looks at both
    ASSERT_TRUE(eventually([&] { return seen->second > 0; }));
    EXPECT_EQ(seen->first, 1);
}

TEST_F(Jobs, TheWatchedFolderTellsOnceOfABadNameAndTakesWhatHasTheNameOfAGoneFile) {
    auto& clock = *new ManualClock;  // the watcher may be in the middle of a look
    state.clock = &clock;
    const auto folder = home / "watched";
    const std::string file = folder / "REC001.mp4";
    write(folder / "A\xC7\xE0\xEF.mp4", "no film");  // each look sees it before the other
    write(data / "config.json",
          base::Json({{"watch_folder", folder}, {"watch", {{"action", "compress"}}}}).dump());
    write(data / "watched.json", base::Json({{"folder", folder}, {"seen_until", 1}}).dump());
    auto told = std::make_shared<std::atomic<int>>(0), queued = std::make_shared<std::atomic<int>>(0);
    state.emit = [=](const std::string& event, const base::Json& payload) {
        if (event == "job:held" && payload["key"] != file) ++*told;
        if (event == "job:queued") ++*queued;
    };
    watch_from_last_time(state);
    const base::ScopeGuard stop([&] { stop_watching(state); });
    const auto comes = [&](const std::atomic<int>& news) {
        return eventually([&] {
            clock.advance(std::chrono::minutes(1));
            return news > 0;
        });
    };
    ASSERT_TRUE(comes(*told));
    state.held.put(file, {{}, "файл повреждён"});
    cancel_job(state, file);  // it was deleted before its notice was put away
    ASSERT_TRUE(eventually([&] { return !state.ends.get(file); }));
    write(file, "no film");  // taken after several looks at both
    EXPECT_TRUE(comes(*queued));
    EXPECT_EQ(*told, 1);
}

TEST_F(Jobs, TheWatchedFolderTakesARefusedFileAgainWhenTheRestHasCome) {
    auto& clock = *new ManualClock;  // the watcher may be in the middle of a look
    state.clock = &clock;
    const auto folder = home / "watched";
    const std::string asked = folder / "asked.mp4", deadly = folder / "deadly.mp4",
                      file = folder / "film.mp4";
    for (const std::string& each : {asked, deadly, file}) write(each, "a part");
    write(data / "config.json",
          base::Json({{"watch_folder", folder}, {"watch", {{"action", "compress"}}}}).dump());
    write(data / "watched.json", base::Json({{"folder", folder}, {"seen_until", 1}}).dump());
    state.held.put(asked, {});  // may its corrections go?
    state.unfinished.add_outside({.path = deadly, .action = {}, .batch = {}});
    state.held.put(deadly, {{}, "программа уже не раз закрывалась"});
    auto begun = std::make_shared<std::atomic<int>>(0);
    state.emit = [=](const std::string& event, const base::Json& payload) {
        if (event == "job:queued") *begun += payload["key"] == file ? 1 : 100;
    };
    watch_from_last_time(state);
    const base::ScopeGuard stop([&] { stop_watching(state); });
    const auto come = [&](int times) {
        return eventually([&] {
            clock.advance(std::chrono::minutes(1));
            return *begun >= times;
        });
    };
    for (const int parts : {1, 2, 3}) {
        ASSERT_TRUE(come(parts));
        ASSERT_TRUE(eventually([&] { return state.held.contains(file); }));
        if (parts == 2) cancel_job(state, file);  // a window has told it
        write(file, std::string(parts * 10, 'a'));
    }
    EXPECT_EQ(*begun, 3);
}

TEST_F(Jobs, AnyNumberOfFilesWaitsForModels) {
    const auto file = [&](int number) { return (home / fmt::format("{}.wav", number)).string(); };
    for (int i = 0; i < 1000; ++i) {
        state.unfinished.add_outside({.path = file(i), .action = {}, .batch = {}});
        state.ends.put(file(i), JobEnd::lacks_models);
    }
    for (int i = 0; i < 100; ++i) cancel_job(state, file(i));
    ASSERT_EQ(queue_snapshot(state)["lacks_models"].size(), 900);
    EXPECT_EQ(*state.ends.get(file(0)), JobEnd::called_off) << "the watched folder would begin it";
}

// Between the news of its job and the job's first step, too.
TEST_F(Jobs, ARecordThatIsDeletedOnceItsJobBeginsDoesNotComeBack) {
    const auto video = videos::make_numbered(home / "v.mkv", 0.2);
    const base::Json record{{"key", video}, {"file", video}, {"utterances", base::Json::array()}};
    const std::string id = record_files::upsert_history_entry(record).value()[record_files::kRecordId];
    std::atomic<bool> ended = false;
    state.emit = [&](const std::string& event, const base::Json&) {
        if (event == "job:start") std::filesystem::remove(record_files::history_dir() / id);
        if (event == "job:gone" || event == "job:done" || event == "job:error") ended = true;
    };
    enqueue_job(state, video, "compress_720", "resume");
    ASSERT_TRUE(eventually([&] { return ended.load(); }));
    EXPECT_TRUE(std::filesystem::is_empty(record_files::history_dir()));

    NewTranscript again;  // deleted while its copies were written
    again.is_first = false;
    EXPECT_TRUE(save_transcript(state, Events(state, video), {}, again).error().cancelled());
}

TEST_F(Copies, FollowTheRecordUntilTheUserWritesIntoThem) {
    const auto own = sinks::save_copies({}, sinks::transcript_of("/a.wav", {}, {}, 1), {}).app_md.value();
    base::Json record{{"key", "/a.wav"}, {"file", "/a.wav"}, {"app_md", own.string()}};
    for (const char* text : {"один", "два"}) {
        record["utterances"] = {{{"start", 0}, {"end", 1}, {"text", text}}};
        ASSERT_TRUE(refresh_copies(record));
        EXPECT_THAT(read(own), testing::HasSubstr(text));
    }
    // A kill between noting the new text and writing it leaves the old one.
    ASSERT_TRUE(record_files::claim_copy(own, "/a.wav", "не записано"));
    ASSERT_TRUE(refresh_copies(record));
    EXPECT_THAT(read(own), testing::HasSubstr("два"));
    EXPECT_EQ(record_files::untouched_copy(record, "app_md"), own);
    // Of two edits at once the later one may come first.
    const base::Json later = record_files::upsert_history_entry(record).value();
    record[record_files::kRecordId] = later[record_files::kRecordId];
    record["utterances"][0]["text"] = "раньше";
    ASSERT_TRUE(refresh_copies(record));
    EXPECT_THAT(read(own), testing::HasSubstr("два"));
    write(own, "с пометками");
    ASSERT_TRUE(refresh_copies(record));
    EXPECT_EQ(read(own), "с пометками");
    std::filesystem::remove(own);
    ASSERT_TRUE(refresh_copies(record));
    EXPECT_FALSE(std::filesystem::exists(own)) << "the user has deleted it";
}

TEST_F(Jobs, ACopyThatANewTextLeavesBehindDoesNotNameItsFile) {
    std::vector<std::string> copies;
    for (const char* folder : {"notes", "other notes"}) {
        std::filesystem::create_directory(home / folder);
        const base::Json output = {{"dest", "folder"}, {"kb_folder", (home / folder).native()}};
        const auto record = save_transcript(state, Events(state, home / "Иванова.wav"), {{"output", output}},
                                            {.is_first = copies.empty()});
        ASSERT_TRUE(record) << record.error().text;
        copies.push_back(base::json_string(*record, "saved_md"));
    }
    for (const std::string& copy : copies)
        EXPECT_FALSE(read(record_files::copy_owner_path(copy)).contains("Иванова"));
}

// Recorders use names again, and the record may have gone by then.
TEST_F(Jobs, ANoteIsRenewedOnlyByItsOwnRecording) {
    const fs::path file = home / "REC001.wav", notes = home / "notes", vault = home / "vault";
    for (const fs::path& folder : {notes, vault}) fs::create_directory(folder);
    const base::Json settings = {
        {"output", {{"dest", "folder"}, {"kb_folder", notes.native()}, {"naming", "{name}"}}}};
    const auto hear = [&](const std::string& sound, const std::string& text) {
        write(file, sound);
        const bool is_known = sound != "unknown";  // as for earlier versions
        ASSERT_TRUE(save_transcript(
            state, Events(state, file), settings,
            {.lines = {{0, 1, text, {}}},
             .source = is_known ? source_members(file, *base::file_stamp(file)) : base::Json::object()}));
        ASSERT_TRUE(sinks::save_transcript_md_to_folder(vault, *present_text(file)));
    };
    const auto forget = [&] { EXPECT_TRUE(*store::delete_history_entry(file, {}, false)); };
    const auto expect = [&](const std::vector<std::string>& texts) {
        for (const fs::path& folder : {notes, vault}) {
            EXPECT_EQ(base::entries_of(folder).size(), texts.size()) << folder;
            for (size_t i = 0; i < texts.size(); ++i)
                EXPECT_THAT(read(folder / (i > 0 ? fmt::format("REC001 ({}).md", i + 1) : "REC001.md")),
                            testing::HasSubstr(texts[i]));
        }
    };
    hear("one", "раз");
    forget();
    hear("two", "два");
    hear("two", "двадцать");
    forget();
    expect({"раз", "двадцать"});
    hear("one", "один");
    expect({"один", "двадцать"});
    // The same recording in another folder while this one has its record.
    fs::create_directory(home / "again");
    fs::copy(file, home / "again/REC001.wav");
    const fs::path again = home / "again/REC001.wav";
    ASSERT_TRUE(save_transcript(state, Events(state, again), settings,
                                {.source = source_members(again, *base::file_stamp(again))}));
    EXPECT_THAT(read(notes / "REC001.md"), testing::HasSubstr("один"));
    fs::remove(notes / "REC001 (3).md");

    forget();
    hear("unknown", "три");
    forget();
    hear("unknown", "четыре");
    expect({"один", "двадцать", "три", "четыре"});

    // A call's record doesn't know what its sound holds, which may stay without it.
    const fs::path call = record_files::calls_dir() / "созвон.wav";
    write(call, "sound");
    ASSERT_TRUE(record_files::upsert_history_entry(
        {{"kind", "call"}, {"key", call}, {"file", call}, {"utterances", base::Json::array()}}));
    const auto note = sinks::save_transcript_md_to_folder(vault, *present_text(call));
    EXPECT_TRUE(*store::delete_history_entry(call, {}, false));
    ASSERT_TRUE(save_transcript(state, Events(state, call), settings,
                                {.source = source_members(call, *base::file_stamp(call))}));
    EXPECT_EQ(sinks::save_transcript_md_to_folder(vault, *present_text(call)).value(), note.value());
}

TEST_F(Jobs, ATextThatTheDiskRefusesLeavesTheCopiesAsTheyWere) {
    const fs::path file = home / "Видео/a.wav", owners = data / "copy-owners";
    write(file, "sound");
    const auto save = [&](const std::string& text) {
        return save_transcript(state, Events(state, file),
                               {{"output", {{"dest", "near"}, {"naming", "{name}"}}}},
                               {.lines = Lines(100, {0, 1, text, std::nullopt}),
                                .is_first = record_files::record_id(file.native()).empty()});
    };
    const auto copies = [&] {
        std::map<fs::path, std::string> texts;
        for (const fs::path& folder : {file.parent_path(), record_files::transcript_copies_dir()})
            for (const fs::path& each : base::entries_of(folder)) texts[each] = read(each);
        return texts;
    };
    for (const char* text : {"раньше", "теперь"}) {
        const auto before = copies();
        for (const bool is_quite_full : {false, true}) {  // it doesn't even take whose a copy is
            if (is_quite_full) {
                fs::rename(owners, home / "owners");
                write(owners, "");
            }
            const FullDisk no_room_for_the_record(3000);
            EXPECT_FALSE(save(text));
            EXPECT_EQ(copies(), before) << is_quite_full;
        }
        fs::remove(owners);
        fs::rename(home / "owners", owners);
        const auto record = save(text);
        ASSERT_TRUE(record) << record.error().text;
        const fs::path beside = home / "Видео/a.md";
        EXPECT_EQ(base::json_string(*record, "saved_md"), beside);
        EXPECT_EQ(copies().size(), 3u) << "the recording and one copy in each folder";
        EXPECT_THAT(read(beside), testing::HasSubstr(text));
    }
}

// Whoever deletes the call's record would leave it there.
TEST_F(Jobs, NoCopyLiesBesideTheSoundOfACall) {
    const fs::path call = record_files::calls_dir() / "call.wav";
    write(call, "sound");
    const auto record = save_transcript(state, Events(state, call), {{"output", {{"dest", "near"}}}}, {});
    ASSERT_TRUE(record) << record.error().text;
    EXPECT_FALSE(record->contains("saved_md"));
}

TEST_F(CallSpeakersTest, VoicesFollowTheRecordOnceItIsSaved) {
    auto store = [](const std::vector<std::string>& names) {
        EXPECT_TRUE(record_files::upsert_history_entry({{"key", "/a.wav"}, {"names", names}}));
    };
    store({"Анна", "Олег"});
    remember_speaker_embeddings(state, "/a.wav", {{1, 0}, {0, 1}});
    for (bool is_written : {false, true}) {
        auto saved = save_speakers(state, "/a.wav", {"Олег"}, [&]() -> base::Result<base::Json> {
            if (!is_written) return base::fail("нет места");
            store({"Олег"});
            return base::Json{{"saved_md", "/proc/version"}};  // a copy that can't be written changes nothing
        });
        EXPECT_EQ(saved.has_value(), is_written);
        EXPECT_EQ(state.speaker_centroids.get("/a.wav")->front()[1], is_written ? 1.f : 0.f);
    }
}

using Hearing = TempHome;

// The laptop was switched off in the middle of a long recording.
TEST_F(Hearing, GoesOnWhereTheLastRunEnded) {
    static size_t told;  // words that the page knows
    struct Engine final : asr::AsrEngine {
        size_t asked = 0, told_before = 0;
        bool breaks = false;
        base::Result<asr::Segments> transcribe_with_progress(std::span<const float> samples,
                                                             const asr::AsrProgress& progress,
                                                             const base::CancelFlag&,
                                                             asr::Speaker*) override {
            asked = samples.size();
            told_before = told;
            const asr::Segments first = {{"раз", 1, 2}};
            progress(first, 0.5f);
            if (breaks) return base::fail("broken off");
            return asr::Segments{first[0], {"два", static_cast<float>(asked) / base::kSpeechRate - 2, 0}};
        }
    };
    AppState state([](const std::string& event, const base::Json& payload) {
        if (event == "job:words") told = payload["words"].size();
    });
    const Events events(state, "a.wav");
    auto engine = std::make_shared<Engine>();
    LoadedPipeline pipeline{{.repo = "a", .language = "ru"}, engine, std::nullopt};
    const auto starts = [&](const std::vector<float>& samples) {
        std::string text;
        auto heard = recognise(pipeline, samples, events, {});
        if (heard)
            for (const auto& word : heard->words) text += fmt::format("{} {}|", word.text, word.start);
        return text;
    };
    std::vector<float> samples(size_t{800} * base::kSpeechRate, 0.1f);
    engine->breaks = true;
    EXPECT_EQ(starts(samples), "");
    told = 0;
    engine->breaks = false;
    EXPECT_EQ(starts(samples), "раз 1|раз 401|два 798|");
    EXPECT_EQ(engine->asked, samples.size() / 2);
    EXPECT_EQ(engine->told_before, 1u);

    // What was kept of another recording, or of another model's text, is no part of this one.
    samples.back() = 0;
    EXPECT_EQ(starts(samples), "раз 1|два 798|");
    samples.back() = 0.1f;
    pipeline.choice.repo = "b";
    EXPECT_EQ(starts(samples), "раз 1|два 798|");
}
