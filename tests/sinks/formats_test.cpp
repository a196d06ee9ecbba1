#include "sinks/sinks.h"
#include "support/temp_home.h"

using sinks::Transcript;

class FormatsTest : public TempHome {
protected:
    std::string exported(std::string_view format, const char* name,
                         const sinks::ExportOptions& options = {}) {
        auto path = sinks::export_transcript(format, data / name, transcript, options);
        return path ? path->filename().string() + "|" + read(*path) : "error: " + path.error().text;
    }
    Transcript transcript{
        .title = "T",
        .lines = {{0.7f, 0.9f, "a", {}}, {3599.9f, 3600.2f, "b", 4}, {2, 3, " ", 0}, {0.7f, 5, "c", 0}},
        .names = {"Анна"}};
};

TEST_F(FormatsTest, Subtitles) {
    const std::string text =
        "1\n00:00:00,700 --> 00:00:01,700\na\n\n2\n00:00:00,700 --> 00:00:05,000\nАнна: c\n\n"
        "3\n00:59:59,900 --> 01:00:00,900\nСпикер 5: b\n\n";
    EXPECT_EQ(exported("srt", "a", {.summary = "s"}), "a.srt|" + text);
    EXPECT_EQ(exported("srt", "a.SRT"), "a.SRT|" + text);
    EXPECT_EQ(exported("srt", "a.txt"), "a.txt.srt|" + text);
}

TEST_F(FormatsTest, LongLinesBecomeSubtitlesThatCanBeRead) {
    transcript.lines = {{0, 12,
                         "Доброе утро! Мы собрались, чтобы решить, где будет новая библиотека и сколько "
                         "денег на неё даст город. Старая, к сожалению, не дожила до этой зимы.",
                         0},
                        {20, 40, "Да.", {}},
                        {50, 52, std::string(50, 'x'), {}}};
    EXPECT_EQ(sinks::render_srt(transcript), R"(1
00:00:00,000 --> 00:00:03,414
Анна: Доброе утро!
Мы собрались, чтобы решить,

2
00:00:03,414 --> 00:00:08,390
где будет новая библиотека
и сколько денег на неё даст город.

3
00:00:08,390 --> 00:00:12,000
Старая, к сожалению,
не дожила до этой зимы.

4
00:00:20,000 --> 00:00:27,000
Да.

5
00:00:50,000 --> 00:00:52,000
xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx
xxxxxxxx

)");
    // A moment at which a word was heard is better than one that was worked out.
    transcript.lines = {{0, 8, "раз два, три", {}}, {9, 12, "раз другой", {}}};
    transcript.words = {{0, 1, "раз"}, {1, 2, "два,"}, {7.5f, 8, "три"}, {9, 12, "другой"}};
    EXPECT_EQ(sinks::render_srt(transcript),
              "1\n00:00:00,000 --> 00:00:02,000\nраз два,\n\n2\n00:00:07,500 --> 00:00:08,500\nтри\n\n"
              "3\n00:00:09,000 --> 00:00:12,000\nраз другой\n\n");
    // So it is for the words around a correction.
    transcript.lines = {{0, 8, "раз и два, четыре", {}}};
    transcript.words = {{0, 1, "раз"}, {1, 2, "два,"}, {7, 7.4f, "че"}, {7.4f, 7.5f, "ты"}, {7.5f, 8, "ре"}};
    EXPECT_EQ(sinks::render_srt(transcript),
              "1\n00:00:00,000 --> 00:00:02,000\nраз и два,\n\n2\n00:00:07,000 --> 00:00:08,000\nчетыре\n\n");
    transcript.video_start_sec = 0.25f;
    EXPECT_EQ(sinks::render_srt(transcript),
              "1\n00:00:00,000 --> 00:00:01,750\nраз и два,\n\n2\n00:00:06,750 --> 00:00:07,750\nчетыре\n\n");
    transcript.video_start_sec = 3;  // what was said before isn't in the video
    EXPECT_EQ(sinks::render_srt(transcript), "1\n00:00:04,000 --> 00:00:05,000\nчетыре\n\n");
    // A translation has but a name with it in common.
    transcript = {.lines = {{0, 8, "In Moscow we will open a new library", {}}},
                  .words = {{0, 2, "мы"}, {2, 6, "откроем"}, {6, 7.5f, "библиотеку"}, {7.5f, 8, "Moscow"}}};
    EXPECT_EQ(sinks::render_srt(transcript),
              "1\n00:00:00,000 --> 00:00:04,965\nIn Moscow we will open\n\n"
              "2\n00:00:04,965 --> 00:00:08,000\na new library\n\n");
    // The user has cut a line a moment before the end of a word.
    transcript = {.lines = {{0, 0.5f, "раз", 0}, {0.5f, 2, "два", 0}},
                  .names = {"Анна"},
                  .words = {{0, 0.75f, "раз"}, {0.75f, 2, "два"}}};
    EXPECT_EQ(
        sinks::render_srt(transcript),
        "1\n00:00:00,000 --> 00:00:00,500\nАнна: раз\n\n2\n00:00:00,500 --> 00:00:02,000\nАнна: два\n\n");
}

TEST_F(FormatsTest, WhoInterruptsTakesNoSubtitleAway) {
    transcript.lines = {{0, 5, "раз два", 0}, {0.25f, 1, "да", {}}, {2, 3, "три", {}}};
    EXPECT_EQ(sinks::render_srt(transcript),
              "1\n00:00:00,000 --> 00:00:05,000\nАнна: раз два\n\n2\n00:00:00,250 --> 00:00:01,250\nда\n\n"
              "3\n00:00:02,000 --> 00:00:03,000\nтри\n\n");
    // She goes on by name where her text would be read as his, and without it once he is silent.
    transcript.names = {"Анна", "Олег"};
    transcript.lines = {
        {0, 20,
         "Мы собрались, чтобы решить, где будет новая библиотека, сколько денег на неё даст "
         "город, и кто этим займётся, когда старая, к сожалению, не доживёт до этой зимы, о чём "
         "все здесь, наверное, уже и так догадались.",
         0},
        {4, 5, "Да.", 1},
        {19.8f, 21, "Понятно.", 1}};
    EXPECT_EQ(sinks::render_srt(transcript), R"(1
00:00:00,000 --> 00:00:05,485
Анна: Мы собрались, чтобы решить,
где будет новая библиотека,

2
00:00:04,000 --> 00:00:05,000
Олег: Да.

3
00:00:05,485 --> 00:00:11,885
Анна: сколько денег на неё даст город,
и кто этим займётся, когда старая,

4
00:00:11,885 --> 00:00:17,942
к сожалению, не доживёт до этой
зимы, о чём все здесь, наверное,

5
00:00:17,942 --> 00:00:19,800
уже и так догадались.

6
00:00:19,800 --> 00:00:21,000
Олег: Понятно.

)");
    // Also for a last word that is said while he begins.
    const std::string two_rows = std::string(36, 'a') + ' ' + std::string(42, 'b');
    transcript.lines = {{0, 3, two_rows + " c", 0}, {2.8f, 4, "Да.", 1}};
    EXPECT_THAT(sinks::render_srt(transcript),
                testing::HasSubstr("Олег: Да.\n\n3\n00:00:02,962 --> 00:00:03,962\nАнна: c\n"));
}

TEST_F(FormatsTest, PlainText) {
    EXPECT_EQ(exported("txt", "a", {.with_times = true}),
              "a.txt|[00:00] a\n[00:00] Анна: c\n[59:59] Спикер 5: b\n");
    EXPECT_EQ(exported("txt", "a", {.summary = " s\n"}),
              "a.txt|КОНСПЕКТ\n\ns\n\n———\n\nРАСШИФРОВКА\n\na\nАнна: c\nСпикер 5: b\n");
    EXPECT_EQ(exported("txt", "a", {.summary = " \n"}), "a.txt|a\nАнна: c\nСпикер 5: b\n");
}

TEST_F(FormatsTest, Markdown) {
    transcript = {.title = "T",
                  .lines = {{0, 1, "x", {}},
                            {59.9f, 60, "y", {}},
                            {62, 62, "v", {}},
                            {61, 62, "w", 1},
                            {63, 64, "u", 1},
                            {65, 66, "t", 1},
                            {67, 68, "s", {}}},
                  .names = {"А"},
                  .duration_sec = 3661.9f};
    const std::string text =
        "# T\n\nДлительность: 01:01:01\n\n\n**[00:00]**\nx\n\ny\n\n\n**Спикер 2** [01:01]\nw\n\n\n"
        "**[01:02]**\nv\n\n\n**Спикер 2** [01:03]\nu\n\nt\n\n\n**[01:07]**\ns\n\n";
    EXPECT_EQ(sinks::render_markdown(transcript), text);
    EXPECT_EQ(exported("md", "a.md", {.summary = "s"}), "a.md|# Конспект\n\ns\n\n---\n\n" + text);
    // What is said is no list, heading or quote.
    for (const auto& [said, written] : {std::pair{"614. Дом", "614\\. Дом"},
                                        {"14.", "14\\."},
                                        {"2) да", "2\\) да"},
                                        {"- да", "\\- да"},
                                        {"## да", "\\## да"},
                                        {"---", "\\---"},
                                        {"===", "\\==="},
                                        {">да", "\\>да"},
                                        {"3.5 да", "3.5 да"},
                                        {"2026 год.", "2026 год."},
                                        {"-5 #1 - > 1. да", "-5 #1 - > 1. да"},
                                        {"#да", "#да"}})
        EXPECT_THAT(sinks::render_markdown({.lines = {{0, 1, said, {}}}}),
                    testing::EndsWith(fmt::format("]**\n{}\n\n", written)));
    EXPECT_EQ(sinks::render_markdown({.title = "a\nb", .lines = {{0, 1, "x", 0}}, .names = {"\tc"}}),
              "# a b\n\nДлительность: 00:00\n\n\n** c** [00:00]\nx\n\n");
}

TEST_F(FormatsTest, NothingIsWrittenWithoutContent) {
    EXPECT_EQ(exported("summary-md", "a", {.summary = " s "}), "a.md| s ");
    EXPECT_EQ(exported("summary-md", "b", {.summary = " "}), "error: нечего экспортировать");
    EXPECT_EQ(exported("pdf", "b"), "error: формат pdf не поддержан");
    transcript.lines.clear();
    EXPECT_EQ(exported("srt", "b"), "error: нечего экспортировать");
    EXPECT_EQ(exported("md", "c").substr(0, 10), "c.md|# T\n\n");
    EXPECT_FALSE(std::filesystem::exists(data / "b.srt"));
}

TEST_F(FormatsTest, APathCannotEndBeforeItsExtension) {
    const sinks::Transcript said{.lines = {{0, 1, "да", {}}}};
    EXPECT_FALSE(sinks::export_transcript("txt", home / std::string(".profile\0.txt", 13), said, {}));
    EXPECT_FALSE(std::filesystem::exists(home / ".profile"));
}
