#include "asr/windows.h"

#include <algorithm>

#include "asr/tiny_speech.h"
#include "base/log.h"

namespace {

constexpr size_t kLongest = 160000;

class Windows : public TinySpeech {
protected:
    // A recording in which every sample of speech is another number; a pause is silent.
    static std::vector<float> recording(const std::vector<std::pair<bool, size_t>>& parts) {
        std::vector<float> samples;
        for (auto [speaks, count] : parts)
            for (size_t i = 0; i < count; ++i)
                samples.push_back(speaks ? 0.1f + static_cast<float>(samples.size()) / (1 << 23) : 0.0f);
        return samples;
    }
    static std::vector<asr::Window> cut(const std::vector<float>& samples) {
        asr::WindowCutter cutter(samples, kLongest, asr::VoiceDetector(), {});
        std::vector<asr::Window> windows;
        while (auto window = cutter.next()) windows.push_back(std::move(*window));
        return windows;
    }
};

TEST_F(Windows, HoldAllSpeechOnce) {
    const std::vector<std::pair<bool, size_t>> recordings[] = {
        {{true, kLongest}},
        {{true, kLongest + 1}},
        {{true, 5 * kLongest + 777}},
        {{false, 100000}, {true, 100}, {false, 50000}},
        {{true, 30000},
         {false, 9000},
         {true, 70000},
         {false, 6000},
         {true, 70000},
         {false, 90000},
         {true, 3}},
        {{true, 30000}, {false, 9000}, {true, 3 * kLongest}, {false, 9000}, {true, 90000}},
        {{false, 3000000}},
    };
    for (const auto& parts : recordings) {
        const std::vector<float> samples = recording(parts);
        std::vector<float> heard;
        for (const asr::Window& window : cut(samples)) {
            EXPECT_LE(window.samples.size(), kLongest);
            for (size_t i = 0; i < window.parts.size(); ++i)  // each part is where it says
                EXPECT_EQ(window.samples[window.parts[i].at], samples[window.parts[i].begin]);
            heard.insert(heard.end(), window.samples.begin(), window.samples.end());
        }
        std::vector<float> spoken = samples;
        std::erase(spoken, 0.0f);
        std::erase(heard, 0.0f);
        EXPECT_TRUE(heard == spoken) << heard.size() << " of " << spoken.size();
    }
}

TEST_F(Windows, CutSpeechWhereItIsQuietest) {
    std::vector<float> samples = recording({{true, 280000}});
    for (size_t i = 0; i < 3000; ++i) samples[130000 + i] *= 0.01f;
    auto windows = cut(samples);
    ASSERT_EQ(windows.size(), 2u);
    EXPECT_NEAR(static_cast<double>(windows[0].samples.size()), 131500, 800);
}

// Neither makes the detector deaf.
TEST_F(Windows, HoldWhoSpeaksSeldomAndWhoSpeaksSoftlyAfterALoudOne) {
    std::vector<float> samples(130 * 16000);
    std::fill_n(samples.begin() + 16000, 16000, 0.5f);
    std::fill_n(samples.begin() + 60 * 16000, 16000, 0.0001f);
    const auto windows = cut(samples);
    ASSERT_EQ(windows.size(), 1u);
    EXPECT_EQ(std::ranges::count(windows[0].samples, 0.5f), 16000);
    EXPECT_EQ(std::ranges::count(windows[0].samples, 0.0001f), 16000);
}

TEST_F(Windows, LeadBackToTheRecording) {
    asr::Window window;
    const std::vector<float> samples(160000);
    window.add(samples, {16000, 32000});   // 1 to 2 s
    window.add(samples, {80000, 112000});  // 5 to 7 s
    const asr::Segments words = window.in_recording(
        {{"a", 0, 0.5f}, {"b", 0.5f, 1}, {"c", 0.8f, 2}, {"d", 0.9f, 1.05f}, {"e", 2.5f, 9}});
    const asr::Segments expected = {{"a", 1, 1.5f}, {"b", 1.5f, 2}, {"c", 5, 6}, {"d", 5, 5}, {"e", 6.5f, 7}};
    EXPECT_EQ(words, expected);
}

TEST_F(Windows, FallIntoHalves) {
    const std::vector<float> samples = recording({{true, 100000}});
    asr::Window window;
    window.add(samples, {1000, 31000});
    window.add(samples, {50000, 90000});
    for (bool seam : {true, false}) {
        if (!seam) window.parts.pop_back();
        auto halves = window.halves();
        std::vector<float> both = halves[0].samples;
        both.insert(both.end(), halves[1].samples.begin(), halves[1].samples.end());
        EXPECT_EQ(both, window.samples);
        EXPECT_EQ(halves[1].parts.front().begin, halves[0].samples.size());
        EXPECT_EQ(halves[0].samples.size() == 30000, seam);
    }
}

// Only the pauses are lost: silence is still no speech.
TEST_F(Windows, DamagedDetectorTakesAllSoundForSpeech) {
    const auto resources = home / "resources";
    write(resources / "silero/vad.onnx", "no model");
    ::setenv("KORVEL_RESOURCES", resources.c_str(), 1);
    std::string log;
    base::set_log_sink([&](base::LogLevel, std::string_view line) { log += line; });
    const asr::VoiceDetector detector;
    base::set_log_sink({});
    EXPECT_THAT(log, testing::HasSubstr("vad.onnx"));
    std::vector<float> samples(3 * asr::VoiceDetector::kBlock);
    samples[600] = 0.01f;
    EXPECT_EQ(detector.chances(samples, 0, 3), (std::vector<float>{0, 1, 0}));
}

}  // namespace
