#include "logs/logs.h"

#include <thread>
#include <vector>

#include "base/hash.h"
#include "base/log.h"
#include "support/temp_home.h"

namespace {

TEST(MaskSecrets, ReplacesOnlyValuesAfterMarkers) {
    const std::pair<const char*, const char*> cases[] = {
        {"api_key=abcdefgh&monkey=abcdefghij token=1234567 {\"token\":\"abcdefgh\"}",
         "api_key=***&monkey=abcdefghij token=1234567 {\"token\":\"***\"}"},
        {"Authorization: Bearer abcdefgh12\nBearer  abcdefgh12\n",
         "Authorization: Bearer ***\nBearer  abcdefgh12\n"},
        {"ключtoken=abcdefgh key=\"abcdefgh\"", "ключtoken=abcdefgh key=\"abcdefgh\""},
        {"sk-12345678 и secret_12345678, ntn_12345678; eyJ12345678", "sk-*** и secret_***, ntn_***; eyJ***"},
        {"token=парольё\xC2\xA0дальше", "token=***\xC2\xA0дальше"},
        {"", ""},
        {"token=", "token="},
    };
    for (auto [text, masked] : cases) EXPECT_EQ(logs::mask_secrets(text), masked);
}

TEST(HideFiles, LeavesNeitherNamesNorLinks) {
    const std::string call = "/home/anna/Видео/24-7: Анна, Пётр (v1.5).mp4", data = "/home/anna/.data/korvel";
    const std::string tag = "‹" + base::sha256_hex(call).substr(0, 4) + "›.mp4";
    const std::pair<std::string, std::string> cases[] = {
        {"в очередь " + call + " (watch)\n«" + call + "» 24/7",
         "в очередь " + tag + " (watch)\n«" + tag + "» 24/7"},
        {call + " (exit status: 1): file://" + call + ": Invalid",
         tag + " (exit status: 1): file://" + tag + ": Invalid"},
        {data + "/models/asr/v3.onnx (/usr/bin/ffmpeg -i)", "models/asr/v3.onnx (/usr/bin/ffmpeg -i)"},
        {"Notion: https://notion.so/Анна-12 и http://a.b", "Notion: https://notion.so/… и http://a.b"},
    };
    for (const auto& [text, hidden] : cases) {
        EXPECT_EQ(logs::hide_files(text, data), hidden);
        EXPECT_EQ(logs::hide_files(hidden, data), hidden);
    }
    EXPECT_EQ(logs::hide_files("папка недоступна: /home/anna/v.one/Звонки с Анной", data).find("нн"),
              std::string::npos);
}

class Log : public TempHome {
protected:
    Log() { logs::start(home / "logs"); }
    std::filesystem::path file = home / "logs/app.log";
    std::filesystem::path older = home / "logs/app.old.log";
};

TEST_F(Log, LinesAreDatedMaskedAndWhole) {
    base::log_info("проверка: token=abcdefghij /home/anna/Анна.mp4");
    base::log_warn("вторая\n\x1b[2J\xC2\x9B{}", 2);
    EXPECT_THAT(read(file),
                testing::MatchesRegex(
                    "[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}Z \\[INFO\\] "
                    "проверка: token=\\*\\*\\* ‹[0-9a-f]{4}›.mp4\n.*Z \\[WARN\\] вторая  \\[2J 2\n"));

    std::filesystem::remove_all(home / "logs");
    std::vector<std::jthread> writers;
    for (int i = 0; i < 4; ++i)
        writers.emplace_back([] {
            for (int line = 0; line < 50; ++line) base::log_info("{}", std::string(200, 'x'));
        });
    writers.clear();
    std::string text = read(file);
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 200);
    EXPECT_EQ(text.size() % 200, 0u);  // all lines are equally long
}

TEST_F(Log, RotatesAboveTheLimit) {
    write(file, std::string(2'000'000, 'a'));
    base::log_info("ещё сюда");
    EXPECT_FALSE(std::filesystem::exists(older));
    base::log_info("уже в новый");
    EXPECT_GT(std::filesystem::file_size(older), 2'000'000u);
    EXPECT_THAT(read(file), testing::EndsWith("Z [INFO] уже в новый\n"));
}

TEST_F(Log, TailStartsWithAWholeLineAndTellsNothing) {
    EXPECT_EQ(logs::read_tail(), "");
    std::string old_line = "строка token=abcdefghij https://a.b/anna конец\n";
    std::string old_text;
    while (old_text.size() < 100'000) old_text += old_line;
    write(older, old_text);
    write(file, "диск полон\xD0\nпоследняя\n");
    std::string tail = logs::read_tail();
    EXPECT_LE(tail.size(), 64'000u);
    EXPECT_THAT(tail, testing::StartsWith("строка token=*** https://a.b/… конец\n"));
    EXPECT_THAT(tail, testing::EndsWith("конец\nдиск полон\uFFFD\nпоследняя\n"));
}

}  // namespace
