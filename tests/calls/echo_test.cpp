#include "calls/echo.h"

#include <cmath>
#include <random>

#include "calls/scene.h"

using Sound = std::vector<float>;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr size_t kSecond = 16'000, kOwnAt = 6 * kSecond;

Sound sample(const char* name, float loudness) {
    auto file = audio_in::WavReader::open(
        std::filesystem::path(KORVEL_SOURCE "/tests/data/espeak-speech/samples") / name);
    Sound sound(file ? file->samples() : 0);
    EXPECT_TRUE(file && file->read(0, sound)) << name;
    double power = 0;
    for (float value : sound) power += value * value;
    const auto factor = loudness / static_cast<float>(std::sqrt(power / static_cast<double>(sound.size())));
    for (float& value : sound) value *= factor;
    return sound;
}

// Loudspeakers at some distance, in a room that rings for a third of a second.
Sound through_the_room(const Sound& played, float decibels) {
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    Sound heard(played.size());
    const size_t way = 50 * kSecond / 1000;
    auto add = [&](size_t delay, float part) {
        for (size_t i = delay; i < played.size(); ++i) heard[i] += part * played[i - delay];
    };
    const float loudness = std::pow(10.0f, -decibels / 20);
    add(way, loudness);
    for (size_t after = 40; after < kSecond / 3; after += 20)
        add(way + after, loudness * 0.12f * normal(random) *
                             std::pow(10.0f, -9 * static_cast<float>(after) / static_cast<float>(kSecond)));
    for (float& value : heard) value += 3e-4f * normal(random);
    return heard;
}

void mix_in(Sound& sound, const Sound& other, size_t at) {
    for (size_t i = 0; i < other.size() && at + i < sound.size(); ++i) sound[at + i] += other[i];
}

// Each device counts the seconds by its own clock.
Sound by_another_clock(const Sound& sound, double millionths) {
    Sound heard(sound.size());
    for (size_t i = 0; i < heard.size(); ++i) {
        const double at = static_cast<double>(i) * (1 + millionths / 1e6);
        const auto before = static_cast<size_t>(at);
        const auto part = static_cast<float>(at - static_cast<double>(before));
        if (before + 1 < sound.size()) heard[i] = sound[before] * (1 - part) + sound[before + 1] * part;
    }
    return heard;
}

// The other side talks for ten seconds. The phrase is all but the first two.
class Echo : public CallScene {
protected:
    Echo() : played(10 * kSecond) {
        for (size_t at = 0; at < played.size(); at += voice.size()) mix_in(played, voice, at);
    }
    static std::vector<calls::Stretch> own_in(const Sound& microphone, const Sound& played) {
        return calls::without_echo(microphone, played, 2 * kSecond);
    }

    const Sound voice = sample("1-sentence-male.wav", 0.1f);
    Sound played;
};

TEST_F(Echo, WhatOnlyTheLoudspeakersSaidIsNobodysPhrase) {
    for (float decibels : {10.0f, 18.0f})
        EXPECT_THAT(own_in(through_the_room(played, decibels), played), IsEmpty()) << decibels;

    const std::string key = start();
    hear(through_the_room(played, 10), played);
    hear(2, 0);
    finish();
    EXPECT_EQ(record(key)["names"], Json({"Собеседник"}));
}

TEST_F(Echo, TheMicrophonesClockMayDrift) {
    for (double drift : {-150.0, -40.0, 22.0, 90.0})
        EXPECT_THAT(own_in(by_another_clock(through_the_room(played, 10), drift), played), IsEmpty())
            << drift;
}

TEST_F(Echo, WhatTheUserSaysMeanwhileStaysAndLittleElse) {
    for (float decibels : {10.0f, 18.0f}) {
        for (float louder : {0.5f, 1.0f, 3.0f}) {
            Sound microphone = through_the_room(played, decibels);
            Sound own = sample("3-dictation.wav", 0.1f * louder * std::pow(10.0f, -decibels / 20));
            own.erase(own.begin(), own.begin() + 3 * kSecond / 10);  // it begins with a silence
            own.resize(3 * kSecond / 2);
            mix_in(microphone, own, kOwnAt);
            const auto found = own_in(microphone, played);
            ASSERT_THAT(found, SizeIs(1)) << decibels << " " << louder;
            EXPECT_LE(found[0].first, kOwnAt + kSecond / 10);
            EXPECT_GE(found[0].last, kOwnAt + own.size() - kSecond / 10);
            EXPECT_LE(found[0].last - found[0].first, own.size() + 3 * kSecond / 2);
        }
    }
}

TEST_F(Echo, WithHeadphonesEveryPhraseStaysWhole) {
    Sound microphone = sample("3-dictation.wav", 0.05f);
    microphone.resize(played.size());
    const auto found = own_in(microphone, played);
    ASSERT_THAT(found, SizeIs(1));
    EXPECT_EQ(found[0].first, 2 * kSecond);
    EXPECT_EQ(found[0].last, microphone.size());
}

}  // namespace
