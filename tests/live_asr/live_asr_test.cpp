#include "live_asr/live_asr.h"

#include <atomic>
#include <mutex>

#include "asr/tiny_speech.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "support/eventually.h"

namespace {

using namespace std::chrono_literals;

// Says how many samples it got; -1 as the first sample fails, -2 goes on until it is called off, -3 throws,
// -4 goes on until it is let go.
struct FakeEngine : asr::AsrEngine {
    explicit FakeEngine(base::CancelFlag let_go) : let_go_(std::move(let_go)) {}
    base::Result<asr::Segments> transcribe_with_progress(std::span<const float> samples,
                                                         const asr::AsrProgress&,
                                                         const base::CancelFlag& cancel,
                                                         asr::Speaker*) override {
        if (samples[0] == -1) return base::fail("не вышло");
        if (samples[0] == -2)
            return cancel.wait_for(2min) ? base::fail_cancelled() : base::fail("не отозвали");
        if (samples[0] == -3) throw std::runtime_error("broken");
        if (samples[0] == -4) let_go_.wait_for(2min);
        return asr::Segments{{std::to_string(samples.size()), 0, 1}};
    }

private:
    const base::CancelFlag let_go_;
};

class Live : public TinySpeech {
protected:
    Live() {
        base::set_log_sink([this](base::LogLevel, std::string_view line) {
            std::lock_guard lock(mutex);
            log += std::string(line) + "\n";
        });
        parts.load = [this](const std::string&, const std::string&,
                            bool accelerate) -> decltype(parts.load({}, {}, {})) {
            ++loads;
            if (accelerate) return base::fail("нет видеокарты");
            return std::make_unique<FakeEngine>(let_go);
        };
    }
    ~Live() override { base::set_log_sink({}); }

    static std::string text(const base::Result<asr::Segments>& words) {
        return words ? (words->empty() ? "" : words->front().text) : words.error().text;
    }
    std::string logged() {
        std::lock_guard lock(mutex);
        return log;
    }
    static void set(const char* key, base::Json value) {
        ASSERT_TRUE(config::change([&](base::Json& document) { config::set(document, key, value); }));
    }

    std::mutex mutex;
    std::string log;
    std::atomic<int> loads = 0;
    base::CancelFlag let_go;
    live_asr::Parts parts;
};

TEST_F(Live, ModelStaysBetweenPhrasesAndFollowsTheSettings) {
    live_asr::LiveAsr live(parts);
    EXPECT_EQ(text(live.transcribe({})), "");
    EXPECT_EQ(live.engine_key(), std::nullopt);

    EXPECT_EQ(text(live.transcribe(std::vector<float>(1600))), "1600");
    EXPECT_EQ(live.real_time_factor(), 0) << "too short to measure";
    EXPECT_EQ(text(live.transcribe(std::vector<float>(1601))), "1601");
    EXPECT_GT(live.real_time_factor(), 0);
    EXPECT_EQ(loads, 1);
    EXPECT_EQ(live.engine_key(), "velmora/gigaam-v4-rnnt-onnx|auto|cpu");

    set("language", "ru");
    set("model.device", "gpu");
    EXPECT_EQ(text(live.transcribe({0})), "1");
    EXPECT_EQ(loads, 3) << "once on the accelerator, once without";
    EXPECT_EQ(live.engine_key(), "velmora/gigaam-v4-rnnt-onnx|ru|dml");
    EXPECT_THAT(logged(),
                testing::HasSubstr("диктовка: DirectML не поднял модель, беру CPU: нет видеокарты"));

    live.unload();
    live.unload();
    EXPECT_EQ(text(live.transcribe({-1})), "не вышло");
    EXPECT_EQ(live.engine_key(), std::nullopt) << "a failure frees the model";
    EXPECT_EQ(text(live.transcribe({-3})), "поток распознавания оборвался");
    EXPECT_EQ(text(live.transcribe({0})), "1") << "the thread lives on";
    const std::string lines = logged(), unloaded = "диктовка: модель выгружена\n";
    EXPECT_EQ(lines.find(unloaded), lines.rfind(unloaded)) << "an empty unload says nothing";
}

TEST_F(Live, UnusedModelGoes) {
    parts.idle = [] { return 50ms; };
    live_asr::LiveAsr live(parts);
    EXPECT_EQ(text(live.transcribe({0})), "1");
    EXPECT_TRUE(eventually([&] { return logged().contains("диктовка: модель выгружена по простою"); }));
    EXPECT_EQ(live.engine_key(), std::nullopt);

    const std::pair<base::Json, int> limits[] = {{10, 30}, {5000, 3600}, {45.9, 45}, {nullptr, 300}};
    for (const auto& [value, seconds] : limits) {
        set("dictation.idle_unload_sec", value);
        EXPECT_EQ(asr_load::idle_limit().count(), seconds) << value;
    }
}

TEST_F(Live, APhraseThatIsGivenUpHoldsNobodyUp) {
    live_asr::LiveAsr live(parts);
    EXPECT_EQ(text(live.transcribe({-2}, {}, 100ms)), "распознавание не уложилось в 0 с");
    ASSERT_TRUE(eventually([&] { return !live.busy(); }));
    auto first = base::Worker<std::string>::start("first", [&] { return text(live.transcribe({-4})); });
    ASSERT_TRUE(first && eventually([&] { return live.busy(); }));
    // Given up before its turn came: never recognised, so the failing sample doesn't free the model.
    EXPECT_EQ(text(live.transcribe({-1}, {}, 100ms)), "распознавание не уложилось в 0 с");
    let_go.set();
    EXPECT_EQ(first->take(), "1");
    EXPECT_EQ(text(live.transcribe({0})), "1");
    EXPECT_EQ(loads, 1);
}

TEST_F(Live, RealModelHearsAPhrase) {
    live_asr::LiveAsr live;
    EXPECT_EQ(text(live.transcribe(sound({{1, 6400}}))), "привет");
}

}  // namespace
