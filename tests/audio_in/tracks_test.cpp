#include <cmath>
#include <random>

#include "audio_in/pauses.h"
#include "audio_in/phrase_cutter.h"
#include "audio_in/wav.h"
#include "support/stand_in_voice.h"
#include "support/temp_home.h"

using namespace audio_in;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

TEST(PhraseCutter, FindsPhrasesHoweverSoft) {
    const StandInVoice voice;
    struct Stretch {
        float loudness;
        int blocks;
    };
    struct Case {
        const char* what;
        std::vector<Stretch> sound;
        std::vector<size_t> phrases;  // in blocks
    } cases[] = {
        {"silence", {{0, 400}}, {}},
        {"18 quiet blocks end a phrase, 17 don't", {{.1f, 5}, {0, 17}, {.1f, 5}, {0, 30}}, {45}},
        {"speech without a break is cut after 20 s, at the quietest of the last third",
         {{.1f, 100},
          {0, 1},
          {.1f, 100},
          {0, 1},
          {.1f, 150},
          {0, 1},
          {.1f, 150},
          {0, 1},
          {.1f, 126},
          {0, 18}},
         {502, 145}},
        {"a murmur counts", {{0, 156}, {.001f, 10}, {0, 18}}, {34}},
        {"a sample that is no number", {{NAN, 1}, {.1f, 5}, {0, 18}}, {24}},
        {"a word may begin softly in the silence after the last",
         {{.1f, 5}, {0, 18}, {.1f, 5}, {0, 18}},
         {23, 29}},
    };
    for (const Case& test : cases) {
        PhraseCutter cutter;
        std::vector<size_t> phrases;
        for (Stretch stretch : test.sound) {
            std::vector<float> block(512, stretch.loudness);
            for (size_t i = 0; i < block.size(); i += 2) block[i] = -block[i];
            for (int i = 0; i < stretch.blocks; ++i)
                if (auto phrase = cutter.split_phrase(block)) phrases.push_back(phrase->size() / 512);
        }
        EXPECT_EQ(phrases, test.phrases) << test.what;
    }
}

// The shipped detector, through the door that calls and dictation use.
TEST(PhraseCutter, TellsAQuietVoiceFromLoudNoise) {
    auto track = WavReader::open(KORVEL_SOURCE "/tests/data/espeak-speech/samples/1-sentence-male.wav");
    ASSERT_TRUE(track);
    std::vector<float> voice(track->samples()), noise(10 * 16'000);
    ASSERT_TRUE(track->read(0, voice));
    for (float& sample : voice) sample *= 0.01f;
    std::minstd_rand random;
    for (size_t i = 0; i < noise.size(); ++i)  // in gusts
        noise[i] = i / 8000 % 2 ? std::uniform_real_distribution(-0.3f, 0.3f)(random) : 0;
    auto phrases = [](std::vector<float> sound) {
        PhraseCutter cutter;
        size_t found = 0;
        sound.resize(sound.size() + 16'000);
        for (size_t i = 0; i + 512 <= sound.size(); i += 512)
            found += cutter.split_phrase(std::span(sound).subspan(i, 512)).has_value();
        return found;
    };
    EXPECT_GT(phrases(voice), 0u);
    EXPECT_EQ(phrases(noise), 0u);
}

TEST(PauseList, LeavesPausedTimeAndFramesOut) {
    Instant start(1h);
    PauseList pauses;
    EXPECT_FALSE(pauses.set_paused(false, start));
    EXPECT_TRUE(pauses.set_paused(true, start + 10s));
    EXPECT_FALSE(pauses.set_paused(true, start + 11s));
    EXPECT_TRUE(pauses.set_paused(false, start + 25s));
    EXPECT_TRUE(pauses.set_paused(true, start + 30s));

    EXPECT_EQ(pauses.paused_between(start + 20s, start + 40s), 15s);
    EXPECT_EQ(pauses.active_between(start, start + 40s), 15s);
    EXPECT_TRUE(pauses.is_paused_at(start + 10s));
    EXPECT_FALSE(pauses.is_paused_at(start + 25s));
    EXPECT_THAT(pauses.kept_frames(start, 10, 50, 400), ElementsAre(FrameRange{0, 50}, FrameRange{200, 250}));
    EXPECT_THAT(pauses.kept_frames(start, 10, 100, 150), ElementsAre());
}

class Wav : public TempHome {
protected:
    fs::path track(const char* name, float value, size_t samples) {
        fs::path file = wav_track_path(home / "a.b.wav", name);
        auto writer = WavWriter::create(file);
        EXPECT_TRUE(writer->write(std::vector<float>(samples, value)));
        EXPECT_TRUE(writer->flush());  // as a kill leaves it: the header says that it is empty
        return file;
    }
};

TEST_F(Wav, TheMixIsAsLongAsTheLongerTrackAndIsClamped) {
    auto seconds =
        pcm_to_wav({{track("mic", 1, 16'000), 1}, {track("sys", 0.25f, 48'000), 2}}, home / "a.b.wav");
    EXPECT_EQ(seconds.value_or(0), 3.0f);
    EXPECT_EQ(wav_seconds(home / "a.b.sys.wav"), 3.0f);
    float seam[2];
    ASSERT_TRUE(WavReader::open(home / "a.b.wav")->read(15'999, seam));
    EXPECT_EQ(seam[0], 1);
    EXPECT_NEAR(seam[1], 0.4, 0.001);
}

TEST_F(Wav, AMixThatFailsLeavesNoFile) {
    write(home / "broken.wav", "RIFF");
    auto mixed = pcm_to_wav({{track("mic", 1, 100)}, {home / "broken.wav"}}, home / "a.wav");
    ASSERT_FALSE(mixed);
    EXPECT_THAT(mixed.error().text, testing::StartsWith("не прочитать"));
    EXPECT_FALSE(fs::exists(home / "a.wav"));
    EXPECT_FALSE(fs::exists(home / "a.wav.part"));
}

}  // namespace
