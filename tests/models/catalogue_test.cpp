#include "fixture.h"
#include "platform/machine.h"

using testing::Optional;

TEST_F(ModelsTest, FileSetsAndTheChoiceOfPrecision) {
    struct Case {
        const char* repo;
        const char* folder;
        std::vector<std::string> files;
        bool installed;
    };
    const std::vector<Case> cases = {
        {"velmora/gigaam-v4-rnnt-onnx",
         "asr/velmora_gigaam-v4-rnnt-onnx",
         {"v4_rnnt_encoder.int8.onnx", "v4_rnnt_decoder.onnx", "v4_rnnt_joint.onnx", "v4_rnnt_e2e_vocab.txt"},
         true},
        {"a/GigaAM-RNNT",
         "asr/a_GigaAM-RNNT",
         {"v4_rnnt_encoder.onnx", "v4_rnnt_decoder.onnx", "v4_rnnt_joint.onnx", "v4_rnnt_e2e_vocab.txt"},
         false},
        {"dornvik/gigaam-v3-onnx",
         "asr/dornvik_gigaam-v3-onnx",
         {"v3_e2e_ctc.onnx", "v3_e2e_ctc_vocab.txt"},
         true},
        {"a/gigaam", "asr/a_gigaam", {"v3_e2e_ctc.onnx", "v3_e2e_ctc.int8.onnx"}, false},
        {"a/mixed",
         "asr/a_mixed",
         {"encoder-model.int8.onnx", "decoder_joint-model.onnx", "vocab.txt"},
         false},
        {"a/full", "asr/a_full", {"encoder-model.onnx", "decoder_joint-model.onnx", "vocab.txt"}, true},
        {"whisper-base",
         "whisper-onnx/onnx-community_whisper-base",
         {"onnx/encoder_model_int8.onnx", "onnx/decoder_model.onnx", "onnx/decoder_with_past_model.onnx",
          "vocab.json", "added_tokens.json", "config.json"},
         true},
        {"a/whisper-no-settings",
         "whisper-onnx/a_whisper-no-settings",
         {"onnx/encoder_model.onnx", "onnx/decoder_model.onnx", "onnx/decoder_with_past_model.onnx",
          "vocab.json", "added_tokens.json"},
         false},
        {"a/Whisper-x",
         "whisper-onnx/a_Whisper-x",
         {"onnx/encoder_model_fp16.onnx", "onnx/decoder_model.onnx", "onnx/decoder_with_past_model.onnx",
          "vocab.json", "added_tokens.json", "config.json"},
         false},
    };
    for (const auto& test : cases) {
        EXPECT_FALSE(models::is_model_installed(test.repo)) << test.repo;
        place(folder / test.folder, test.files);
        EXPECT_EQ(models::is_model_installed(test.repo), test.installed) << test.repo;
    }
    place(folder / "asr/dornvik_gigaam-v3-onnx", {"v3_e2e_ctc.int8.onnx"});
    EXPECT_EQ(models::gigaam_v3_files(models::asr_dir("dornvik/gigaam-v3-onnx"))->model.filename(),
              "v3_e2e_ctc.int8.onnx");
}

TEST_F(ModelsTest, ParakeetIsAlsoFoundInTheSharedCache) {
    auto cache = home / ".cache/huggingface/hub/models--dornvik--parakeet-tdt-0.6b-v3-onnx/snapshots/1a";
    place(cache, {"encoder-model.int8.onnx", "decoder_joint-model.int8.onnx", "vocab.txt"});
    EXPECT_EQ(models::nemo_files("dornvik/parakeet-tdt-0.6b-v3-onnx")->folder, cache);
    EXPECT_FALSE(models::nemo_files("dornvik/parakeet-tdt-0.6b-v2-onnx"));
}

TEST_F(ModelsTest, ActiveModel) {
    // One that is neither here nor has a place is never the one in use, even when it was chosen.
    const std::string recommended =
        models::recommended_model(platform::logical_cores(), platform::total_memory());
    EXPECT_EQ(models::active_asr_repo(), recommended);
    write(data / "config.json", R"({"model": {"asr_model": "velmora/gigaam-v4-rnnt-onnx"}})");
    EXPECT_EQ(models::active_asr_repo(), recommended);
    write(data / "config.json", "{}");
    give_place("velmora/gigaam-v4-rnnt-onnx", "ours/v4");
    EXPECT_EQ(models::active_asr_repo(), "velmora/gigaam-v4-rnnt-onnx");
    place(folder / "asr/dornvik_gigaam-v3-onnx", {"v3_e2e_ctc.onnx", "v3_e2e_ctc_vocab.txt"});
    for (const char* unset : {R"("")", R"("nemo-parakeet-tdt-0.6b-v3")", "7"}) {
        write(data / "config.json", fmt::format(R"({{"model": {{"asr_model": {}}}}})", unset));
        EXPECT_EQ(models::active_asr_repo(), "dornvik/gigaam-v3-onnx") << unset;
    }
    write(data / "config.json", R"({"model": {"asr_model": " a/b "}})");
    EXPECT_EQ(models::active_asr_repo(), " a/b ");
    EXPECT_EQ(models::components_status() & (models::kSpeechModel | models::kSpeakerModels), 0u);
}

TEST_F(ModelsTest, RecommendedIsTheBestThatKeepsUpWithLiveSpeech) {
    constexpr uint64_t kPlenty = 16'000'000'000;
    constexpr const char *large = "whisper-large-v3-turbo", *small = "whisper-small", *base = "whisper-base";
    struct Case {
        int cores;
        models::PhraseTimes measured;
        const char* best;
    };
    for (const Case& test : std::vector<Case>{{1, {}, base},
                                              {2, {}, base},
                                              {4, {}, small},
                                              {8, {}, small},
                                              {32, {}, large},
                                              // What was measured decides, also about the others.
                                              {8, {{large, 1.5}}, large},
                                              {32, {{large, 4}}, small},
                                              {32, {{large, 15}}, base},
                                              {8, {{small, 0.3}}, large},
                                              {8, {{small, 3}}, base},
                                              {8, {{large, 15}, {small, 1.5}}, small},
                                              {8, {{"own/model", 9}}, small}})
        EXPECT_EQ(models::recommended_model(test.cores, kPlenty, test.measured), test.best)
            << test.cores << " cores, " << test.measured.size() << " measured";
    EXPECT_EQ(models::recommended_model(32, 4'000'000'000), small) << "it fits beside other programs";
    EXPECT_EQ(models::recommended_model(32, 500'000'000), base) << "the smallest, when none fits";
    give_place("velmora/gigaam-v4-rnnt-onnx", "ours/v4");
    EXPECT_EQ(models::recommended_model(1, kPlenty), "velmora/gigaam-v4-rnnt-onnx");
}

TEST(Models, IdsFromThePage) {
    constexpr const char* unsafe = "нужен безопасный id вида org/repo (или имя whisper-*)";
    constexpr const char* wrong = "некорректный идентификатор модели";
    for (const char* good : {"a/b", "whisper-base", "Org.1/name_2-x"})
        EXPECT_FALSE(models::valid_repo_id(good)) << good;
    for (const char* bad :
         {"gigaam-v3-onnx", "a/b/whisper", "a/../b", "a/..", "a//b", "а/b", "a/b c", "a\\b/c"})
        EXPECT_THAT(models::valid_repo_id(bad), Optional(std::string(unsafe))) << bad;
    for (const std::string& bad : {std::string(), std::string(" a/b"), "a/" + std::string(199, 'b')})
        EXPECT_THAT(models::valid_repo_id(bad), Optional(std::string(wrong))) << bad;
    EXPECT_EQ(models::sanitize_repo_dir("a/b c\\модель"), "a_b_c_модель");
    EXPECT_EQ(models::sanitize_repo_dir(".."), "_..");
    EXPECT_EQ(models::sanitize_repo_dir(""), "_");
}
