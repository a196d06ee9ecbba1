#include "whisper_onnx/encoder.h"

#include <gmock/gmock.h>

#include "whisper_onnx/model.h"

namespace {

namespace fs = std::filesystem;

TEST(Encoder, HearsAShortPhraseWithoutTheRestOfHalfAMinute) {
    const fs::path source = KORVEL_SOURCE;
    auto preprocessor = [&] { return std::move(*asr::make_session(source / "resources/whisper80.onnx")); };
    auto encoder = whisper_onnx::Encoder::open(
        source /
            "tests/data/tiny-speech/models/whisper-onnx/onnx-community_whisper-base/onnx/tied_encoder.onnx",
        false);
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
    EXPECT_THAT(states_of(0.1f), testing::Pointwise(testing::FloatNear(0.001f), whole));
    const std::vector<float> louder = states_of(0.4f);
    EXPECT_GT(louder[50], whole[50] + 0.1f);
    EXPECT_GT(louder[299], whole[299] + 0.1f) << "silence right after the phrase is its own";
    EXPECT_EQ(louder[300], whole[300]) << "later it is that of the first phrase";
}

}  // namespace
