#include "dictation/dictation.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cmath>
#include <numbers>

#include "config/config.h"
#include "dictation/level_meter.h"
#include "record_files/record_files.h"
#include "support/eventually.h"
#include "support/manual_clock.h"
#include "support/stand_in_voice.h"
#include "support/temp_home.h"

namespace {

using namespace std::chrono_literals;
using base::Json;
using testing::ElementsAre, testing::IsEmpty;
using Texts = std::vector<std::string>;

// A word is a square wave of its own loudness. The first is too soft to count as speech.
const std::map<std::string, float> kWords{{"ну", 0.00002f}, {"раз", 0.1f},     {"два", 0.2f},
                                          {"три", 0.3f},    {"запятая", 0.4f}, {"точка", 0.5f},
                                          {"Вот.", 0.6f},   {"абзац", 0.7f},   {"120", 0.8f}};

// Dictations whose sound, time, recogniser and desktop the test makes itself.
class Dictating : public TempHome {
protected:
    Dictating() {
        set("dictation.enabled", true);
        set("dictation.mode", "hold");
        set("sounds.enabled", false);
    }
    ~Dictating() override { recogniser_waits = false; }

    static void set(const char* key, Json value) {
        ASSERT_TRUE(config::change([&](Json& settings) { config::set(settings, key, value); }));
    }

    void press() {
        size_t before = states().size();
        dictation.on_hotkey(true);
        ASSERT_TRUE(eventually([&] { return states().size() > before; }));
    }
    void hear(double seconds, float loudness = 0) {
        std::vector<float> block(audio_in::kBlockFrames, loudness);
        for (size_t i = 0; i < block.size(); i += 2) block[i] = -loudness;
        std::lock_guard lock(mutex);
        for (int i = 0; i < seconds / 0.032 && sink; ++i) sink(block);
    }
    void say(const std::string& word, double pause = 1) {
        hear(0.5, kWords.at(word));
        hear(pause);
    }
    // Lets the key go, and gives the last state.
    Json finish() {
        dictation.on_hotkey(false);
        EXPECT_TRUE(eventually([&] { return !dictation.running(); }));
        return states().back();
    }
    // Comes back when the keys so far have taken effect.
    bool listens() {
        set("dictation.enabled", false);
        bool joined = dictation.start_in_app().has_value();
        set("dictation.enabled", true);
        return joined;
    }

    template <class T>
    T read(const T& value) {
        std::lock_guard lock(mutex);
        return value;
    }
    std::vector<Json> states() { return read(events)["dictation:state"]; }
    std::vector<Json> records() { return read(events)["history:added"]; }

    struct Microphone : audio_in::Capture {
        explicit Microphone(Dictating& own) : scene(own) {}
        audio_in::Instant started() const override { return {}; }
        double seconds_unplugged() const override { return scene.unplugged; }
        base::Result<> stop_and_join() override {
            std::lock_guard lock(scene.mutex);
            scene.sink = nullptr;
            return {};
        }
        Dictating& scene;
    };

    base::Result<asr::Segments> recognise(const std::vector<float>& samples) {
        ++requests;
        eventually([&] { return !recogniser_waits; });
        if (failures > 0 && failures-- > 0) return base::fail("модель не скачана");
        asr::Segments words;
        for (size_t i = 0; i < samples.size(); ++i)
            for (const auto& [word, loudness] : kWords)
                if (std::abs(samples[i]) == loudness && (i == 0 || std::abs(samples[i - 1]) != loudness))
                    words.emplace_back().text = word;
        if (words.size() > most_words) words.resize(1);
        return words;
    }

    dictation::Services services() {
        auto note = [this](Texts& list, std::string_view text) {
            std::lock_guard lock(mutex);
            list.emplace_back(text);
        };
        return {
            .emit =
                [this](std::string event, Json payload) {
                    std::lock_guard lock(mutex);
                    if (event != "dictation:level") events[event].push_back(std::move(payload));
                },
            .recogniser = {.recognise = [this](std::vector<float> samples,
                                               auto) { return recognise(samples); },
                           .installed = [this] { return !no_model; },
                           .busy = [] { return false; },
                           .real_time_factor = [this] { return factor.load(); },
                           .loaded = [] { return "model"; },
                           .unload = [] {}},
            .open_sound = [this](const auto&, auto take) -> base::Result<audio_in::CaptureHandle> {
                if (no_microphone) return base::fail("микрофон не открылся");
                std::lock_guard lock(mutex);
                sink = std::move(take);
                return std::make_unique<Microphone>(*this);
            },
            .front_target =
                [this] {
                    auto front = target;
                    if (front) front->window = window;
                    return front;
                },
            .insert = [=, this](std::string_view text, const auto&) -> base::Result<> {
                if (focus_gone) return base::fail("фокус ушёл в другое окно");
                if (next_is_held) return base::fail("программа не приняла текст");
                note(inserted, text);
                return {};
            },
            .must_wait = [this] { return keys_in_the_way.load(); },
            .next_is_held = [this] { return next_is_held.load(); },
            .copy = [=, this](std::string_view text) -> base::Result<> {
                note(copied, text);
                return {};
            },
            .notify = [=, this](const auto&, const std::string& text) { note(notices, text); },
            .keep_screen_on =
                [this] {
                    ++screen_holds;
                    return std::make_shared<int>();
                },
            .on_main = [](auto) {},
            .clock = &clock,
        };
    }

    StandInVoice voice;
    ManualClock clock;
    std::atomic<bool> recogniser_waits = false, no_microphone = false, no_model = false, focus_gone = false,
                      keys_in_the_way = false, next_is_held = false;
    std::atomic<int> requests = 0, failures = 0, screen_holds = 0, window = 1;
    std::atomic<size_t> most_words = 100;  // of more it forgets all but the first
    std::atomic<float> factor = 0.1f;
    std::atomic<double> unplugged = 0;
    base::Result<inject::Target> target = inject::Target{.pid = 7, .name = "Редактор", .id = "editor"};
    std::recursive_mutex mutex;
    audio_in::CaptureSink sink;
    std::map<std::string, std::vector<Json>> events;
    Texts inserted, copied, notices;
    dictation::Dictation dictation{services()};
};

TEST_F(Dictating, TheModeTellsWhatTheKeysReleaseDoes) {
    struct Case {
        const char* mode;
        std::chrono::milliseconds held;
        bool latches;
    };
    for (Case one : {Case{"hybrid", 349ms, true},
                     {"hybrid", 350ms, false},
                     {"Hold", 10ms, true},
                     {"hold", 10ms, false},
                     {"toggle", 5000ms, true}}) {
        SCOPED_TRACE(fmt::format("{} {}", one.mode, one.held.count()));
        set("dictation.mode", one.mode);
        press();
        dictation.on_hotkey(true);  // while it is held
        clock.advance(one.held);
        dictation.on_hotkey(false);
        EXPECT_EQ(listens(), one.latches);
        if (one.latches) dictation.on_hotkey(true);
        EXPECT_EQ(finish()["note"], "Ничего не услышал");
    }
    EXPECT_EQ(requests, 0);
    EXPECT_THAT(records(), IsEmpty());
    for (const Json& state : states()) EXPECT_NE(state["phase"], "thinking");
}

TEST_F(Dictating, DeliversFromTheFirstSoftSoundToTheLastWordThatWaited) {
    for (float speed : {0.1f, 9.0f}) {  // heard anew as a whole; too slow for that
        factor = speed;
        recogniser_waits = true;
        requests = 0;
        press();
        hear(1);
        hear(0.1, kWords.at("ну"));
        say("раз");
        ASSERT_TRUE(eventually([&] { return requests == 1; }));
        say("запятая");
        say("два");
        say("точка");
        say("три", 0);
        dictation.stop();
        EXPECT_FALSE(listens());
        recogniser_waits = false;
        EXPECT_EQ(finish(), (Json{{"phase", "done"},
                                  {"text", "Ну раз, два. Три"},
                                  {"interim", ""},
                                  {"note", ""},
                                  {"app", "Редактор"},
                                  {"for_page", false}}));
        EXPECT_EQ(requests, speed < 1 ? 2 : 5);
    }
    EXPECT_EQ(inserted, Texts(2, "Ну раз, два. Три"));
    EXPECT_EQ(copied, inserted);
    Json record = record_files::load_transcript(records().at(0)["key"].get<std::string>()).value();
    EXPECT_EQ(record["target_exe"], "editor");
    EXPECT_EQ(record["words"], 4);
    EXPECT_NEAR(record["duration_sec"].get<double>(), 5 * 0.512 + 4 * 0.576, 0.2);
    EXPECT_EQ(record["wpm"], std::lround(240 / record["duration_sec"].get<double>()));
    EXPECT_EQ(record["inserted"], true);
}

TEST_F(Dictating, TheLastPassTakesNoSentenceBack) {
    most_words = 2;
    press();
    for (const char* word : {"раз", "два"}) say(word);
    ASSERT_TRUE(eventually([&] { return states().back()["text"] == "Раз два"; }));
    say("три", 0);  // not heard yet when the key goes up
    EXPECT_EQ(finish()["text"], "Раз два три");
}

TEST_F(Dictating, TheNextOneRecordsAtOnceAndComesSecond) {
    recogniser_waits = true;
    for (const char* word : {"раз", "два"}) {
        dictation.on_hotkey(true);
        ASSERT_TRUE(listens());
        say(word, 0);
        dictation.on_hotkey(false);
    }
    next_is_held = true;
    recogniser_waits = false;
    ASSERT_TRUE(eventually([&] { return !read(copied).empty(); }));
    next_is_held = false;
    finish();
    EXPECT_THAT(inserted, ElementsAre("Раз", "Два"));
    EXPECT_NE(records().at(0)["key"], records().at(1)["key"]);
}

TEST_F(Dictating, LiveInsertionTypesEachPhraseOnce) {
    set("dictation.live_insert", true);
    press();
    failures = 1;  // a phrase gets a second try
    say("Вот.");
    ASSERT_TRUE(eventually([&] { return !read(inserted).empty(); }));
    say("запятая");
    say("два", 0);
    EXPECT_EQ(finish()["phase"], "done");
    EXPECT_THAT(inserted, ElementsAre("Вот.", ",", " два"));
    EXPECT_THAT(copied, ElementsAre("Вот, два"));
}

TEST_F(Dictating, AMarkSaidAfterAPauseTakesThePlaceOfTheModels) {
    factor = 100;  // too slow to hear the whole: the phrases have to do
    press();
    for (const char* word : {"Вот.", "запятая", "Вот.", "точка"}) say(word);
    EXPECT_EQ(finish()["text"], "Вот, Вот.");
}

TEST_F(Dictating, MarksSaidAloneArriveAndAreNotKept) {
    for (const char* word : {"абзац", "точка"}) {
        press();
        say(word, 0);
        EXPECT_EQ(finish()["note"], "");
    }
    EXPECT_THAT(inserted, ElementsAre("\n\n", "."));
    focus_gone = true;
    press();
    say("точка", 0);
    EXPECT_EQ(finish()["note"], "Не вставилось: фокус ушёл в другое окно");
    focus_gone = false;
    EXPECT_THAT(copied, IsEmpty());
    EXPECT_THAT(records(), IsEmpty());
    press();
    say("120", 0);
    finish();
    EXPECT_THAT(copied, ElementsAre("120"));
}

TEST_F(Dictating, LiveInsertionWaitsForTheKeysAndForAUserWhoIsElsewhere) {
    set("dictation.live_insert", true);
    for (bool elsewhere : {false, true}) {
        keys_in_the_way = !elsewhere;
        press();
        if (elsewhere) window = 2;
        say("Вот.");
        ASSERT_TRUE(eventually([&] { return states().back()["text"] == "Вот."; }));
        EXPECT_THAT(read(inserted), IsEmpty());
        window = 1;
        say("запятая", 0);
        EXPECT_EQ(finish()["phase"], "done");
        EXPECT_THAT(std::exchange(inserted, {}), ElementsAre("Вот,"));
    }
}

TEST_F(Dictating, TextThatDidNotArriveIsSaidSoAndKept) {
    set("dictation.clipboard", false);
    focus_gone = true;
    for (std::string note : {"Не вставилось: фокус ушёл в другое окно. Текст в Истории",
                             "Не нашёл активное окно. Текст в Истории"}) {
        for (bool live : {false, true}) {
            set("dictation.live_insert", live);
            press();
            say("раз");
            Json state = finish();
            EXPECT_EQ(state["phase"], "failed");
            EXPECT_EQ(state["note"], note);
            EXPECT_EQ(notices.back(), note);
            EXPECT_EQ(records().back()["inserted"], false);
        }
        target = base::fail("Не нашёл активное окно");
    }
    EXPECT_THAT(copied, IsEmpty());
    set("dictation.keep_history", false);
    press();
    say("два");
    EXPECT_EQ(finish()["note"], "Не нашёл активное окно. Текст в буфере обмена");
    EXPECT_EQ(records().size(), 4u);
    EXPECT_THAT(copied, ElementsAre("Два"));
}

TEST_F(Dictating, AFailedStartOrRecognitionShowsAndLeavesNothingStuck) {
    no_microphone = true;
    press();
    EXPECT_EQ(finish()["note"], "микрофон не открылся");
    EXPECT_EQ(dictation.status()["orb"], "failed");
    EXPECT_EQ(dictation.start_in_app().error().text, "микрофон не открылся");
    no_microphone = false;
    no_model = true;
    press();
    EXPECT_THAT(finish()["note"], testing::HasSubstr("не скачана"));
    no_model = false;
    failures = 100;
    press();
    say("раз");
    EXPECT_EQ(finish()["note"], "Не распозналось: модель не скачана");
    failures = 0;
    factor = 100;  // too slow to hear the whole
    press();
    say("раз");
    ASSERT_TRUE(eventually([&] { return states().back()["text"] == "Раз"; }));
    failures = 2;
    say("два");
    EXPECT_EQ(finish()["note"], "Распозналось не всё: модель не скачана");
    EXPECT_THAT(inserted, ElementsAre("Раз"));
}

TEST_F(Dictating, OurOwnPageSeesGuessesAndIsTheOnlyOneToGetTheText) {
    set("dictation.live_insert", true);
    for (bool is_known : {true, false}) {  // not every desktop tells who is in front
        target = is_known ? base::Result<inject::Target>(inject::Target{.pid = getpid()}) : base::fail("");
        ASSERT_TRUE(dictation.start_in_app());
        hear(0.75, kWords.at("три"));
        ASSERT_TRUE(eventually([&] { return states().back()["interim"] == "Три"; }));
        dictation.on_hotkey(true);
        dictation.stop();
        EXPECT_EQ(finish()["text"], "Три");
        EXPECT_EQ(states().back()["for_page"], true);
    }
    EXPECT_TRUE(inserted.empty() && copied.empty() && records().empty());
}

TEST_F(Dictating, TheKeyInAnotherProgramMeansThatProgram) {
    ASSERT_TRUE(dictation.start_in_app());
    say("раз");
    dictation.on_hotkey(true);
    auto is_for_program = [](const Json& state) { return state["for_page"] == false; };
    ASSERT_TRUE(eventually([&] { return std::ranges::any_of(states(), is_for_program); }));
    dictation.page_closed();
    EXPECT_TRUE(listens());
    say("два");
    finish();
    EXPECT_THAT(inserted, ElementsAre("Два"));
}

TEST_F(Dictating, EndsByItselfAtItsLimitsAndTheNextPressStartsAnew) {
    set("dictation.idle_stop_sec", 1);  // is at least 30
    for (double longest : {0, 5}) {
        set("dictation.max_sec", longest);
        press();
        say("раз", longest > 0 ? 2 : 29);
        say("два", longest > 0 ? 3 : 31);
        say("три");
        ASSERT_TRUE(eventually([&] { return !dictation.running(); }));
    }
    EXPECT_EQ(inserted, Texts(2, "Раз два"));
    EXPECT_EQ(screen_holds, 1) << "only the long one lasts until a screen would lock itself";
}

TEST_F(Dictating, WithoutAnyMicrophoneLeftItEndsAndDeliversWhatWasSaid) {
    press();
    say("раз");
    unplugged = 5;
    hear(0.1);
    ASSERT_TRUE(eventually([&] { return !dictation.running(); }));
    EXPECT_EQ(inserted, Texts{"Раз"});
}

TEST(LevelMeter, AVoiceLiftsItsBandsAndSilenceNone) {
    dictation::LevelMeter meter;
    auto play = [&](float loudness) {
        std::vector<Json> reports;
        std::vector<float> block(512);
        for (size_t i = 0; i < block.size(); ++i)
            block[i] =
                loudness * std::sin(2 * std::numbers::pi_v<float> * static_cast<float>(i) / 16);  // 1 kHz
        block[0] = NAN;
        for (int i = 0; i < 60; ++i)
            if (auto report = meter.push_block(block)) reports.push_back(*report);
        EXPECT_EQ(reports.size(), 20u);
        return reports.back();
    };
    EXPECT_EQ(play(0), (Json{{"level", 0}, {"wave", std::vector(48, 0)}, {"bands", std::vector(24, 0)}}));
    Json loud = play(0.3f);
    EXPECT_NEAR(loud["level"].get<double>(), 0.3, 0.001);
    EXPECT_EQ(loud["wave"][0], 0.3);
    for (size_t band = 0; band < 24; ++band) EXPECT_EQ(loud["bands"][band], band == 13 ? 1 : 0) << band;
}

}  // namespace
