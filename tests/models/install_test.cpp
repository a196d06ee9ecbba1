#include <semaphore>

#include "config/config.h"
#include "fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {
constexpr const char* kV4 = "velmora/gigaam-v4-rnnt-onnx";
const std::vector<std::string> kV4Files = {"v4_rnnt_e2e_vocab.txt", "v4_rnnt_decoder.onnx",
                                           "v4_rnnt_joint.onnx", "v4_rnnt_encoder.int8.onnx"};
}  // namespace

TEST_F(ModelsTest, InstalledModelIsOnlyChosen) {
    place(folder / "whisper-onnx/onnx-community_whisper-base",
          {"onnx/encoder_model_int8.onnx", "onnx/decoder_model_int8.onnx",
           "onnx/decoder_with_past_model_int8.onnx", "vocab.json", "added_tokens.json", "config.json"});
    place(models::asr_dir(kV4), kV4Files);
    write(data / "config.json", R"({"model": {"custom_models": [7, "a/b"]}})");
    int dropped = 0;
    config::set_hooks({.drop_pipeline = [&] { ++dropped; }});
    for (int i = 0; i < 2; ++i) models::install_model(emit, "onnx-community/whisper-base");
    config::set_hooks({});
    EXPECT_EQ(dropped, 2);
    EXPECT_THAT(server.requests(), IsEmpty());
    EXPECT_THAT(progress(), IsEmpty());
    EXPECT_EQ(events.back().second, base::Json({{"ok", true}, {"repo", "onnx-community/whisper-base"}}));
    EXPECT_EQ(base::parse_json(read(data / "config.json"))->at("model"),
              base::Json({{"asr_model", "onnx-community/whisper-base"},
                          {"custom_models", {7, "a/b", "onnx-community/whisper-base"}}}));

    events.clear();
    models::install_model(emit, kV4);
    EXPECT_THAT(progress(), ElementsAre(276'747'279));
    EXPECT_EQ(base::json_int(events[0].second, "total"), 276'747'279);
}

TEST_F(ModelsTest, FilesAreFetchedByTheRulesOfEachFamily) {
    place(models::asr_dir(kV4), {kV4Files[0], kV4Files[1], kV4Files[2]});
    models::install_model(emit, kV4);
    EXPECT_EQ(events.back().second["error"], "эта сборка не знает, откуда скачать эту модель");
    EXPECT_THAT(server.requests(), IsEmpty());

    give_place(kV4, "ours/v4");
    serve("ours/v4", "v4_rnnt_encoder.int8.onnx", "encoder");
    models::install_model(emit, kV4);
    EXPECT_THAT(progress(), ElementsAre(6'338'182 + 7, 276'747'279));
    EXPECT_THAT(log, ElementsAre(HasSubstr(
                         "загрузка без контрольной суммы: velmora/gigaam-v4-rnnt-onnx/v4_rnnt_encoder")));

    // v3 without a small variant takes the full one.
    events.clear();
    serve("a/gigaam", "v3_e2e_ctc_vocab.txt", "vocab");
    serve("a/gigaam", "v3_e2e_ctc.onnx", "model");
    models::install_model(emit, "a/gigaam");
    EXPECT_THAT(progress(), ElementsAre(5000, 10000, 10000));
}

TEST_F(ModelsTest, WhisperCountsOnlyWhenItIsWhole) {
    const std::string repo = "onnx-community/whisper-x";
    auto error = [&] {
        models::install_model(emit, "whisper-x");
        const std::string text = base::json_string(events.back().second, "error");
        EXPECT_EQ(models::is_model_installed(repo), text.empty());
        return text;
    };
    server.once("/" + repo + "/resolve/main/onnx/encoder_model_int8.onnx", FileServer::answer(401, ""));
    EXPECT_EQ(error(), "на сервере нет такой модели");
    EXPECT_EQ(server.looks, 1) << "without a line each one would take its time";
    for (const char* file : {"onnx/encoder_model_int8.onnx", "onnx/decoder_model_int8.onnx",
                             "onnx/decoder_with_past_model_int8.onnx", "vocab.json"})
        serve(repo, file, file);
    events.clear();
    EXPECT_EQ(error(), "на сервере нет такой модели");  // its settings
    const int64_t whole = 28 + 28 + 38 + 10;            // bytes
    EXPECT_THAT(progress(), ElementsAre(28, 56, 94, whole));
    EXPECT_EQ(base::json_int(events[0].second, "total"), whole);
    serve(repo, "config.json", "{}");
    server.once("/" + repo + "/resolve/main/added_tokens.json", FileServer::answer(403, ""));
    EXPECT_EQ(error(), "сервер ответил ошибкой 403");

    // It does without its added tokens where the vocabulary has them.
    EXPECT_THAT(error(), HasSubstr("служебными токенами"));
    write(models::whisper_dir(repo) / "vocab.json", R"({"<|startoftranscript|>": 1})");
    EXPECT_EQ(error(), "");
}

TEST_F(ModelsTest, NemoFallsBackToFullPrecisionWithItsWeights) {
    const std::string page = "/a/nemo/resolve/main/";
    serve("a/nemo", "encoder-model.onnx", "e");
    serve("a/nemo", "decoder_joint-model.onnx", "d");
    serve("a/nemo", "vocab.txt", "v");
    server.once(page + "encoder-model.onnx.data", FileServer::answer(403, ""));
    models::install_model(emit, "a/nemo");
    EXPECT_FALSE(base::json_bool(events.back().second, "ok"));
    EXPECT_THAT(server.requests(), ElementsAre(page + "encoder-model.int8.onnx", page + "encoder-model.onnx",
                                               page + "encoder-model.onnx.data"));

    // The weights that broke off are taken up again.
    serve("a/nemo", "encoder-model.onnx.data", "w");
    models::install_model(emit, "a/nemo");
    EXPECT_THAT(server.requests(),
                ElementsAre(page + "encoder-model.int8.onnx", page + "encoder-model.onnx.data",
                            page + "decoder_joint-model.onnx", page + "vocab.txt"));
    EXPECT_TRUE(models::is_model_installed("a/nemo"));

    // With the small graphs on offer nothing else is fetched.
    for (const char* file : {"encoder-model.int8.onnx", "decoder_joint-model.int8.onnx", "vocab.txt"})
        serve("a/small", file, "x");
    events.clear();
    models::install_model(emit, "a/small");
    EXPECT_EQ(server.requests().size(), 3u);
    EXPECT_EQ(events.front().second["repo"], "a/small");
    EXPECT_EQ(events.front().second["part"], "") << "none of the components that the page waits for";
    EXPECT_THAT(progress(), ElementsAre(3333, 6666, 10000, 10000));
}

TEST_F(ModelsTest, ComponentsAreInstalledAsFarAsPossible) {
    EXPECT_EQ(models::download_all(emit, models::kSpeechModel | models::kSpeakerModels).error().text,
              "модель разделения по спикерам, модель распознавания речи: на сервере нет такой модели");

    // The speaker models arrive though the speech model doesn't.
    pin("diarization/segmentation-3.0.onnx", "s");
    server.put(
        "/onnx-community/pyannote-segmentation-3.0/resolve/733a93b6473d019a773298e08cefa686894b1854/onnx/"
        "model.onnx",
        "s");
    for (const auto& row : models::build_pins().manifest)
        if (row.repository.empty()) server.put(row.file.substr(server.host.size()), "e");
    auto result = models::download_all(emit, models::kSpeechModel | models::kSpeakerModels);
    EXPECT_EQ(result.error().text, "модель распознавания речи: на сервере нет такой модели");
    EXPECT_EQ(events.back(), (std::pair<std::string, base::Json>(
                                 "models:done", {{"ok", false}, {"error", result.error().text}})));
    EXPECT_TRUE(models::diarization_files());

    events.clear();
    EXPECT_TRUE(models::download_all(emit, models::kSpeakerModels));
    EXPECT_THAT(events, ElementsAre(testing::Pair("models:done", base::Json({{"ok", true}}))));
}

TEST_F(ModelsTest, OwnSegmentationModelIsTakenButAFetchedOneIsChecked) {
    const auto file = folder / "diarization/segmentation-3.0.onnx";
    write(file, "another export");
    EXPECT_TRUE(models::verify_model_file(file));

    pin("diarization/segmentation-3.0.onnx", "s");
    server.put("/s", "s");
    ASSERT_TRUE(models::download_verified(server.host + "/s", file, base::sha256_hex("s")));
    write(file, "damaged");
    EXPECT_FALSE(models::verify_model_file(file));
}

TEST_F(ModelsTest, NoNetworkIsToldOnce) {
    models::set_build_pins(models::default_pins("http://127.0.0.1:1", "http://127.0.0.1:1"));
    EXPECT_EQ(models::download_all(emit, models::kSpeechModel | models::kSpeakerModels).error().text,
              "нет интернета или сервер недоступен — проверьте подключение");
    EXPECT_EQ(events.back().second["offline"], true) << "the page then waits for the line";
}

TEST_F(ModelsTest, OnlyAnInactiveModelMayGo) {
    write(data / "config.json", R"({"model": {"asr_model": "a/b_c"}})");
    place(models::asr_dir("a/b_c"), {"vocab.txt"});
    place(models::asr_dir("a/other"), {"vocab.txt"});
    EXPECT_EQ(models::delete_model("a/b_c").error().text, "модель активна — сначала выберите другую");
    EXPECT_EQ(models::delete_model("a_b/c").error().text, "модель активна — сначала выберите другую");
    EXPECT_EQ(models::delete_model("a/none").error().text, "модель не скачана");
    EXPECT_EQ(models::delete_model("a/../b").error().text, *models::valid_repo_id("a/../b"));
    EXPECT_TRUE(models::delete_model("a/other"));
    EXPECT_THAT(files_in(folder / "asr"), ElementsAre("a_b_c"));
}

TEST_F(ModelsTest, OneInstallationAtATime) {
    std::binary_semaphore ended{0};
    models::on_installation_end([&] { ended.release(); });
    EXPECT_FALSE(models::download_model(emit, "no-such"));
    ASSERT_TRUE(models::claim_installation());
    EXPECT_EQ(models::download_model(emit, "a/b").error().text, "другая модель уже скачивается");
    EXPECT_EQ(models::download_models(emit).error().text, "другая модель уже скачивается");
    models::end_installation();
    ended.acquire();
    EXPECT_TRUE(models::download_model(emit, "a/b"));
    EXPECT_TRUE(ended.try_acquire_for(std::chrono::seconds(60)));
    models::on_installation_end({});
    EXPECT_FALSE(models::installation_runs());
    EXPECT_EQ(events.back().first, "models:done");
}
