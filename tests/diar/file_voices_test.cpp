#include "asr/tiny_speech.h"
#include "diar/diar.h"
#include "support/scene.h"

using diar::VoiceTurn;

class FileVoicesTest : public TinySpeech {
protected:
    diar::SpeakerModels load() {
        return std::move(*diar::load_models(models::diarization_files().value(), false));
    }
};

static std::vector<float> read_wav(const char* name) {
    const std::string bytes =
        base::read_file(std::filesystem::path(KORVEL_SOURCE) / "tests/data/espeak-speech/samples" / name)
            .value();
    std::vector<float> samples;
    for (size_t i = 44; i + 1 < bytes.size(); i += 2)
        samples.push_back(static_cast<float>(static_cast<int16_t>(static_cast<uint8_t>(bytes[i]) |
                                                                  static_cast<uint8_t>(bytes[i + 1]) << 8)) /
                          32768);
    return samples;
}

// The speakers of a moment, by the turns that hold it.
static std::vector<uint32_t> speakers_at(const diar::FileVoices& found, const diar::DiarResult& result,
                                         float moment) {
    std::vector<uint32_t> speakers;
    for (const VoiceTurn& turn : found.turns)
        if (turn.start <= moment && moment < turn.end) speakers.push_back(result.labels[turn.voice]);
    return speakers;
}

// The models number the speakers of every ten seconds anew: in the second window voice 1 is heard first.
TEST_F(FileVoicesTest, SpeakersAreTheSameInTheWholeFile) {
    auto samples = scene("~0.5 2:1,2 ~0.5 1:3,4,5 ~0.5 2:6,7,8 ~3.5 1:9,10 ~1 2:11,12 ~1 3:13,14,15 ~0.5");
    float last = 0;
    auto found = diar::find_voices(load(), samples, {}, [&](float done) {
        EXPECT_GE(done, last);
        last = done;
    });
    ASSERT_TRUE(found) << found.error().text;
    EXPECT_EQ(last, 1);
    auto result = diar::diarize_phrases(found->voices, std::nullopt, 0.3f);
    ASSERT_EQ(result.centroids.size(), 3u);
    EXPECT_EQ(result.centroids[0].size(), 16u);  // of the second embedder, which saved voices come from
    struct Expected {
        float start, end;
        uint32_t speaker;
    };
    const Expected expected[] = {{0.5, 1.5, 0}, {2, 3.5, 1}, {4, 5.5, 0},
                                 {9, 10, 1},    {11, 12, 0}, {13, 14.5, 2}};
    ASSERT_EQ(found->turns.size(), std::size(expected));
    for (size_t i = 0; i < found->turns.size(); ++i) {
        EXPECT_NEAR(found->turns[i].start, expected[i].start, 0.05);
        EXPECT_NEAR(found->turns[i].end, expected[i].end, 0.05);
        EXPECT_EQ(result.labels[found->turns[i].voice], expected[i].speaker) << i;
    }
    EXPECT_EQ(diar::diarize_phrases(found->voices, 2, 0.3f).centroids.size(), 2u);
}

TEST_F(FileVoicesTest, PausesCloseScrapsGoAndOverlapsDontBlurAVoice) {
    // Voice 1 pauses for 0.2 s; both speak at once; voice 3 is heard for 0.1 s only.
    auto samples = scene("1:1 ~0.2 1:2 12:3,4 2:5,6 ~0.5");
    auto scrap = scene("3:1");
    samples.insert(samples.end(), scrap.begin(), scrap.begin() + 1600);
    auto found = diar::find_voices(load(), samples);
    ASSERT_TRUE(found);
    ASSERT_EQ(found->turns.size(), 2u);
    EXPECT_NEAR(found->turns[0].end, 2.2, 0.03);
    EXPECT_NEAR(found->turns[1].start, 1.2, 0.03);
    auto apart = diar::diarize_phrases(found->voices, std::nullopt, 0.05f);
    EXPECT_EQ(apart.centroids.size(), 2u);
    float product = 0;
    for (size_t i = 0; i < 16; ++i) product += apart.centroids[0][i] * apart.centroids[1][i];
    EXPECT_LT(product, 0.01);
}

// A word thrown in is no change, nor is who goes on after it. The changes lie in and between windows of the
// model.
TEST_F(FileVoicesTest, APhraseOfSeveralPeopleTellsWhereAnotherTakesOver) {
    auto phrase = scene("1:1,2 12:3 1:4");
    for (auto [items, seconds] :
         {std::pair("3:1", 0.4), {"1:5,6 ~0.2 2:1,2,3,4,5,6,7,8,9,10,11,12", 7.2}, {"~0.4 3:1,2,3", 2}}) {
        const auto piece = scene(items);
        phrase.insert(phrase.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(seconds * 16'000));
    }
    const std::pair<std::vector<float>, std::vector<double>> cases[] = {
        {phrase, {3.5, 9.8}},
        {scene("1:1,2,3,4,5,6,7,8,9,10,11,12,13,14 12:1,2 2:1,2,3,4,5,6,7,8"),
         {7.5}},  // for a while both speak
    };
    const auto changes = diar::VoiceChanges::open(models::diarization_files().value());
    for (const auto& [samples, expected] : cases) {
        const auto found = changes->in(samples);
        ASSERT_TRUE(found) << found.error().text;
        ASSERT_EQ(found->size(), expected.size());
        for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(found->at(i) / 16'000.0, expected[i], 0.05);
    }
}

TEST_F(FileVoicesTest, EndsWhenItIsCancelledOrAModelIsBroken) {
    auto models = load();
    auto samples = scene("~0.5 2:1,2 ~9 1:3,4,5 ~9 2:1");
    base::CancelFlag cancel;
    auto stopped = diar::find_voices(models, samples, cancel, [&](float) { cancel.set(); });
    ASSERT_FALSE(diar::find_voices(models, samples, cancel));
    EXPECT_TRUE(diar::find_voices(models, samples, cancel).error().cancelled());
    EXPECT_TRUE(diar::find_voices(models, {})->voices.empty());
    EXPECT_TRUE(diar::find_voices(models, std::vector<float>(200'000))->turns.empty());

    write(data / "models/diarization/segmentation-3.0.onnx", "damaged");
    EXPECT_FALSE(diar::load_models(models::diarization_files().value(), false));
}

// Small models that know synthetic speech, on dialogues with known turns.
TEST_F(FileVoicesTest, TellsTheSpeakersOfDialoguesApart) {
    use_models("espeak-speech");
    auto models = load();
    struct Turn {
        float start, end;
        uint32_t speaker;
    };
    struct Dialogue {
        const char* file;
        uint32_t speakers;
        std::vector<Turn> turns;
    };
    const Dialogue dialogues[] = {
        {"5-dialogue-two.wav",
         2,
         {{0.3, 3.74, 0},
          {4.09, 8.26, 1},
          {8.61, 10.38, 0},
          {10.73, 14.59, 1},
          {14.94, 17.95, 0},
          {18.3, 20.1, 1},
          {20.45, 22.7, 0},
          {23.05, 24.54, 1}}},
        {"6-dialogue-three.wav",
         3,
         {{0.3, 4.41, 0},
          {4.81, 8.17, 1},
          {8.57, 11.42, 2},
          {11.82, 14.72, 0},
          {15.12, 18.57, 2},
          {18.97, 21.76, 1},
          {22.16, 24.28, 0},
          {24.68, 26.82, 2},
          {27.22, 29.24, 1},
          {29.64, 33.02, 0}}},
    };
    for (const Dialogue& dialogue : dialogues) {
        auto found = diar::find_voices(models, read_wav(dialogue.file));
        ASSERT_TRUE(found) << found.error().text;
        auto result = diar::diarize_phrases(found->voices, std::nullopt, 0.3f);
        EXPECT_EQ(result.centroids.size(), dialogue.speakers) << dialogue.file;
        int right = 0, all = 0;
        for (const Turn& turn : dialogue.turns)
            for (float moment = turn.start; moment < turn.end; moment += 0.02f, ++all)
                right += speakers_at(*found, result, moment) == std::vector{turn.speaker};
        EXPECT_GT(right, all * 85 / 100) << dialogue.file << ": " << right << " of " << all;
    }
}
