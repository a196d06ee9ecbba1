#include "whisper_onnx/encoder.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <thread>

#include "whisper_onnx/model.h"

namespace {

namespace fs = std::filesystem;

const fs::path kSource = KORVEL_SOURCE;
const fs::path kTiny = kSource / "tests/data/tiny-speech";
const fs::path kGraphs = kTiny / "models/whisper-onnx/onnx-community_whisper-base/onnx";

asr::Session preprocessor(const fs::path& folder = kSource) {
    return std::move(*asr::make_session(folder / "resources/whisper80.onnx"));
}

TEST(Encoder, HearsAShortPhraseWithoutTheRestOfHalfAMinute) {
    auto encoder = whisper_onnx::Encoder::open(kGraphs / "tied_encoder.onnx", false);
    ASSERT_TRUE(encoder) << encoder.error().text;
    ASSERT_TRUE(encoder->takes_any_length());
    const whisper_onnx::Model model({preprocessor(), std::move(*encoder), preprocessor(), preprocessor()});

    const asr::Speaker speaker{.hurry = true};
    auto states_of = [&](float loudness) {
        std::vector<float> phrase(2 * 16000);
        for (size_t i = 0; i < phrase.size(); ++i) phrase[i] = i / 20 % 2 ? loudness : -loudness;
        auto states = model.encode(phrase, whisper_onnx::kLead, &speaker, {});
        EXPECT_TRUE(states) << states.error().text;
        auto values = *states->floats();
        return std::vector<float>(values.begin(), values.end());
    };
    const std::vector<float> whole = states_of(0.1f);
    ASSERT_EQ(whole.size(), 1500u);
    EXPECT_THAT(states_of(0.1f), testing::Pointwise(testing::FloatNear(0.01f), whole));
    const std::vector<float> louder = states_of(0.4f);
    EXPECT_GT(louder[50], whole[50] + 0.1f);
    EXPECT_GT(louder[299], whole[299] + 0.1f) << "silence right after the phrase is its own";
    EXPECT_EQ(louder[300], whole[300]) << "later it is that of the first phrase";
}

// In silence some states of the real models are huge.
TEST(Encoder, HearsSpeechExactlyBesideAHugeState) {
    const auto encoder = whisper_onnx::Encoder::open(kGraphs / "tied_encoder.onnx", false);
    ASSERT_TRUE(encoder) << encoder.error().text;
    std::vector<float> features(80 * 3000, 0.3f);
    features[10 * 3000 + 2 * 700] = 100;
    const auto states = encoder->run(asr::Tensor::view(features, {1, 80, 3000}), {});
    ASSERT_TRUE(states) << states.error().text;
    const std::span<const float> heard = *states->floats();
    EXPECT_NEAR(heard[20] - 20, 0.3, 0.01);
    EXPECT_NEAR(heard[700] - 700, 100, 1);
}

// A call beside a transcribed file would else fall behind on a slow computer.
TEST(Encoder, APhraseHasTheModelToItself) {
    const whisper_onnx::Model model(
        {preprocessor(kTiny),
         std::move(*whisper_onnx::Encoder::open(kGraphs / "encoder_model_int8.onnx", false)),
         std::move(*asr::make_session(kGraphs / "decoder_model_int8.onnx")), preprocessor()});
    const asr::Speaker speaker;
    const std::vector<float> sound(16000);
    const auto states = model.encode(sound, whisper_onnx::kLead, &speaker, {});
    ASSERT_TRUE(states) << states.error().text;
    auto read = [&](bool of_file) {
        whisper_onnx::Memory memory{.of_file = of_file};
        const int64_t start = 0;
        return model.read({&start, 1}, *states, memory, {}).has_value();
    };
    for (const auto& work : {std::function([&] { return read(true); }), std::function([&] {
                                 return model.encode(sound, whisper_onnx::kLead, nullptr, {}).has_value();
                             })}) {
        std::atomic<bool> begun = false, done = false;
        std::thread file;
        {
            const auto turn = model.turn_of(&speaker);
            file = std::thread([&] {
                begun = true;
                done = work();
            });
            while (!begun) std::this_thread::yield();
            for (int i = 0; i < 20; ++i)
                EXPECT_TRUE(read(false) && model.encode(sound, whisper_onnx::kLead, &speaker, {}));
            EXPECT_FALSE(done);
        }
        file.join();
        EXPECT_TRUE(done);
    }
}

}  // namespace
