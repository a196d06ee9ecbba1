#include "bench/bench.h"

#include <mutex>
#include <thread>

#include "asr/tiny_speech.h"
#include "config/config.h"

namespace {

class Bench : public TinySpeech {
protected:
    static void set(const char* key, base::Json value) {
        ASSERT_TRUE(config::change([&](base::Json& document) { config::set(document, key, value); }));
    }

    // Runs to the end; on_event may cancel.
    std::vector<std::pair<std::string, base::Json>> run(
        std::vector<std::string> repos, std::function<void(const std::string&)> on_event = {}) {
        std::mutex mutex;
        std::vector<std::pair<std::string, base::Json>> events;
        EXPECT_TRUE(bench::bench_run(std::move(repos), [&](std::string name, base::Json payload) {
            std::lock_guard lock(mutex);
            events.emplace_back(name, payload);
            if (on_event) on_event(name);
            EXPECT_FALSE(bench::bench_run({}, {})) << "one at a time";
        }));
        while (bench::bench_status()["running"]) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return events;
    }
};

TEST_F(Bench, CatalogueShowsBuiltInOwnAndActiveModels) {
    auto list = [] {
        std::string text;
        for (const bench::ModelRow& row : bench::model_catalog())
            text +=
                fmt::format("{}{}{}{} {} {}\n", row.recommended ? "!" : "", row.active ? "*" : "",
                            row.downloaded ? "+" : "", row.label.ends_with("(своя)") ? row.label : row.repo,
                            row.vendor, row.size_mb);
        return text;
    };
    EXPECT_EQ(list(),
              "+dornvik/parakeet-tdt-0.6b-v3-onnx nvidia 600\n"
              "!*+velmora/gigaam-v4-rnnt-onnx sber 276\n"
              "+dornvik/gigaam-v3-onnx sber 225\n"
              "whisper-large-v3-turbo openai 1400\n"
              "whisper-small openai 470\n"
              "+whisper-base openai 145\n");
    const base::Json small = bench::row_json(bench::model_catalog()[4]);
    EXPECT_EQ(base::Json({small["name"], small["praise"], small["speed"]}),
              base::Json({"Whisper small", "Для диктовки и созвонов", 2}));
    EXPECT_EQ(bench::model_catalog()[3].praise, "Лучший английский");

    std::filesystem::remove_all(data / "models");  // those without a place are then left out
    set("model.custom_models",
        {"whisper-base", "user/MyWhisper-small", 5, "user/GigaAM-Test", "user/GigaAM-Test"});
    set("model.asr_model", "other/model");
    set("model.bench",
        {{"version", 4},
         {"hardware", bench::hardware_id()},
         {"rows", base::Json::array({{{"repo", "whisper-large-v3-turbo"}, {"phrase", 4.2}}})}});
    EXPECT_EQ(list(),
              "whisper-large-v3-turbo openai 1400\n"
              "!whisper-small openai 470\n"
              "whisper-base openai 145\n"
              "user/MyWhisper-small (своя) openai 0\n"
              "user/GigaAM-Test (своя)  0\n"
              "*other/model (своя)  0\n");
    // Without GigaAM a Russian reader still learns which one is his.
    const std::vector<bench::ModelRow> whispers = bench::model_catalog();
    EXPECT_EQ(whispers[0].praise, "Лучший русский");
    EXPECT_THAT(whispers[0].label, testing::HasSubstr("лучшее качество для русского"));
    EXPECT_EQ(whispers[1].praise, "Русский и ещё 98 языков") << "the recommended one";
}

TEST_F(Bench, MeasuresEachModelAndKeepsTheResults) {
    auto events = run({"dornvik/gigaam-v3-onnx", "me/missing"});
    ASSERT_EQ(events.size(), 5u);
    EXPECT_EQ(
        events[0].second,
        base::Json::parse(R"({"repo":"dornvik/gigaam-v3-onnx","label":"GigaAM v3","index":0,"total":2})"));
    const base::Json& good = events[1].second;
    EXPECT_EQ(good["error"], "");
    EXPECT_NEAR(good["x"].get<double>() * good["seconds"].get<double>(), 30, 1e-6);
    EXPECT_GT(good["phrase"], 0);
    EXPECT_EQ(
        events[3].second,
        base::Json::parse(
            R"({"repo":"me/missing","label":"me/missing","seconds":0.0,"x":0.0,"phrase":0.0,"device":"процессор",
                                    "error":"ASR-модель не найдена — скачайте её в настройках"})"));
    EXPECT_EQ(events[4].first, "bench:done");
    EXPECT_EQ(events[4].second["cancelled"], false);

    const base::Json saved = bench::bench_status()["saved"];
    EXPECT_EQ(saved["rows"].size(), 2u);
    EXPECT_EQ(saved["device"], "процессор");
    set("model.bench.hardware", "another machine");
    EXPECT_TRUE(bench::bench_status()["saved"].is_null());
}

TEST_F(Bench, CancelEndsTheModelInWorkAndTheRest) {
    run({"whisper-base"});
    const base::Json before = bench::bench_status()["saved"]["rows"][0];
    int started = 0;
    auto events =
        run({"dornvik/gigaam-v3-onnx", "whisper-base", "whisper-base"}, [&](const std::string& name) {
            if (name == "bench:progress" && ++started == 2) bench::bench_cancel();
        });
    ASSERT_EQ(events.size(), 5u);
    EXPECT_EQ(events[3].second["error"], "задача отменена");
    EXPECT_EQ(events[4].second["cancelled"], true);
    const base::Json saved = bench::bench_status()["saved"]["rows"];
    ASSERT_EQ(saved.size(), 2u);
    EXPECT_EQ(saved[0]["repo"], "dornvik/gigaam-v3-onnx");
    EXPECT_EQ(saved[1], before) << "what it hadn't come to";
}

}  // namespace
