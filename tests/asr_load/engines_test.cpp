#include <fmt/format.h>

#include "asr/asr.h"
#include "asr/tiny_speech.h"
#include "asr_load/asr_load.h"
#include "base/hash.h"
#include "models/models.h"
#include "whisper_onnx/credits.h"
#include "whisper_onnx/sentences.h"

namespace {

constexpr const char* kCtc = "dornvik/gigaam-v3-onnx";
constexpr const char* kRnnt = "velmora/gigaam-v4-rnnt-onnx";
constexpr const char* kTdt = "dornvik/parakeet-tdt-0.6b-v3-onnx";
constexpr const char* kWhisper = "whisper-base";

class Engines : public TinySpeech {
protected:
    static std::string say(const asr::Segments& words) {
        std::string text;
        for (const asr::AsrSegment& word : words)
            text +=
                fmt::format("{}{} {:.2f}-{:.2f}", text.empty() ? "" : ", ", word.text, word.start, word.end);
        return text;
    }
    static std::string recognise(const char* repo, const std::vector<float>& samples,
                                 const char* language = "auto") {
        auto engine = asr_load::load_engine(repo, language, false);
        if (!engine) return engine.error().text;
        auto words = (*engine)->transcribe(samples);
        return words ? say(*words) : words.error().text;
    }
};

TEST_F(Engines, LevelsBecomeTimedWords) {
    const Levels a = {{0, 6400}, {1, 6400}, {0, 6400}, {2, 6400}, {28, 6400},
                      {0, 3200}, {2, 6400}, {0, 3200}, {2, 6400}};
    std::string stutter_rnnt, stutter_tdt;
    for (int i = 0; i < 10; ++i) {
        stutter_rnnt += fmt::format("{}stutter 0.00-0.04", i ? ", " : "");
        stutter_tdt += fmt::format("{}stutter 0.00-0.08", i ? ", " : "");
    }
    struct Case {
        const char* repo;
        Levels levels;
        std::string words;
        const char* language = "auto";
    };
    const Case cases[] = {
        {kCtc, a, "привет 0.40-0.44, мирка 1.20-1.64, мир 2.20-2.24, мир 2.80-2.84"},
        // "again": the last label reached the prediction
        {kRnnt, a, "привет 0.40-0.44, мирка 1.20-1.64, мир 2.20-2.24, again 2.80-2.84"},
        {kTdt, a, "привет 0.40-0.48, мирка 1.20-1.68, мир 2.24-2.32, again 2.80-2.88"},
        {kRnnt, {{30, 640}}, stutter_rnnt},  // ten labels at a frame, then on
        {kTdt, {{30, 1280}}, stutter_tdt},
        // token 2 has duration 2 and skips token 4
        {kTdt,
         {{1, 1280}, {3, 1280}, {2, 1280}, {4, 1280}, {5, 1280}},
         "привет 0.00-0.08, это 0.08-0.16, мир 0.16-0.24, один 0.32-0.40"},
        {kRnnt, {{1, 399}}, ""},  // too short for words
        {kRnnt, {{1, 400}}, "привет 0.00-0.03"},
        // Words share the time of their sentence by their letters, and the pauses between them are left out.
        {kWhisper,
         {{1, 16000}, {2, 16000}, {3, 16000}, {0, 16000}, {5, 16000}},
         "привет 0.00-1.53, мир 1.53-2.40, это 2.40-3.20, один 3.91-5.00"},
        {kWhisper,
         {{1, 14400}, {27, 14400}, {0, 64000}, {2, 16000}, {3, 16000}},
         "привет. 0.00-2.02, мир 5.60-6.70, это 6.70-7.80"},
        {kWhisper,
         {{1, 16000}, {2, 16000}, {3, 16000}},
         "hello 0.00-1.06, world 1.06-2.12, this 2.12-3.00",
         "en"},
        // Two languages in one window, as far as nobody named one.
        {kWhisper,
         {{1, 16000}, {0, 64000}, {9, 16000}, {1, 16000}},
         "привет 0.00-1.22, hello 4.80-5.90, hello 5.90-7.00"},
        {kWhisper,
         {{1, 16000}, {2, 16000}, {3, 16000}, {0, 3200}, {9, 16000}, {1, 16000}, {2, 16000}},
         "привет 0.00-1.43, мир 1.43-2.25, это 2.25-3.07, hello 3.07-4.11, hello 4.11-5.16, world 5.16-6.20"},
        {kWhisper, {{9, 16000}, {1, 16000}}, "hello 0.00-0.92, привет 0.92-2.00", "ru"},
        // What the model writes under noise is left out, but not when somebody says it.
        {kWhisper, {{26, 16000}, {2, 16000}}, ""},
        // An unsure beginning is heard once more, a little later in each second: there the word is clear.
        {kWhisper, {{26, 9600}, {1, 6400}, {2, 16000}}, "привет 0.00-1.27, мир 1.27-2.00"},
        // Who lets go of the key with his last word keeps the end of his sentence, unsure or not.
        {kWhisper,
         {{1, 16000}, {26, 16000}, {2, 16000}},
         "привет 0.00-1.00, субтитров 1.00-2.43, мир 2.43-3.00"},
        {kWhisper, {{1, 16000}, {26, 16000}, {0, 16000}}, "привет 0.00-0.91, субтитров 0.91-2.21"},
        {kWhisper, {{25, 16000}, {2, 16000}}, "субтитры 0.00-1.38, мир 1.38-2.00"},
        {kWhisper, {{0, 480000}, {1, 16000}}, "привет 29.76-31.00"},
        {kWhisper, {{0, 16000}}, ""},
        {kWhisper, {{29, 16000}, {1, 16000}}, ""},       // the model itself takes it for noise
        {kWhisper, {{30, 16000}}, "stutter 0.00-1.00"},  // so it does with this, but is sure of the word
        {kCtc, {}, ""},
    };
    for (const Case& c : cases) EXPECT_EQ(recognise(c.repo, sound(c.levels), c.language), c.words) << c.repo;
}

TEST(Credits, AreTheirUsualWordsAndNotWhatPeopleSayOfThem) {
    for (const char* credit :
         {" Субтитры сделал DimaTorzok", " Редактор субтитров А.Синецкая Корректор А.Егорова",
          " Корректор А.Кулакова", " СПОКОЙНАЯ МУЗЫКА", " Продолжение следует...", " Thanks for watching!"})
        EXPECT_TRUE(whisper_onnx::is_credit(credit)) << credit;
    for (const char* said : {" Музыка играла очень громко.", " Корректор нашёл в тексте три ошибки.",
                             " К этому фильму нужны субтитры, чтобы его поняли все, кто плохо слышит."})
        EXPECT_FALSE(whisper_onnx::is_credit(said)) << said;
}

TEST(Sentences, LieOnTheirSideOfAPauseAlthoughTheModelRoundsItsTimes) {
    const whisper_onnx::Special special{.start = 1, .end = 2, .transcribe = 3, .no_timestamps = 9};
    auto time = [&](double seconds) { return special.zero() + std::lround(seconds * 50); };
    auto begins = [&](std::vector<int64_t> tokens) {
        asr::Window window{.samples = std::vector<float>(12 * 16000, 0.1f),
                           .parts = {{0, 0}, {76800, 480000}}};
        whisper_onnx::Text text{.lead = 0, .tokens = std::move(tokens)};
        text.chances.resize(text.tokens.size() + 1);
        std::vector<float> seconds;
        for (const auto& sentence : sentences_of(text, special, window)) seconds.push_back(sentence.start);
        return seconds;
    };
    EXPECT_FLOAT_EQ(begins({time(0), 5, time(4), time(4), 6, time(11)}).at(1), 4.8f);
    // A short answer before the pause keeps its place.
    const std::vector<float> answer =
        begins({time(0), 5, time(4), time(4), 6, time(5), time(5), 7, time(11)});
    EXPECT_LT(answer.at(1), 4.6f);
    EXPECT_FLOAT_EQ(answer.at(2), 4.8f);
}

TEST_F(Engines, WhisperTellsThatItPassedOverSentences) {
    const auto tokens = whisper_onnx::Tokens::read(data / "models/whisper-onnx/onnx-community_whisper-base");
    ASSERT_TRUE(tokens) << tokens.error().text;
    const std::vector<int64_t> few(3, 1), many(12, 1);  // "привет"
    auto lasts = [&](std::span<const int64_t> words, float seconds) {
        return std::vector<whisper_onnx::Sentence>{{words, 1, 1 + seconds, 1}};
    };
    EXPECT_TRUE(whisper_onnx::passes_over(lasts(few, 20), *tokens));
    EXPECT_FALSE(whisper_onnx::passes_over(lasts(many, 20), *tokens));
    EXPECT_FALSE(whisper_onnx::passes_over(lasts(few, 8), *tokens)) << "somebody thinks aloud";
}

TEST_F(Engines, AShortPhraseIsTakenForTheLanguageOfThoseBefore) {
    auto engine = asr_load::load_engine(kWhisper, "auto", false);
    ASSERT_TRUE(engine) << engine.error().text;
    asr::Speaker speaker;
    auto hear = [&](const Levels& phrase) {
        auto words = (*engine)->transcribe(sound(phrase), {}, &speaker);
        return words && !words->empty() ? words->front().text : "";
    };
    EXPECT_EQ(hear({{1, 16000}}), "привет") << "at first the program's own";
    hear({{9, 16000}, {10, 16000}});  // long enough to be sure
    EXPECT_EQ(speaker.language, "en");
    EXPECT_EQ(hear({{1, 16000}}), "hello");
    EXPECT_EQ(hear({{1, 16000}, {2, 16000}}), "привет");
    EXPECT_EQ(speaker.language, "ru");
    EXPECT_EQ(hear({{24, 16000}, {1, 16000}}), "ich");
    EXPECT_NE(speaker.language, "ru") << "the model isn't sure, but Russian it is not";
}

TEST_F(Engines, AModelIsInMemoryOnceWhoeverUsesIt) {
    auto files = *asr_load::shared_engine(kWhisper, "auto", false);
    auto calls = *asr_load::shared_engine(kWhisper, "auto", false);
    EXPECT_EQ(files, calls);
    EXPECT_NE(files, *asr_load::shared_engine(kWhisper, "en", false));
    asr::Speaker speaker{.language = "en"};
    int phrases = 0;
    auto words = files->transcribe_with_progress(sound({{1, 480000 * 6}}), [&](auto&, float) {
        auto phrase = calls->transcribe(sound({{1, 16000}}), {}, &speaker);  // beside the file's next windows
        return phrase && phrase->front().text == "hello" && ++phrases;
    });
    ASSERT_TRUE(words) << words.error().text;
    EXPECT_EQ(words->front().text, "привет");
    EXPECT_GT(phrases, 0);
    const std::weak_ptr<asr::AsrEngine> memory = files;
    files.reset();
    EXPECT_FALSE(memory.expired());
    calls.reset();
    EXPECT_TRUE(memory.expired());
}

TEST_F(Engines, WhisperEndsATextThatTurnsInCircles) {
    auto engine = asr_load::load_engine(kWhisper, "auto", false);
    ASSERT_TRUE(engine) << engine.error().text;
    auto words = (*engine)->transcribe(sound({{2, 480000}}));
    ASSERT_TRUE(words);
    EXPECT_EQ(words->size(), 24u) << "it is halved and heard again";
}

TEST_F(Engines, WhisperKeepsTheTextThatTellsMoreWhenTheSurerOnePassesOverWords) {
    Levels levels = {{26, 9600}, {23, 6400}};  // heard again, a little later, one sure word lasts to the end
    for (int word = 1; word <= 8; ++word) levels.insert(levels.end(), {{word, 9600}, {0, 6400}});
    EXPECT_THAT(recognise(kWhisper, sound(levels)), testing::HasSubstr("три"));
}

TEST_F(Engines, WhisperHearsAgainWhatItLeftOut) {
    std::vector<float> samples = sound({{1, 16000}});
    samples.insert(samples.end(), 8320, 0.01f);  // no word, so the text ends here
    const std::vector<float> more = sound({{2, 32000}});
    samples.insert(samples.end(), more.begin(), more.end());
    EXPECT_THAT(recognise(kWhisper, samples), testing::ContainsRegex("привет 0.00-1.*, мир 1.*, мир"));
}

TEST_F(Engines, WhisperWritesWhatIsSaidManyTimes) {
    std::vector<float> samples;
    for (int i = 0; i < 8; ++i) {
        const std::vector<float> more = sound({{2, 9600}, {0, 16000}});
        samples.insert(samples.end(), more.begin(), more.end());
    }
    auto engine = asr_load::load_engine(kWhisper, "auto", false);
    ASSERT_TRUE(engine) << engine.error().text;
    auto words = (*engine)->transcribe(samples);
    ASSERT_TRUE(words);
    EXPECT_EQ(words->size(), 8u) << say(*words);
}

TEST_F(Engines, LongRecordingsKeepTheirOrder) {
    // Each sentence fills a window: a word, and then a room without words for the rest of 20 s.
    struct Case {
        const char* repo;
        int sentences;
        std::vector<float> done;
    };
    const Case cases[] = {
        {kCtc, 2, {0.5f, 1}},
        {kTdt, 4, {0.25f, 0.5f, 0.75f, 1}},
        {kWhisper, 6, {0.167f, 0.833f, 1}}};  // one for the first words, then four in one run
    for (const Case& c : cases) {
        std::vector<float> samples;
        for (int i = 1; i <= c.sentences; ++i) {
            const std::vector<float> word = sound({{i, 16000}});
            samples.insert(samples.end(), word.begin(), word.end());
            samples.insert(samples.end(), 19 * 16000, 0.01f);
            samples.insert(samples.end(), 16000, 0.0f);
        }
        auto engine = asr_load::load_engine(c.repo, "auto", false);
        ASSERT_TRUE(engine) << engine.error().text;
        for (int at_once : {1, 3}) {
            (*engine)->pieces_at_once = at_once;
            std::vector<float> done;
            size_t known = 0;
            auto words =
                (*engine)->transcribe_with_progress(samples, [&](const asr::Segments& so_far, float part) {
                    EXPECT_GT(so_far.size(), known);
                    known = so_far.size();
                    done.push_back(part);
                    return true;
                });
            ASSERT_TRUE(words) << words.error().text;
            EXPECT_THAT(done, testing::Pointwise(testing::FloatNear(0.03f), c.done));
            EXPECT_EQ(done.back(), 1);
            ASSERT_EQ(words->size(), static_cast<size_t>(c.sentences)) << say(*words);
            EXPECT_EQ(words->at(1).text, "мир");
            EXPECT_NEAR(words->back().start, 21 * (c.sentences - 1), 0.25);
        }
    }
}

TEST_F(Engines, CallbackAndFlagCancel) {
    for (const char* repo : {kCtc, kWhisper}) {
        auto engine = asr_load::load_engine(repo, "auto", false);
        ASSERT_TRUE(engine) << engine.error().text;
        const std::vector<float> samples = sound({{1, 480000 * 6}});
        int calls = 0;
        auto stopped =
            (*engine)->transcribe_with_progress(samples, [&](auto&, float) { return ++calls, false; });
        ASSERT_FALSE(stopped);
        EXPECT_TRUE(stopped.error().cancelled());
        EXPECT_EQ(stopped.error().text, "задача отменена");
        EXPECT_EQ(calls, 1);

        base::CancelFlag flag;
        flag.set();
        stopped = (*engine)->transcribe_with_progress(
            samples, [](auto&, float) { return true; }, flag);
        ASSERT_FALSE(stopped);
        EXPECT_TRUE(stopped.error().cancelled());
        EXPECT_TRUE((*engine)->transcribe(samples)) << "the engine stays usable";
    }
}

TEST_F(Engines, MissingPiecesAreNamed) {
    const auto whisper = data / "models/whisper-onnx/onnx-community_whisper-base";
    const std::pair<std::string, std::string> missing_models[] = {
        {"whisper-tiny", "Whisper-модель не скачана — скачайте её в настройках"},
        {"me/GIGAAM-RNNT", "GigaAM-модель не скачана — скачайте её в настройках"},
        {"me/gigaam", "GigaAM-модель не скачана — скачайте её в настройках"},
        {"me/other", "ASR-модель не найдена — скачайте её в настройках"},
    };
    for (const auto& [repo, error] : missing_models) EXPECT_EQ(recognise(repo.c_str(), {}), error);

    write(whisper / "added_tokens.json", R"({"<|endoftext|>": 32})");
    EXPECT_EQ(recognise(kWhisper, {}), "нет токена <|startoftranscript|>");
}

std::string damaged(const char* file) {
    return fmt::format(
        "Файл модели повреждён или подменён: {}. Скачайте модель заново в настройках — повреждённая копия "
        "убрана "
        "в сторону.",
        file);
}

TEST_F(Engines, DamagedModelIsSetAside) {
    const models::BuildPins before = models::build_pins();
    models::BuildPins pins = before;
    for (const auto& [repo, name] :
         {std::pair(kCtc, "v3_e2e_ctc.int8.onnx"), {kWhisper, "onnx/encoder_model_int8.onnx"}}) {
        const auto model = models::model_dir_for_repo(repo) / name;
        std::string bytes = read(model);
        for (models::ModelManifestRow& row : pins.manifest)
            if (models::models_dir() / row.local_path == model) row.digest = base::sha256_hex(bytes);
        models::set_build_pins(pins);
        EXPECT_EQ(recognise(repo, {}), "");

        bytes.back() ^= 1;
        write(model, bytes);
        EXPECT_EQ(recognise(repo, {}), damaged(model.filename().c_str()));
        EXPECT_FALSE(models::is_model_installed(repo));
    }
    models::set_build_pins(before);
}

// Without a known digest the damage shows only when the file is read.
TEST_F(Engines, UnreadableModelIsSetAside) {
    struct Case {
        const char *repo, *file, *content;
    };
    const Case cases[] = {{kRnnt, "v4_rnnt_joint.onnx", "no model"},
                          {kCtc, "v3_e2e_ctc_vocab.txt", "▁раз 0\nдва 1.5\n"},
                          {kWhisper, "vocab.json", "{\"<|endoftext|>"},
                          {kWhisper, "added_tokens.json", "{\"<|startof"}};
    for (const Case& c : cases) {
        const auto file = models::model_dir_for_repo(c.repo) / c.file;
        const std::string whole = read(file);
        write(file, c.content);
        EXPECT_EQ(recognise(c.repo, {}), damaged(c.file));
        EXPECT_FALSE(models::is_model_installed(c.repo));
        write(file,
              c.content);  // fetched anew, and no better: it would be fetched for each file of the queue
        for (int i = 0; i < 2; ++i)
            EXPECT_THAT(recognise(c.repo, {}),
                        testing::StartsWith(fmt::format("Файл модели повреждён: {} (", c.file)));
        EXPECT_TRUE(models::is_model_installed(c.repo));
        write(file, whole);
        EXPECT_EQ(recognise(c.repo, {}), "");
    }
}

TEST_F(Engines, WhisperTakesEachGraphThatTheCatalogueAccepts) {
    const auto folder = data / "models/whisper-onnx/onnx-community_whisper-base/onnx";
    const std::vector<float> samples = sound({{1, 16000}});
    std::filesystem::rename(folder / "decoder_model_int8.onnx", folder / "decoder_model.onnx");
    EXPECT_EQ(recognise(kWhisper, samples), "привет 0.00-1.00");
    write(folder / "encoder_model_fp16.onnx", "one half-precision graph doesn't count");
    EXPECT_EQ(recognise(kWhisper, samples), "привет 0.00-1.00");
}

// The small recogniser understands the speech synthesiser.
TEST_F(Engines, SpokenSentenceBecomesText) {
    use_models("espeak-speech");
    const std::string wav =
        read(std::filesystem::path(KORVEL_SOURCE) / "tests/data/espeak-speech/samples/1-sentence-male.wav");
    std::vector<float> samples;
    for (size_t at = 44; at + 1 < wav.size(); at += 2)
        samples.push_back(static_cast<int16_t>(uint8_t(wav[at]) | wav[at + 1] << 8) / 32768.0f);
    auto engine = asr_load::load_engine(kCtc, "ru", false);
    ASSERT_TRUE(engine) << engine.error().text;
    auto words = (*engine)->transcribe(samples);
    ASSERT_TRUE(words) << words.error().text;
    std::string text;
    for (const asr::AsrSegment& word : *words) text += (text.empty() ? "" : " ") + word.text;
    EXPECT_EQ(text, "завтра утром мы обсудим план работы на следующую неделю");
    EXPECT_NEAR(words->front().start, 0.3, 0.2);
    EXPECT_NEAR(words->back().end, 3.3, 0.3);
}

}  // namespace
