#include "fbank/fbank.h"

#include <gtest/gtest.h>

using fbank::Window;

// Values of two independent implementations.
TEST(LogMel, GivesTheKnownValues) {
    std::vector<float> samples(16000);
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<float>(i * i % 1000) / 1000 - 0.5f;
    struct Case {
        Window window;
        size_t frame, bin;
        float before, after;
    };
    for (auto [window, frame, bin, before, after] : std::initializer_list<Case>{
             {Window::hamming, 0, 0, 15.7336f, -1.5653f},
             {Window::hamming, 0, 40, 23.5975f, 0.0739f},
             {Window::hamming, 10, 79, 27.5064f, 0.8575f},
             {Window::hamming, 97, 20, 19.7770f, -0.6246f},
             {Window::hann85, 0, 0, 15.5617f, -1.7439f},
             {Window::hann85, 0, 40, 23.6084f, 0.0753f},
             {Window::hann85, 10, 79, 27.5263f, 0.8692f},
             {Window::hann85, 97, 20, 19.7851f, -0.6273f},
         }) {
        auto rows = fbank::log_mel(samples, window, 32768);
        ASSERT_EQ(rows.size(), 98 * fbank::kBins);
        EXPECT_NEAR(rows[frame * fbank::kBins + bin], before, 2e-4);
        fbank::remove_mean(rows);
        EXPECT_NEAR(rows[frame * fbank::kBins + bin], after, 2e-4);
    }
}

TEST(LogMel, CountsWholeFramesOnlyAndTakesSilence) {
    for (auto [samples, frames] : {std::pair<size_t, size_t>{0, 0}, {399, 0}, {400, 1}, {559, 1}, {560, 2}}) {
        auto rows = fbank::log_mel(std::vector<float>(samples), Window::hamming, 1);
        EXPECT_EQ(rows.size(), frames * fbank::kBins) << samples;
        for (float value : rows) EXPECT_NEAR(value, -15.9424, 1e-3);
        fbank::remove_mean(rows);
    }
}

TEST(LogMel, QuietSoundMeetsTheFloorOnlyAtTheSmallScale) {
    std::vector<float> hiss(400);
    for (size_t i = 0; i < hiss.size(); ++i) hiss[i] = static_cast<float>(i * i % 1009) * 1e-9f;
    EXPECT_NEAR(fbank::log_mel(hiss, Window::hann85, 1)[40], -15.9424, 1e-3);
    EXPECT_GT(fbank::log_mel(hiss, Window::hann85, 32768)[40], -15);
}
