#include "platform/linux/sound_timeline.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

using platform::native::SoundTimeline;

namespace {

constexpr int kRate = 16'000, kTurn = kRate / 50;
constexpr float kVoice = 0.25f, kClick = 0.5f;

// Speaks in the first three seconds of every four, with a click at the middle of each second of them.
struct Device {
    const char* name;
    double pace = 1;                                                   // of its clock
    std::function<bool(double)> holds = [](double) { return false; };  // its sound back, at that second
    std::function<bool(double)> loses = [](double) { return false; };
    std::function<bool(double)> mutes = [](double) { return false; };  // silence in its place
    bool is_excused = false;                                           // while it holds its sound back
    int64_t made = 0;
    std::vector<float> held{};

    void run(SoundTimeline& timeline, uint64_t id, int64_t now) {
        for (; static_cast<double>(made) < static_cast<double>(now) * pace; ++made) {
            double time = static_cast<double>(made) / pace / kRate;
            bool speaks = std::fmod(time, 4) < 3 && !mutes(time),
                 clicks = std::abs(std::fmod(time, 1) - 0.5) < 0.001;
            if (!loses(time)) held.push_back(!speaks ? 0 : clicks ? kClick : kVoice);
        }
        if (!holds(static_cast<double>(now) / kRate))
            timeline.add(id, std::exchange(held, {}), now);
        else if (is_excused)
            timeline.excuse(kTurn);
    }
};

std::vector<float> record(
    std::vector<Device> devices, int seconds,
    const std::function<bool(double)>& asleep = [](double) { return false; }) {
    SoundTimeline timeline(kRate, 1);
    std::vector<float> track;
    auto keep = [&](std::span<const float> block) { track.insert(track.end(), block.begin(), block.end()); };
    for (int64_t now = kTurn; now <= seconds * kRate; now += kTurn) {
        if (asleep(static_cast<double>(now) / kRate)) continue;
        for (size_t i = 0; i < devices.size(); ++i) devices[i].run(timeline, i, now);
        keep(timeline.take(now));
    }
    keep(timeline.take_rest(seconds * kRate));
    return track;
}

auto between(double from, double to) {
    return [=](double time) { return time >= from && time < to; };
}

TEST(SoundTimeline, KeepsStepWithTheClockAndLosesNoSpeech) {
    struct Case {
        Device device;
        double lost = 0;  // seconds of speech
    };
    const Case cases[] = {
        {{.name = "fast clock", .pace = 1.001}},
        {{.name = "slow clock", .pace = 0.999}},
        {{.name = "bursts", .holds = [](double time) { return std::fmod(time, 0.7) > 0.3 && time < 59; }}},
        {{.name = "stall", .holds = between(8.2, 9.4)}},
        {{.name = "server held up", .holds = between(8.2, 14.4), .is_excused = true}},
        {{.name = "late start", .loses = between(0, 1.3)}, 1.3},
        {{.name = "overrun", .loses = between(8.1, 8.3)}, 0.2},
        {{.name = "unplugged", .loses = between(8, 14)}, 5},
    };
    for (const auto& [device, lost] : cases) {
        auto track = record({device}, 60);
        auto seconds = [](auto frames) { return static_cast<double>(frames) / kRate; };
        EXPECT_NEAR(seconds(track.size()), 60, 0.02) << device.name;
        auto click = std::find(track.begin() + 58 * kRate, track.end(), kClick);
        EXPECT_NEAR(seconds(click - track.begin()), 58.5, 0.015) << device.name;
        auto speech = std::ranges::count_if(track, [](float sample) { return sample > 0; });
        EXPECT_NEAR(seconds(speech), 45 - lost, 0.06) << device.name;
    }
}

// A program that got no time for long: the server drops what it can't keep. One that got none itself plays
// silence for all that time, and sends it when we have given up waiting.
TEST(SoundTimeline, WhatAStallOfOursHasCostDoesNotTearTheNextPhrase) {
    const Device devices[] = {
        {.name = "kept for 3 s", .loses = between(11, 19.5)},
        {.name = "stalled too", .holds = between(8, 19.6), .mutes = between(8, 19.5)},
    };
    for (const Device& device : devices) {
        const auto track = record({device}, 30, between(8, 19.5));
        auto speech = std::span(track).subspan(20 * kRate, 3 * kRate);
        EXPECT_TRUE(std::ranges::all_of(speech, [](float sample) { return sample > 0; })) << device.name;
        EXPECT_EQ(speech[kRate / 2], kClick) << device.name;
    }
}

TEST(SoundTimeline, LeavesPhrasesAsTheyWereWhenAClockDrifts) {
    for (double pace : {1.001, 0.999}) {
        const auto track = record({{.name = "drifts", .pace = pace}}, 60);
        auto is_silent = [](float sample) { return sample == 0; };
        for (auto from = track.begin() + 7 * kRate / 2; from < track.begin() + 58 * kRate;) {
            const auto first = std::find_if_not(from, track.end(), is_silent);
            from = std::find_if(first, track.end(), is_silent);
            EXPECT_NEAR(from - first, 3 * kRate * pace, 1);
        }
    }
}

TEST(SoundTimeline, MixesInputsWithoutHolesWhenOneIsLateOrFallsSilent) {
    auto track =
        record({{.name = "steady"}, {.name = "late", .holds = between(1, 1.4), .loses = between(2, 9)}}, 3);
    auto all = [&](double from, double to, float level) {
        return std::all_of(track.begin() + std::lround(from * kRate), track.begin() + std::lround(to * kRate),
                           [=](float sample) { return sample == level; });
    };
    EXPECT_TRUE(all(0.6, 1.45, 2 * kVoice));
    EXPECT_TRUE(all(2.01, 2.45, kVoice));
    EXPECT_TRUE(all(2.55, 3, kVoice));
}

}  // namespace
