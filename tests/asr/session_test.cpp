#include "asr/session.h"

#include <array>
#include <climits>
#include <thread>

#include "asr/asr.h"
#include "asr/tiny_speech.h"
#include "asr/words.h"
#include "base/log.h"
#include "config/config.h"

namespace {

TEST(Session, ThreadsFollowTheCores) {
    struct Case {
        std::optional<int> performance, physical;
        int available, threads;
    };
    const Case cases[] = {{0, 8, 8, 1},   {24, 32, 64, 16}, {{}, 6, 12, 6}, {{}, {}, 1, 1},
                          {{}, {}, 2, 1}, {{}, {}, 3, 2},   {{}, {}, 8, 4}, {{}, {}, 0, 2}};
    for (const Case& c : cases)
        EXPECT_EQ(asr::cpu_threads_of(c.performance, c.physical, c.available), c.threads);
}

TEST(Session, TheLibraryIsForbiddenToReportToItsMaker) {
    EXPECT_STREQ(std::getenv("ORT_DISABLE_TELEMETRY"), "1");  // whatever else changes at the start
}

TEST(Session, HalfPrecisionIsWidened) {
    const std::pair<uint16_t, float> values[] = {{0x3c00, 1.0f},
                                                 {0xc000, -2.0f},
                                                 {0x3555, 0.333251953125f},
                                                 {0x7bff, 65504.f},
                                                 {0x0001, 0x1p-24f},
                                                 {0x8000, -0.0f},
                                                 {0x7c00, std::numeric_limits<float>::infinity()}};
    for (auto [half, wide] : values) EXPECT_EQ(asr::widen_half(half), wide) << half;
    EXPECT_TRUE(std::isnan(asr::widen_half(0x7e00)));
}

TEST(Words, TokensJoinAndBlanksPart) {
    asr::Vocab vocab{{{1, " при"}, {2, "вет"}, {3, " мир"}, {4, "<unk>"}, {5, ""}}, 0};
    auto words = asr::tokens_to_words(vocab, {2, 4, 1, 2, 99, 5, 3}, {0, 1, 3, 4, 5, 6, 9}, 0.04f);
    ASSERT_EQ(words.size(), 3u);
    EXPECT_EQ(words[0].text, "вет");
    EXPECT_EQ(words[1].text, "привет");
    EXPECT_FLOAT_EQ(words[1].start, 0.12f);
    EXPECT_FLOAT_EQ(words[1].end, 0.28f);
    EXPECT_EQ(words[2].text, "мир");
    EXPECT_EQ(asr::best_of(std::array{NAN, NAN}), 0);
    EXPECT_EQ(asr::best_of(std::array{1.f, 3.f, 3.f}), 1);
}

class Choice : public TinySpeech {
protected:
    ~Choice() override {
        ::unsetenv("KORVEL_ENABLE_COREML");
        base::set_log_sink({});
    }
};

TEST_F(Choice, SettingsAndMeasurementsDecideTheDevice) {
    struct Case {
        const char* environment;
        const char* settings;
        bool accelerate;
    };
    const Case cases[] = {
        {"1", R"({"device":"cpu"})", false},
        {"0", R"({"device":"gpu"})", true},
        {"1", "{}", true},
        {"11", "{}", false},
        {"0", R"({"auto_benchmarks":{"velmora/gigaam-v4-rnnt-onnx":{"choice":"gpu"}}})", true},
    };
    for (const Case& c : cases) {
        ::setenv("KORVEL_ENABLE_COREML", c.environment, 1);
        ASSERT_TRUE(config::change([&](base::Json& document) {
            document = {{"model", base::Json::parse(c.settings)}, {"language", ""}};
        }));
        const asr::ModelChoice choice = asr::current_model_choice();
        EXPECT_EQ(choice.accelerate, c.accelerate) << c.settings;
        EXPECT_EQ(choice.language, "");
    }
}

TEST_F(Choice, AcceleratorFallsBackToTheProcessor) {
    std::string log;
    base::set_log_sink([&](base::LogLevel, std::string_view line) { log += line; });
    const auto missing = home / "нет.onnx";
    EXPECT_EQ(asr::make_session_accel(missing, true).error().text,
              "File at `" + missing.string() + "` does not exist");
    EXPECT_EQ(log, "");
    ::setenv("KORVEL_ENABLE_COREML", "1", 1);
    EXPECT_FALSE(asr::make_session_accel(missing, true));
    EXPECT_EQ(log, "нет.onnx: ускоритель не собрал модель (File at `" + missing.string() +
                       "` does not exist), считаю на процессоре");
}

}  // namespace
