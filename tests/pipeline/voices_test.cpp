// What becomes of speakers and saved voices when records change.
#include <sys/stat.h>

#include <fstream>

#include "asr/tiny_speech.h"
#include "asr_load/asr_load.h"
#include "base/channel.h"
#include "base/disk.h"
#include "pipeline/arriving.h"
#include "pipeline/events.h"
#include "pipeline/file_match.h"
#include "pipeline/job_record.h"
#include "pipeline/pipeline.h"
#include "pipeline/speakers.h"
#include "platform/volumes.h"
#include "store/store.h"
#include "support/desktop_data.h"
#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/manual_clock.h"
#include "support/scene.h"
#include "support/silent_file.h"
#include "support/videos.h"

using namespace pipeline;
using base::Json;

namespace {

const diar::Embedding kAnna = {1, 0, 0}, kOleg = {0, 1, 0}, kVera = {0, 0, 1};

const std::filesystem::path kSpeech = std::filesystem::path(KORVEL_SOURCE) / "resources/speech-30s.wav";

class VoicesTest : public TinySpeech {
protected:
    using Names = std::vector<std::string>;

    std::string record(const std::string& name, const Names& names, std::vector<diar::Embedding> voices,
                       Json members = Json::object()) {
        const std::string file = home / name;
        write(file, "sound");
        members.update({{"key", file}, {"file", file}, {"names", names}});
        EXPECT_TRUE(record_files::upsert_history_entry(members));
        remember_speaker_embeddings(state, file, std::move(voices));
        return file;
    }
    void call_voices(const std::string& file, const std::vector<diar::Embedding>& voices) {
        diar::CallVoices call{.duration_sec = 60, .phrases = {}};
        for (const diar::Embedding& voice : voices) {
            auto start = static_cast<float>(call.phrases.size() * 10);
            call.phrases.push_back({"them", start, start + 5, "во время звонка", voice, voice});
        }
        ASSERT_TRUE(diar::write_call_voices(file, call));
    }
    void name(const std::string& file, uint32_t speaker, const std::string& text) {
        auto named = rename_speaker(state, file, speaker, text);
        EXPECT_TRUE(named) << (named ? "" : named.error().text);
    }
    static Names names_of(const std::string& file) {
        return record_files::load_transcript(file)->at("names").get<Names>();
    }
    std::string saved() {
        std::string text;
        for (const Json& voice : list_speakers(state))
            text += fmt::format("{}{} {}", text.empty() ? "" : ", ", voice["name"].get<std::string>(),
                                voice["count"].get<int>());
        return text;
    }
    diar::Db& known_voices() { return state.voices.base(state.voices.lock()).db; }
    // Another start of the program, which finds this list. The run before has written its last one by then.
    AppState& start_with(const std::string& jobs) {
        const std::string list = data / "queue.json";
        EXPECT_TRUE(eventually([&] { return read(list) == "[]"; }));
        write(list, jobs);
        AppState& next = *new AppState([events = events](const std::string& name, const Json& payload) {
            events->send({name, payload});
        });
        resume_jobs_at_start(next);
        return next;
    }
    Json event(const std::string& wanted) {
        while (auto next = events->receive_for(std::chrono::minutes(2)))
            if (next->first == wanted) return next->second;
        return {};
    }

    std::shared_ptr<base::Channel<std::pair<std::string, Json>>> events =
        std::make_shared<base::Channel<std::pair<std::string, Json>>>();
    AppState& state = *new AppState([events = events](const std::string& name, const Json& payload) {
        events->send({name, payload});
    });  // lives as long as the program
};

}  // namespace

TEST_F(VoicesTest, AMistakenNameLeavesNoTraceInTheSavedVoices) {
    const std::string a = record("a.wav", {"Спикер 1"}, {kAnna});
    const std::string b = record("b.wav", {"Спикер 1"}, {kOleg});
    for (const std::string& file : {a, a, b}) name(file, 0, "Анна");
    EXPECT_EQ(saved(), "Анна 2") << "each record counts once";
    name(b, 0, "Олег");
    EXPECT_EQ(saved(), "Анна 1, Олег 1");
    EXPECT_EQ(known_voices().speakers[0].centroid, kAnna);
    for (const char* text : {"Спикер 1", "Анна", "Спикер 1"}) name(b, 0, text);
    EXPECT_EQ(saved(), "Анна 1");

    // Whoever has the name now isn't the one that the record gave it to.
    ASSERT_TRUE(delete_saved_speaker(state, "Анна"));
    name(b, 0, "Анна");
    name(a, 0, "Аня");
    EXPECT_EQ(saved(), "Анна 1, Аня 1");

    ASSERT_TRUE(rename_saved_speaker(state, "Аня", "Мария", false));
    name(a, 0, "Марина");
    EXPECT_EQ(saved(), "Анна 1, Марина 1");
    ASSERT_TRUE(*rename_saved_speaker(state, "Марина", "Анна", true));
    name(a, 0, "Вера");
    EXPECT_EQ(saved(), "Анна 1, Вера 1");

    // The page saves the new name, too, and may be first.
    ASSERT_TRUE(save_speakers(state, a, {"Нина"},
                              [&] { return store::update_saved_transcript(a, {}, {}, {"Нина"}, {}); }));
    name(a, 0, "Нина");
    EXPECT_EQ(saved(), "Анна 1, Нина 1");

    // Another spelling is no other person.
    const std::string e = record("e.wav", {"Спикер 1"}, {{0.6f, 0, 0.8f}});
    for (const char* text : {"артем", "Артём"}) name(e, 0, text);
    EXPECT_EQ(saved(), "Анна 1, Нина 1, Артём 1");
    EXPECT_EQ(*rename_saved_speaker(state, "Анна", "Артем", false), std::nullopt) << "the user is asked";

    // Ctrl+Z gives the name back that the program had found, and teaches nothing.
    const std::string f = record("f.wav", {"Вы", "Нина"}, {kAnna, kOleg});
    for (const char* text : {"Пётр", "Вы", "Пётр", "Вы"}) name(f, 0, text);
    for (const char* text : {"Олег", "Нина"}) name(f, 1, text);
    EXPECT_EQ(saved(), "Анна 1, Нина 1, Артём 1");
    ASSERT_TRUE(delete_saved_speaker(state, "Нина"));
    for (const char* text : {"Олег", "Нина"}) name(f, 1, text);
    EXPECT_EQ(saved(), "Анна 1, Артём 1, Нина 1") << "she is taught anew";

    // Where the user gave the name himself it was no mistake, however odd the voice.
    const std::string c = record("c.wav", {"Спикер 1"}, {kVera}), d = record("d.wav", {"Спикер 1"}, {kAnna});
    for (const std::string& file : {c, d}) name(file, 0, "Анна");
    name(d, 0, "Олег");
    EXPECT_EQ(names_of(c), Names{"Анна"});
}

TEST_F(VoicesTest, ABackupThatIsPutBackMeanwhileKeepsItsVoices) {
    const std::string a = record("a.wav", {"Спикер 1"}, {kAnna}), b = record("b.wav", {"Спикер 1"}, {kOleg});
    name(a, 0, "Анна");
    const std::string backup = read(data / "speakers.json");
    ASSERT_TRUE(delete_saved_speaker(state, "Анна"));
    write(data / "speakers.json", backup);
    name(b, 0, "Олег");
    EXPECT_EQ(saved(), "Анна 1, Олег 1");

    // Until all of it is there, what was known counts.
    write(data / "speakers.json", backup.substr(0, backup.size() / 2));
    name(b, 0, "Вера");
    EXPECT_EQ(saved(), "Анна 1, Вера 1");
    std::filesystem::remove(data / "speakers.json");
    name(b, 0, "Олег");
    EXPECT_EQ(saved(), "Анна 1, Олег 1");

    // With the time that the file had when it was read last, as many programs put it back.
    std::filesystem::copy(data / "speakers.json", home / "backup");
    const auto made = std::filesystem::last_write_time(data / "speakers.json");
    ASSERT_TRUE(delete_saved_speaker(state, "Анна"));
    std::filesystem::rename(home / "backup", data / "speakers.json");
    std::filesystem::last_write_time(data / "speakers.json", made);
    name(b, 0, "Вера");
    EXPECT_EQ(saved(), "Анна 1, Вера 1");
}

TEST_F(VoicesTest, ARenamedVoiceLeavesItsRecordsWhereTheyStandInTheHistory) {
    const std::string a = record("a.wav", {"Анна", "Олег"}, {}, {{"created_at", 3}, {"updated_at", 5}});
    known_voices().speakers = {{"Анна", kAnna, 1}};
    EXPECT_EQ(*rename_saved_speaker(state, "анна", "Аня", false), 1u);
    EXPECT_EQ(names_of(a), (Names{"Аня", "Олег"}));
    EXPECT_EQ(record_files::load_transcript(a)->at("updated_at"), 5);
    EXPECT_EQ(list_speakers(state)[0]["last"], 5);
}

TEST_F(VoicesTest, ANumberIsAnotherPersonInEachRecord) {
    const std::string a = record("a.wav", {"Анна", "Спикер 2"}, {});
    known_voices().speakers = {{"Спикер 2", kOleg, 1}, {"Анна", kAnna, 1}};  // by an earlier version
    EXPECT_FALSE(diar::match_saved_voice(known_voices(), kOleg, 0.9f));
    EXPECT_EQ(list_speakers(state)[0]["records"], 0);
    EXPECT_EQ(*rename_saved_speaker(state, "Спикер 2", "Олег", false), 0u);
    EXPECT_EQ(names_of(a), (Names{"Анна", "Спикер 2"}));
    for (const char* nobody : {"Спикер 2", "Собеседник"})
        EXPECT_FALSE(rename_saved_speaker(state, "Анна", nobody, true)) << nobody;
    EXPECT_EQ(saved(), "Олег 1, Анна 1");
}

TEST_F(VoicesTest, ARenamingThatAFullDiskBrokeOffIsDoneLater) {
    const std::string a = record("a.wav", {"Анна"}, {}, {{"text", std::string(100'000, 'a')}});
    const std::string b = record("b.wav", {"Анна"}, {});
    known_voices().speakers = {{"Анна", kAnna, 1}};
    {
        const FullDisk disk(50'000);
        EXPECT_FALSE(rename_saved_speaker(state, "Анна", "Аня", false));
    }
    EXPECT_EQ(saved(), "Анна 1");
    EXPECT_TRUE(rename_saved_speaker(state, "Анна", "Аня", true));
    EXPECT_EQ(saved(), "Аня 1");
    EXPECT_EQ(names_of(a), Names{"Аня"});
    EXPECT_EQ(names_of(b), Names{"Аня"});
}

TEST_F(VoicesTest, TwoPeopleBecomeOneOnlyWhenTheUserSaysSo) {
    const Json lines = {{{"speaker", 0}}, {{"speaker", 1}}, {{"speaker", 2}}};
    const std::string a =
        record("a.wav", {"Анна", "Олег", "Вера"}, {kAnna, kOleg, kVera}, {{"utterances", lines}});
    known_voices().speakers = {{"Анна", kAnna, 1}, {"Олег", kOleg, 1}};
    for (const char* taken : {"олег", "Вера"}) {
        EXPECT_EQ(*rename_saved_speaker(state, "Анна", taken, false), std::nullopt) << taken;
        EXPECT_EQ(saved(), "Анна 1, Олег 1");
        EXPECT_EQ(names_of(a), (Names{"Анна", "Олег", "Вера"}));
    }
    EXPECT_EQ(*rename_saved_speaker(state, "Анна", "Олег", true), 1u);
    EXPECT_EQ(saved(), "Олег 2");
    EXPECT_EQ(names_of(a), (Names{"Олег", "Вера"}));
    EXPECT_EQ(record_files::load_transcript(a)->at("utterances"),
              Json({{{"speaker", 0}}, {{"speaker", 0}}, {{"speaker", 1}}}));
    EXPECT_FALSE(state.speaker_centroids.get(a)) << "the voices go by the old numbers";
}

TEST_F(VoicesTest, AVoiceIsNamedInOtherRecordsWhereOnlyTheProgramNamedIt) {
    const std::string a = record("a.wav", {"Спикер 1"}, {kAnna});
    const std::string b = record("b.wav", {"Вы", "Собеседник", "Хозяин"}, {kAnna, kOleg, kAnna});
    const std::string namesake = record("c.wav", {"Спикер 1", "Анна"}, {kAnna, kOleg});
    EXPECT_EQ(*rename_speaker(state, a, 0, "Анна"), 1u);
    EXPECT_EQ(names_of(b), (Names{"Анна", "Собеседник", "Хозяин"}));
    EXPECT_EQ(names_of(namesake), (Names{"Спикер 1", "Анна"})) << "one name is one person";
    EXPECT_EQ(list_speakers(state)[0]["records"], 3);

    const std::string call = record("d.wav", {"Вы", "Собеседник"}, {{0, 0.6f, 0.8f}, kVera});
    EXPECT_EQ(*rename_speaker(state, record("e.wav", {"Спикер 1"}, {kVera}), 0, "Вера"), 1u);
    EXPECT_EQ(names_of(call), (Names{"Вы", "Вера"})) << "the user only sounds like her";
}

TEST_F(VoicesTest, AMistakenNameIsTakenBackEverywhereAlsoAfterARestart) {
    const std::string a = record("a.wav", {"Спикер 1"}, {kAnna});
    const std::string b = record("b.wav", {"Спикер 1", "Спикер 2"}, {kOleg, kAnna});
    EXPECT_EQ(*rename_speaker(state, a, 0, "Олег"), 1u);  // it is Anna
    EXPECT_EQ(names_of(b), (Names{"Спикер 1", "Олег"}));
    EXPECT_EQ(*rename_speaker(state, a, 0, "Анна"), 1u);
    EXPECT_EQ(names_of(b), (Names{"Спикер 1", "Анна"}));
    EXPECT_EQ(saved(), "Анна 1");

    name(b, 0, "Вера");
    AppState& restarted = *new AppState([](const std::string&, const Json&) {});
    remember_speaker_embeddings(restarted, b, {kOleg, kAnna});
    ASSERT_TRUE(rename_speaker(restarted, b, 0, "Олег"));
    Names left;
    for (const Json& voice : list_speakers(restarted)) left.push_back(voice["name"]);
    EXPECT_EQ(left, (Names{"Анна", "Олег"}));
}

TEST_F(VoicesTest, AVoiceIsLearntFromItsLinesWhenTheProgramDoesNotKnowIt) {
    const Json lines = {{{"start", 0}, {"end", 5}, {"speaker", 1}, {"text", "раз"}},
                        {{"start", 10}, {"end", 15}, {"speaker", 0}, {"text", "исправлено"}}};
    const std::string call = record("call.wav", {"Вы", "Собеседник"}, {}, {{"utterances", lines}});
    call_voices(call, {kAnna, kOleg});

    // While the disk takes its time, the user thinks of another name.
    std::optional<SilentFile> disk(diar::call_voices_path(call));
    auto naming = base::Worker<bool>::start(
        "naming", [&] { return rename_speaker(state, call, 1, "Ада").value_or(1) == 0; });
    ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
    ASSERT_TRUE(record_files::modify_history_entry(call, [](Json& stored) {
        stored["names"][1] = "Анна";
        return true;
    }));
    disk.reset();
    EXPECT_TRUE(*naming->take());
    EXPECT_EQ(saved(), "");

    name(call, 1, "Анна");
    EXPECT_EQ(known_voices().speakers[0].centroid, kAnna);
    EXPECT_EQ(record_files::load_transcript(call)->at("utterances"), lines);

    // Somebody says «да» while the other one talks.
    const std::string both = record("both.wav", {"Вы", "Собеседник"}, {},
                                    {{"utterances",
                                      {{{"start", 0}, {"end", 9}, {"speaker", 0}, {"text", "долго"}},
                                       {{"start", 4}, {"end", 5}, {"speaker", 1}, {"text", "да"}}}}});
    ASSERT_TRUE(diar::write_call_voices(
        both, {.duration_sec = 9,
               .phrases = {{"me", 0, 9, "долго", kVera, kVera}, {"them", 4, 5, "да", kOleg, kOleg}}}));
    name(both, 1, "Олег");
    EXPECT_EQ(known_voices().speakers.back().centroid, kOleg);

    state.speaker_centroids.put(call, {kOleg});  // it was the user who found the other speaker
    name(call, 1, "Вера");
    EXPECT_EQ(saved(), "Олег 1, Вера 1");
}

TEST_F(VoicesTest, AFileIsHeardOnceForAllWhoAreNamedMeanwhile) {
    const Names names = {"Спикер 1", "Спикер 2", "Спикер 3"};
    const std::string call = record("call.wav", names, {},
                                    {{"utterances",
                                      {{{"start", 0}, {"end", 5}, {"speaker", 0}, {"text", "раз"}},
                                       {{"start", 10}, {"end", 15}, {"speaker", 1}, {"text", "два"}},
                                       {{"start", 20}, {"end", 25}, {"speaker", 2}, {"text", "три"}}}}});
    call_voices(call, {kAnna, kOleg, kVera});
    const auto naming = [&](uint32_t speaker, const char* text) {
        return base::Worker<bool>::start(
            "naming", [=, this] { return rename_speaker(state, call, speaker, text).has_value(); });
    };
    std::optional<SilentFile> disk(diar::call_voices_path(call));
    auto first = naming(0, "Анна");
    ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
    std::filesystem::remove(diar::call_voices_path(call));
    auto second = naming(1, "Олег");
    second->wait_for(std::chrono::milliseconds(300));  // it would look for the voices itself, and find none
    disk.reset();
    EXPECT_TRUE(*first->take() && *second->take());
    EXPECT_THAT(saved(), testing::AnyOf("Анна 1, Олег 1", "Олег 1, Анна 1"));

    // Who is taken out meanwhile changes the numbers.
    state.speaker_centroids.take(call);
    call_voices(call, {kAnna, kOleg, kVera});
    disk.emplace(diar::call_voices_path(call));
    auto third = naming(2, "Вера");
    ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
    const Names left = {"Олег", "Вера"};
    ASSERT_TRUE(save_speakers(state, call, left, [&] {
        return store::update_saved_transcript(call, {}, Lines{{10, 15, "два", 0}, {20, 25, "три", 1}}, left,
                                              {});
    }));
    disk.reset();
    third->take();
    EXPECT_EQ(names_of(call), left);
    name(call, 1, "Нина");
    EXPECT_EQ(known_voices().speakers.back().centroid, kVera);
}

TEST_F(VoicesTest, WhoWasTakenForOneWithAnotherIsLearntFromTheLinesThatTheUserLeftHim) {
    const Json lines = {{{"start", 0}, {"end", 5}, {"speaker", 0}, {"text", "раз"}},
                        {{"start", 10}, {"end", 15}, {"speaker", 0}, {"text", "два"}}};
    const std::string call = record("call.wav", {"Спикер 1"}, {{0.7f, 0.7f, 0}}, {{"utterances", lines}});
    call_voices(call, {kAnna, kOleg});
    const Names names = {"Спикер 1", "Спикер 2"};
    ASSERT_TRUE(save_speakers(state, call, names, [&]() -> base::Result<Json> {
        Lines divided = {{0, 5, "раз", 0}, {10, 15, "два", 1}};
        return store::update_saved_transcript(call, {}, divided, names, {});
    }));
    name(call, 0, "Анна");
    EXPECT_EQ(known_voices().speakers[0].centroid, kAnna);
}

TEST_F(VoicesTest, ASpeakerWhoIsTakenOutAndComesBackLeavesTheOthersTheirVoices) {
    const std::string a = record("a.wav", {"Спикер 1", "Спикер 2", "Спикер 3"}, {kAnna, kOleg, kVera});
    const auto save = [&](const Names& names, const Lines& lines) {
        ASSERT_TRUE(save_speakers(state, a, names,
                                  [&] { return store::update_saved_transcript(a, {}, lines, names, {}); }));
    };
    save({"Спикер 1", "Спикер 3"}, {{0, 5, "раз", 0}, {10, 12, "два", 1}, {12, 15, "три", 1}});
    // Together with a cut that is taken back.
    save({"Спикер 1", "Спикер 2", "Спикер 3"}, {{0, 5, "раз", 0}, {10, 15, "два три", 2}});
    EXPECT_EQ(*state.speaker_centroids.get(a), (std::vector<diar::Embedding>{kAnna, {}, kVera}));
}

TEST_F(VoicesTest, VoicesOfAnEarlierRunAreForgottenWhenTheNewOneHasNone) {
    const std::string a = record("a.wav", {"Спикер 1"}, {kAnna});
    remember_speaker_embeddings(state, a, {});
    EXPECT_FALSE(rename_speaker(state, a, 0, "Олег"));
    EXPECT_EQ(saved(), "");
}

TEST_F(VoicesTest, ACallIsSeparatedAnewWithoutItsSound) {
    const std::string call = record("call.wav", {"Спикер 1"}, {kVera});
    call_voices(call, {kAnna, kOleg});
    ASSERT_TRUE(record_files::modify_history_entry(call, [](Json& stored) {
        stored["saved_md"] = "/proc/version";  // a file beside which none can be made
        return true;
    }));
    auto done = rediarize(state, call, 2);
    // The record is right, and the page has to show it, also when a copy can't be written.
    ASSERT_TRUE(done) << done.error().text;
    EXPECT_EQ(event("job:done")["names"], (Names{"Спикер 1", "Спикер 2"}));
    EXPECT_EQ(state.speaker_centroids.get(call)->size(), 2u);

    // A record that wasn't changed keeps its voices.
    ASSERT_TRUE(*record_files::modify_history_entry(call, [&](Json& stored) {
        stored["key"] = "gone";
        return true;
    }));
    state.speaker_centroids.put(call, {kVera});
    EXPECT_FALSE(rediarize(state, call, 2));
    EXPECT_EQ(state.speaker_centroids.get(call)->front(), kVera);
}

TEST_F(VoicesTest, WhatIsCorrectedWhileTheDiskOfACallWakesUpStays) {
    const std::string call = record("call.wav", {"Спикер 1"}, {kVera}, {{"kind", "call"}});
    call_voices(call, {kAnna, kOleg});
    write(call, "sound");
    std::optional<SilentFile> disk(call);
    auto asked = base::Worker<bool>::start("kv-test", [&] { return rediarize(state, call, 2).has_value(); });
    ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
    const Lines corrected{{0, 5, "исправлено", 0}};
    ASSERT_TRUE(store::update_saved_transcript(call, {}, corrected, {"Спикер 1"}, {}, store::Author::user));
    disk.reset();
    EXPECT_FALSE(*asked->take());
    EXPECT_EQ(record_files::load_transcript(call)->at("utterances")[0]["text"], "исправлено");

    disk.emplace(call);
    asked = base::Worker<bool>::start("kv-test", [&] { return *rediarize(state, call, 2); });
    ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
    EXPECT_EQ(cancel_job(state, call), "active");
    EXPECT_EQ(event("job:cancelled")["key"], call);
    EXPECT_FALSE(*asked->take());
}

TEST_F(VoicesTest, ACallThatWasTranscribedAnewKeepsItsNewText) {
    const std::string call =
        record("call.wav", {"Спикер 1"}, {kVera}, {{"kind", "call"}, {"source_stamp", "5:1"}});
    call_voices(call, {kAnna, kOleg});
    diar::FileVoices voices{.voices = {{kAnna, kAnna, 0, 5}, {kOleg, kOleg, 10, 15}},
                            .turns = {{0, 5, 0}, {10, 15, 1}}};
    state.recognised.put(call, {.words = {{"заново", 1, 2}, {"расшифровано", 11, 12}},
                                .duration_sec = 60,
                                .voices = std::move(voices)});
    ASSERT_TRUE(rediarize(state, call, {}));
    const Json done = event("job:done");
    EXPECT_EQ(done["utterances"][0]["text"], "заново");
    EXPECT_EQ(done["names"], (Names{"Спикер 1", "Спикер 2"}));
}

// An interview in one room: question and answer are one phrase of the only side.
TEST_F(VoicesTest, PeopleAtOneMicrophoneAreToldApartByTheirSound) {
    const std::string file = home / "call.wav";
    const auto record_talk = [&](std::string_view items) {
        record("call.wav", {"Вы"}, {}, {{"kind", "call"}, {"num_speakers", 2}});
        std::string wav = read(kSpeech);  // for its head
        std::fill(wav.begin() + 44, wav.end(), '\0');
        char* at = wav.data() + 44;
        for (float sample : scene(items)) {
            const auto value = static_cast<int16_t>(sample * 32768);
            at = std::copy_n(reinterpret_cast<const char*>(&value), sizeof value, at);
        }
        write(file, wav);
    };
    const diar::CallPhrase phrase{"me", 0, 4, "", kAnna, kAnna};
    state.call_tracks.find_phrases = [&](const auto&, const auto&) {
        return diar::CallVoices{.duration_sec = 4, .phrases = {}, .lost = {phrase}};
    };

    record_talk("~0.3 1:1,2 2:3,4 1:5,6 2:7,8");
    ASSERT_TRUE(diar::write_call_voices(file, {.duration_sec = 4, .phrases = {phrase}}));
    EXPECT_TRUE(*rediarize(state, file, 2)) << "the whole sound is needed";
    EXPECT_EQ(event("job:done")["names"], (Names{"Спикер 1", "Спикер 2"}));

    record_talk("~0.3 1:1,2,3 ~12 1:4,5,6");
    ASSERT_TRUE(*regenerate(state, file, true, "speakers"));
    EXPECT_EQ(event("job:done")["names"], Names{"Спикер 1"}) << "nobody is made two";

    // Unless a number was told, only the user is there.
    const std::string own = record("own.wav", {"Вы"}, {}, {{"kind", "call"}});
    std::filesystem::copy(kSpeech, own, std::filesystem::copy_options::overwrite_existing);
    ASSERT_TRUE(
        diar::write_call_voices(own, {.duration_sec = 4, .phrases = {{"me", 0, 4, "Да.", kAnna, kAnna}}}));
    EXPECT_FALSE(*rediarize(state, own, {}));
    EXPECT_EQ(event("job:done")["names"], Names{"Вы"});
    state.call_tracks.hear_lost = [](const auto&, diar::CallVoices& call, const auto&, const auto&) {
        call.phrases = std::exchange(call.lost, {});
        call.phrases.front().text = "Нет.";
    };
    ASSERT_TRUE(*regenerate(state, own, true, "speakers"));
    EXPECT_EQ(event("job:done")["names"], Names{"Вы"});

    // Said when the sound was whole.
    const Json line = {{"start", 60}, {"end", 61}, {"text", "Да."}, {"speaker", 0}};
    record("own.wav", {"Вы"}, {}, {{"kind", "call"}, {"utterances", Json::array({line})}});
    ASSERT_TRUE(*regenerate(state, own, true));
    EXPECT_TRUE(event("job:error")["message"].get<std::string>().ends_with("прежний текст остался"));
}

TEST_F(VoicesTest, WhoAsksForTheSpeakersKeepsTheTextOfAnotherModelOrLanguage) {
    const std::string text = "good morning how are you", chosen = asr::current_model_choice().repo;
    struct Case {
        std::string model, language, text, action;
        bool stays;
    };
    int number = 0;
    for (const Case& c : std::initializer_list<Case>{
             {"earlier", "auto", text, "speakers", true},
             {chosen, "en", "good  morning how are you", "speakers", true},
             {chosen, "auto", text, "speakers", false},  // heard again its words have their own times
             {"earlier", "auto", "", "speakers", false},
             {"earlier", "en", text, "transcribe", false},
         }) {
        Json lines = Json::array({{{"start", 1}, {"end", 9}, {"text", c.text}, {"speaker", 0}}});
        if (c.text.empty()) lines.clear();
        const std::string file = record(fmt::format("{}.wav", ++number), {"Спикер 1"}, {},
                                        {{"model", c.model},
                                         {"lang", c.language},
                                         {"num_speakers", 1},  // once corrected, by a first version
                                         {"utterances", std::move(lines)}});
        std::filesystem::copy(kSpeech, file, std::filesystem::copy_options::overwrite_existing);
        std::filesystem::last_write_time(
            file, std::filesystem::last_write_time(kSpeech));  // not of the next second
        ASSERT_TRUE(*regenerate(state, file, true, c.action));
        const Json done = event("job:done"), now = *record_files::load_transcript(file);
        std::string heard;
        for (const Json& part : done["utterances"])
            heard += (heard.empty() ? "" : " ") + part["text"].get<std::string>();
        EXPECT_EQ(heard == text, c.stays) << number << heard;
        if (c.stays) {
            EXPECT_NEAR(done["utterances"].back()["end"].get<double>(), 9, 0.1);
        }
        EXPECT_EQ(now["model"], c.stays ? c.model : chosen) << number;
        EXPECT_EQ(now["lang"], c.stays ? c.language : "auto") << number;
        EXPECT_EQ(base::json_bool(now, "corrected"), c.stays) << "a new transcription asks";
    }
}

TEST(KeptNames, GoToWhoSaysMostOfTheirWordsUnlessASavedVoiceNamesHim) {
    using Names = std::vector<std::string>;
    // Who speaks, second by second.
    auto lines = [](const std::string& speakers) {
        Lines made;
        for (const char speaker : speakers) {
            const auto at = static_cast<float>(made.size());
            made.push_back({at, at + 1, "Да", static_cast<uint32_t>(speaker - '0')});
        }
        return made;
    };
    struct Case {
        std::string before;
        Names known;
        std::string now;
        Names names, expected;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"0001", {"Анна", "Спикер 7"}, "1100", {"Спикер 1", "Спикер 2"}, {"Спикер 1", "Анна"}},
             {"0001", {"Спикер 7", "Спикер 8"}, "0001", {"Спикер 1", "Спикер 2"}, {"Спикер 1", "Спикер 2"}},
             {"0111", {"Борис", "Анна"}, "0000", {"Спикер 1"}, {"Анна"}},
             {"0", {"Анна"}, "0", {"Вера"}, {"Вера"}},
             {"00", {"Анна"}, "00", {"Спикер 1", "Анна"}, {"Спикер 1", "Анна"}},
         }) {
        Names names = c.names;
        const Json record = {{"names", c.known},
                             {"utterances", record_files::utterances_json(lines(c.before))}};
        EXPECT_EQ(keep_names(record, lines(c.now), names), c.expected != c.names);
        EXPECT_EQ(names, c.expected);
    }
}

TEST_F(VoicesTest, ModelsThatNoFileNeedsAreLetGo) {
    static ManualClock clock;  // the queue's thread goes on
    state.clock = &clock;
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    auto loaded = [&] { return state.models.loaded(state.models.lock()).has_value(); };
    std::filesystem::copy(kSpeech, home / "a.wav");
    ASSERT_TRUE(enqueue_paths(state, {home / "a.wav"}));
    ASSERT_NE(event("job:done"), Json());
    EXPECT_TRUE(loaded());
    const asr::ModelChoice choice = asr::current_model_choice();
    EXPECT_EQ(*asr_load::shared_engine(choice.repo, choice.language, choice.accelerate),
              state.models.loaded(state.models.lock())->engine)
        << "dictation gets the same one";
    EXPECT_TRUE(eventually([&] {  // the queue begins to wait at some time after the event
        clock.advance(asr_load::idle_limit());
        state.queue.wake();
        return !loaded();
    }));
}

TEST_F(VoicesTest, AFileThatIsCopiedOverItselfKeepsItsRecord) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav", sound = read(kSpeech);
    write(file, sound);
    ASSERT_TRUE(enqueue_paths(state, {file}));
    ASSERT_NE(event("job:done"), Json());
    const std::string record = record_files::record_id(file);

    auto copy_over_it = [&](const std::string& bytes) {
        std::ofstream copy(file, std::ios::binary);
        copy << bytes.substr(0, bytes.size() / 2) << std::flush;
        EXPECT_FALSE(rediarize(state, file, {}));
        ASSERT_TRUE(enqueue_paths(state, {file}));
        EXPECT_THAT(event("job:log")["message"], testing::HasSubstr("ещё записывается"));
        EXPECT_EQ(record_files::record_id(file), record) << "half of it looks like another recording";
        copy << bytes.substr(bytes.size() / 2);
    };
    ASSERT_TRUE(store::rename_history(record, {}, "Планёрка"));
    copy_over_it(sound);
    EXPECT_EQ(event("job:done").value("title", ""), "Планёрка") << "the page may not have loaded its record";
    EXPECT_EQ(record_files::record_id(file), record);
    EXPECT_EQ(record_files::known_records(record_files::HistoryLock())->size(), 1u);

    // Whether it is the recording that was corrected shows only when it is whole.
    ASSERT_TRUE(record_files::modify_history_entry(
        record, [](Json& stored) { return (stored["corrected"] = true).get<bool>(); }));
    copy_over_it(sound);
    ASSERT_NE(event("job:held"), Json());
    cancel_job(state, file);

    std::string other = sound;
    std::rotate(other.begin() + 44, other.begin() + 400'044, other.end());
    copy_over_it(other);
    ASSERT_NE(event("job:start"), Json());
    EXPECT_NE(record_files::record_id(file), record) << "a page would go on in the earlier recording's row";
    ASSERT_NE(event("job:done"), Json());
    EXPECT_TRUE(record_files::is_there(record)) << "the earlier recording's";
    EXPECT_NE(record_files::record_id(file), record);
}

TEST_F(VoicesTest, ARecordFollowsItsRecordingWithAllThatIsKnownOfIt) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav", copy = home / "copy.wav", renamed = home / "b.wav";
    std::filesystem::copy(kSpeech, file);
    ASSERT_TRUE(enqueue_paths(state, {file}));
    ASSERT_NE(event("job:done"), Json());
    const Json before = *record_files::load_transcript(file);
    const std::string record = before[record_files::kRecordId];
    state.speaker_centroids.put(file, {kAnna});
    state.unsaved_edits.put(file, true);
    state.names_before.put(file, {"Анна"});
    state.unsaved.put(file, {});

    // It was tagged.
    ASSERT_TRUE(record_files::modify_history_entry(record, [](Json& stored) {
        stored.update({{"source_stamp", "5:1"}, {"source_digest", "other bytes"}});
        return true;
    }));
    EXPECT_TRUE(*find_own_record(state, file));

    std::filesystem::copy(file, copy);
    EXPECT_FALSE(*find_own_record(state, copy)) << "the first one still holds it";
    std::filesystem::rename(file, renamed);
    auto in_work = state.queue.reserve(file);
    EXPECT_FALSE(*find_own_record(state, renamed)) << "somebody works on it";
    in_work.reset();
    EXPECT_TRUE(*find_own_record(state, renamed));
    EXPECT_EQ(record_files::record_id(renamed), record);
    EXPECT_TRUE(state.speaker_centroids.get(renamed) && state.recognised.get(renamed) &&
                state.unsaved_edits.get(renamed) && state.names_before.get(renamed) &&
                state.unsaved.get(renamed));
    EXPECT_TRUE(base::is_regular_file(record_files::words_path(renamed)));
    ASSERT_TRUE(record_files::follow_recording(before, copy)) << "by somebody who didn't know yet";
    const Json moved = record_files::load_transcript(renamed).value();
    EXPECT_EQ(Json(record_files::untouched_copy(moved, "app_md")), moved["app_md"]);

    // It lay in a folder under two names, and the folder was renamed.
    int created_at = 0;
    for (const char* name : {"old/1.wav", "old/2.wav"})
        ASSERT_TRUE(record_files::upsert_history_entry({{"key", home / name},
                                                        {"title", name},
                                                        {"created_at", ++created_at},
                                                        {"source_stamp", moved["source_stamp"]},
                                                        {"source_digest", moved["source_digest"]}}));
    for (const char* name : {"1.wav", "2.wav"}) {
        std::filesystem::copy(renamed, home / name);
        EXPECT_TRUE(*find_own_record(state, home / name));
        EXPECT_EQ(record_files::load_transcript((home / name).native())->at("title"),
                  fmt::format("old/{}", name));
    }
}

TEST_F(VoicesTest, ARecordWhoseSourceIsGoneGoesOnWithItsSmallerCopy) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string source = home / "a.wav", copy = home / "a_small.wav", again = home / "a_smaller.wav";
    Json settings;
    const auto note = [&](const std::string& from, const std::string& to) {
        const Compressed made{.file = to, .bytes = base::size_of(to), .source = *base::file_stamp(from)};
        return note_compression(Events(state, from), settings, made, false);
    };
    std::filesystem::copy(kSpeech, source);
    ASSERT_TRUE(enqueue_paths(state, {source}));
    const std::string record = event("job:done")[record_files::kRecordId];
    videos::run("ffmpeg", {"-i", source, "-c:a", "adpcm_ima_wav", copy});
    ASSERT_TRUE(note(source, copy));
    std::filesystem::remove(source);  // by the user himself

    EXPECT_TRUE(hear_speakers(state, *record_files::load_transcript(source)));
    EXPECT_FALSE(*rediarize(state, source, {})) << "its words are known";
    EXPECT_EQ(event("job:done")["key"], source);
    ASSERT_TRUE(*regenerate(state, source, false));
    EXPECT_EQ(event("job:done")["key"], copy);
    EXPECT_EQ(record_files::record_id(copy), record);

    // It is the only one now.
    settings = {{"output", {{"delete_source_after_success", true}}}};
    write(again, "smaller still");
    for (int times = 0; times < 2; ++times) {
        ASSERT_TRUE(note(copy, again));
        EXPECT_TRUE(base::is_regular_file(copy));
    }
    EXPECT_EQ(record_files::known_records(record_files::HistoryLock())->size(), 1u);
}

TEST_F(VoicesTest, ASmallerCopyLeadsToTheRecordThatHasLostItsSource) {
    const std::string source = home / "a.mkv", copy = home / "a_small.mp4", moved = home / "talk.mp4";
    for (const bool is_earlier : {false, true}) {  // those versions noted only the copy's path
        write(source, "a film");
        write(copy, "film");
        const Json known = source_members(source, *base::file_stamp(source));
        Json members = {{"key", source},
                        {"file", source},
                        {"compressed", copy},
                        {"compressed_bytes", 4},
                        {"source_deleted", true}};
        members.update(known);
        if (!is_earlier) members["twin"] = mark_of(copy, 4);
        const std::string record = (*record_files::upsert_history_entry(members))[record_files::kRecordId];
        const auto leads_to_it = [&](const std::string& file) {
            return *find_own_record(state, file) && record_files::record_id(file) == record;
        };
        EXPECT_FALSE(leads_to_it(copy)) << "the source is there";
        std::filesystem::remove(source);
        write(copy, "next week's");
        EXPECT_FALSE(leads_to_it(copy));
        EXPECT_EQ(present_file(source), source) << "nobody is heard in another film";
        write(copy, "film");
        EXPECT_EQ(present_file(source), copy);
        if (!is_earlier) std::filesystem::rename(copy, moved);
        const std::string present = is_earlier ? copy : moved;
        EXPECT_TRUE(leads_to_it(present));
        EXPECT_TRUE(leads_to_it(present));
        EXPECT_EQ(record_files::load_transcript(record)->at("compressed"), present);

        write(source, "a film");  // taken back out of the trash
        EXPECT_TRUE(leads_to_it(source));
        EXPECT_EQ(record_files::load_transcript(record)->at("compressed"), present);
        ASSERT_TRUE(*store::delete_history_entry(record, {}, true));
        EXPECT_TRUE(base::is_regular_file(source) && base::is_regular_file(present));
    }
}

TEST_F(VoicesTest, ASeparationLeavesTheRecordAloneWhoseFileHasThatNameNow) {
    const std::string before = home / "before.wav", next = record("b.wav", {"Олег"}, {});
    write(before, "last week's");
    const std::string file = record("a.wav", {"Анна"}, {}, source_members(before, *base::file_stamp(before)));
    ASSERT_TRUE(record_files::modify_history_entry(next, [&](Json& stored) {
        stored.update(source_members(next, *base::file_stamp(next)));
        return (stored["corrected"] = true).get<bool>();
    }));
    std::filesystem::rename(next, file);
    EXPECT_FALSE(rediarize(state, file, {}));
    EXPECT_EQ(names_of(file), Names{"Олег"});

    write(file, "one that nobody has heard yet");
    const auto done = rediarize(state, file, {});
    EXPECT_EQ(done ? "" : done.error().text, kSourceGone);
    EXPECT_FALSE(state.queue.holds(file)) << "its text would be sent";
}

TEST_F(VoicesTest, ACopyIsNotHeldUpByTheDiskOfTheRecordingThatHasARecord) {
    const std::string copy = home / "copy.wav";
    write(copy, "sound");
    const std::string far = record("far/a.wav", {}, {}, source_members(copy, *base::file_stamp(copy)));
    const SilentFile disk(far);
    EXPECT_FALSE(*find_own_record(state, copy)) << "it may still be there";
    EXPECT_FALSE(base::disk_answers(far)) << "it was asked on a thread apart";
}

TEST_F(VoicesTest, AFileThatIsRenamedWhileItIsTranscribedHasOneRecord) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav", renamed = home / "b.wav";
    std::filesystem::copy(kSpeech, file);
    AppState& own = *new AppState([=, events = events](const std::string& name, const Json& payload) {
        std::error_code done;
        if (payload.value("stage", "") == "asr") std::filesystem::rename(file, renamed, done);
        events->send({name, payload});
    });
    ASSERT_TRUE(enqueue_paths(own, {file}));
    ASSERT_NE(event("job:done"), Json());
    EXPECT_TRUE(*find_own_record(own, renamed));
}

TEST_F(VoicesTest, AFileThatIsWrittenOverBeforeItIsHeardIsNotKnownByWhatItHeldBefore) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string copy = home / "copy.wav";
    std::filesystem::copy(kSpeech, copy);
    const auto size = std::filesystem::file_size(copy);
    for (const bool grows : {false, true}) {
        const std::string file = home / (grows ? "b.wav" : "a.wav");
        std::filesystem::copy(kSpeech, file);
        AppState& own = *new AppState([=, events = events](const std::string& name, const Json& payload) {
            if (payload.value("stage", "") == "audio" && payload["pct"] == 0)
                std::filesystem::resize_file(file, grows ? size + 2 : size / 2);
            events->send({name, payload});
        });
        ASSERT_TRUE(enqueue_paths(own, {file}));
        ASSERT_NE(event("job:done"), Json());
        EXPECT_EQ(record_files::load_transcript(file)->at("source_sound"), "") << "the text may lack its end";
        std::filesystem::remove(file);
        EXPECT_EQ(*find_own_record(own, copy), grows) << "the record has another text";
    }
}

TEST_F(VoicesTest, ARecordThatIsDeletedWhileItsFileIsCopiedDoesNotComeBack) {
    const std::string file = record("a.wav", {"Анна"}, {kAnna}), sound = read(kSpeech);
    std::ofstream copy(file, std::ios::binary);
    copy << sound.substr(0, 1000) << std::flush;
    ASSERT_TRUE(enqueue_paths(state, {file}));
    EXPECT_THAT(event("job:log")["message"], testing::HasSubstr("ещё записывается"));
    ASSERT_TRUE(*store::delete_history_entry(file, std::nullopt, false));
    copy << sound.substr(1000);
    copy.close();
    EXPECT_EQ(event("job:cancelled")["key"], file);
}

TEST_F(VoicesTest, AFileThatIsStillWrittenWaitsWhileOthersGoFirst) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string half = home / "a.wav", whole = home / "b.wav", list = data / "queue.json",
                      sound = read(kSpeech);
    std::ofstream download(half, std::ios::binary);
    download << sound.substr(0, 1000) << std::flush;
    write(whole, sound);
    ASSERT_TRUE(enqueue_paths(state, {half, whole}));
    EXPECT_EQ(event("job:done")["key"], whole);
    EXPECT_EQ(queue_snapshot(state)["pending"][0].value("awaits", ""), "whole_file");
    ASSERT_TRUE(eventually([&] { return !state.queue.is_working(); }));
    EXPECT_TRUE(state.queue.is_busy()) << "an update would break the wait off";

    const std::string at_the_end = read(list);
    EXPECT_EQ(cancel_job(state, half), "queued");
    EXPECT_FALSE(state.queue.is_busy());
    write(list, at_the_end);
    AppState& next = *new AppState(state.emit);
    resume_jobs_at_start(next);
    ASSERT_TRUE(
        eventually([&] { return queue_snapshot(next)["pending"][0].value("awaits", "") == "whole_file"; }));
    download << sound.substr(1000);
    download.close();
    EXPECT_EQ(event("job:done")["key"], half);
}

TEST_F(VoicesTest, AFileWhoseDiskDoesNotAnswerIsWrittenDownAndStandsBehindAllOthers) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string far = home / "far/a.wav", near = home / "near/b.wav", list = data / "queue.json";
    for (const std::string& file : {far, near}) write(file, read(kSpeech));
    std::optional<SilentFile> disk(far);

    AppState& own = *new AppState([=, events = events](const std::string& name, const Json& payload) {
        if (name == "job:queued") {
            EXPECT_THAT(read(list), testing::HasSubstr(payload["key"])) << "before its disk was waited for";
        }
        events->send({name, payload});
    });
    ASSERT_TRUE(enqueue_paths(own, {far, near}));
    EXPECT_EQ(event("job:done")["key"], near);
    EXPECT_THAT(read(list), testing::HasSubstr(far));
    EXPECT_EQ(queue_snapshot(own)["pending"][0].value("awaits", ""), "disk");
    disk.reset();
    EXPECT_EQ(event("job:done")["key"], far);
}

TEST_F(VoicesTest, AFileWhoseDiskIsUnpluggedWaitsForItAndADeletedOneDoesNot) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string far = home / "stick/a.wav", near = home / "b.wav", gone = home / "c.wav",
                      list = data / "queue.json";
    write(home / "stick/notes.txt", "what lay there before the stick was mounted over it");
    for (const std::string& file : {near, gone}) write(file, read(kSpeech));
    state.emit = [&, events = events](const std::string& name, const Json& payload) {
        if (name == "job:start" && payload["key"] == near) {
            EXPECT_EQ(state.queue.snapshot().running->disk, platform::mount_point(home));
            std::filesystem::remove(gone);
        }
        events->send({name, payload});
    };
    state.queue.add({{.path = far, .action = "transcribe", .batch = {}, .disk = home / "stick"}});
    ASSERT_TRUE(enqueue_paths(state, {near, gone}));
    EXPECT_EQ(event("job:done")["key"], near);
    EXPECT_EQ(event("job:error")["key"], gone);
    EXPECT_EQ(queue_snapshot(state)["pending"][0].value("awaits", ""), "disk");

    const std::string at_the_end = read(list);
    cancel_job(state, far);
    write(list, at_the_end);
    AppState& next = *new AppState([events = events](const std::string& name, const Json& payload) {
        events->send({name, payload});
    });
    resume_jobs_at_start(next);
    ASSERT_TRUE(eventually([&] { return queue_snapshot(next)["pending"][0].value("awaits", "") == "disk"; }));
    write(far, read(kSpeech));
    EXPECT_EQ(event("job:done")["key"], far);
}

TEST_F(VoicesTest, AWaitingFileIsForWhatItWasGivenForLast) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string first = home / "a.wav", second = home / "b.wav";
    for (const std::string& file : {first, second}) write(file, read(kSpeech));
    state.unfinished.add_outside({.path = second, .action = "compress_720", .batch = {}});
    {
        const std::ofstream copying(first, std::ios::app), too(second, std::ios::app);  // they wait for that
        ASSERT_TRUE(enqueue_paths(state, {first, second}));
        write(data / "config.json", R"({"switches": {"transcription": false, "compression": true}})");
    }
    for (int done = 0; done < 2; ++done) ASSERT_NE(event("job:done"), Json());
}

TEST_F(VoicesTest, AFileThatWentWhileTheProgramWasAwayIsToldToTheNextPage) {
    const std::string gone = home / "gone.wav";
    state.unfinished.add_outside({.path = gone, .action = "transcribe", .batch = {}});
    resume_jobs_at_start(state);
    EXPECT_EQ(queue_snapshot(state)["held"][0]["key"], gone);
}

TEST_F(VoicesTest, AQuestionWhoseFileIsGoneWhenItIsAnsweredIsNotAskedAgain) {
    for (const bool has_copy : {false, true}) {
        const std::string copy = home / "a_compressed.wav", file = record("a.wav", {"Анна"}, {});
        write(copy, "smaller");
        if (has_copy) {
            ASSERT_TRUE(record_files::modify_history_entry(file, [&](Json& stored) {
                stored.update({{"compressed", copy}, {"compressed_bytes", 7}, {"twin", mark_of(copy, 7)}});
                return true;
            }));
        }
        state.unfinished.add_outside({.path = file, .action = "transcribe", .batch = {}, .may_replace = "-"});
        hold(state, file, {"transcribe", ""});
        std::filesystem::remove(file);
        const std::ofstream copying(copy, std::ios::app);  // its job waits for that
        EXPECT_EQ(regenerate(state, file, true).has_value(), has_copy);
        EXPECT_FALSE(read(data / "queue.json").contains(file));
        cancel_job(state, copy);
    }
}

TEST_F(VoicesTest, ASeparationAnswersNoQuestionThatWaitsBehindIt) {
    const std::string file = record("a.wav", {"Анна"}, {kAnna}, {{"created_at", base::unix_seconds() + 60}});
    hold(state, file, {"transcribe", ""});
    EXPECT_TRUE(*rediarize(state, file, {}));
    EXPECT_EQ(event("job:queued")["mode"], "speakers") << "the text would be sent";
    ASSERT_NE(event("job:error"), Json());
}

TEST_F(VoicesTest, CorrectionsThatTheDiskRefusedAreNotReplacedWithoutAQuestion) {
    const std::string file = record("a.wav", {"Анна"}, {kAnna}, {{"created_at", base::unix_seconds() + 60}});
    {
        const FullDisk full(0);
        EXPECT_FALSE(save_speakers(state, file, {"Анна"}, [&] {
            return store::update_saved_transcript(file, {}, {{0, 1, "Привет", 0}}, {"Анна"}, {});
        }));
    }
    ASSERT_TRUE(enqueue_paths(state, {file}));
    EXPECT_EQ(event("job:held")["refusal"], "") << "a question";
}

TEST_F(VoicesTest, WhatIsCorrectedWhileItsFileIsHeardAnewIsNotReplacedWithoutAQuestion) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav";
    std::filesystem::copy(kSpeech, file);
    const auto heard = std::make_shared<std::atomic<int>>(0);
    AppState& own = *new AppState([=, events = events](const std::string& name, const Json& payload) {
        if (payload.value("stage", "") == "audio" && payload["pct"] == 0 && ++*heard % 2 == 0) {
            EXPECT_TRUE(store::update_saved_transcript(file, {}, {{0, 1, "Правка", {}}}, {}, {}));
        }
        events->send({name, payload});
    });
    auto is_corrected = [&] {
        return record_files::load_transcript(file)->at("utterances")[0]["text"] == "Правка";
    };
    ASSERT_TRUE(enqueue_paths(own, {file}));
    ASSERT_NE(event("job:done"), Json());
    for (const bool stays : {true, false}) {
        ASSERT_TRUE(enqueue_paths(own, {file}));
        EXPECT_EQ(event("job:held")["refusal"], "") << "a question";
        EXPECT_TRUE(is_corrected());
        if (stays) cancel_job(own, file);
        const int before = *heard;
        EXPECT_TRUE(*regenerate(own, file, true));
        ASSERT_NE(event("job:done"), Json());
        EXPECT_FALSE(is_corrected());
        EXPECT_EQ(*heard - before, stays) << "what waited for the answer needn't be heard again";
    }
}

TEST_F(VoicesTest, WhoLetsHisCorrectionsGoIsAskedAgainAboutLaterOnes) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav", list = data / "queue.json";
    std::filesystem::copy(kSpeech, file);
    const auto correct = [&](const std::string& text, const std::string& speaker) {
        const auto save = [&] {
            return store::update_saved_transcript(file, {}, {{0, 1, text, 0}}, {speaker}, {});
        };
        return save_speakers(state, file, {speaker}, save).has_value();
    };
    ASSERT_TRUE(enqueue_paths(state, {file}));
    ASSERT_NE(event("job:done"), Json());

    const auto asks = [&](AppState& own) {
        while (auto news = events->receive_for(std::chrono::minutes(2))) {
            if (news->first == "job:done") return false;
            if (news->first == "job:held") return cancel_job(own, file), true;
        }
        return ADD_FAILURE() << "no end", false;
    };
    std::string left;
    const auto is_asked_after = [&](const std::function<void()>& later) {
        EXPECT_TRUE(correct("Правка", "Анна"));
        {
            const std::ofstream copying(file, std::ios::app);  // it waits for that
            EXPECT_TRUE(*regenerate(state, file, true));
            left = read(list);
            later();
        }
        return asks(state);
    };
    EXPECT_TRUE(is_asked_after([&] { correct("Ещё одна", "Анна"); }));
    EXPECT_TRUE(is_asked_after([&] {
        const FullDisk full(0);
        EXPECT_FALSE(correct("Ещё одна", "Анна"));
    })) << "only the page has it";
    EXPECT_FALSE(is_asked_after([&] { correct("Правка", "Вера"); })) << "her voice brings the name back";

    EXPECT_TRUE(correct("Правка", "Анна"));
    EXPECT_FALSE(asks(start_with(left))) << "the yes holds through a restart";
}

TEST_F(VoicesTest, AFileIsHeardAndMadeSmallerAsWasChosenWhenItWasGiven) {
    const std::string file = home / "a.mkv", list = data / "queue.json";
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "color=s=640x640:r=1:d=30", "-i", kSpeech, file});
    const auto choose = [&](const char* language, int height) {
        write(data / "config.json", Json{{"language", language},
                                         {"compression", {{"height", height}}},
                                         {"switches", {{"compression", true}, {"diarization", false}}}}
                                        .dump());
    };
    const auto made = [&](AppState& own) {
        EXPECT_NE(event("job:done"), Json());
        const Json record = *record_files::load_transcript(file);
        const std::string language = record["lang"];
        EXPECT_EQ(own.models.loaded(own.models.lock())->choice.language, language);
        return language + ' ' +
               videos::run("ffprobe", {"-select_streams", "v", "-show_entries", "stream=height", "-of",
                                       "csv=p=0", record["compressed"]});
    };
    std::string left;
    {
        const std::ofstream copying(file, std::ios::app);  // it waits for that
        choose("en", 480);
        ASSERT_TRUE(enqueue_paths(state, {file}));
        left = read(list);
        choose("ru", 240);
    }
    EXPECT_EQ(made(state), "en 480\n");

    EXPECT_EQ(made(start_with(left)), "en 480\n") << "after a restart";

    ASSERT_TRUE(store::update_saved_transcript(file, {}, {{0, 1, "Правка", {}}}, {}, {}));
    choose("en", 480);
    ASSERT_TRUE(enqueue_paths(state, {file}));
    EXPECT_EQ(event("job:held")["refusal"], "") << "a question";
    choose("ru", 240);
    EXPECT_TRUE(*regenerate(state, file, true));
    EXPECT_EQ(made(state), "en 480\n") << "after the answer";
    EXPECT_TRUE(*regenerate(state, file, false, "both"));
    EXPECT_EQ(made(state), "ru 240\n") << "what is heard anew";
}

TEST_F(VoicesTest, ALinkIsHeardAsWasChosenForIt) {
    const auto choose = [&](const char* language) {
        write(data / "config.json",
              Json{{"language", language}, {"switches", {{"diarization", false}}}}.dump());
    };
    const auto heard_in = [&] {
        const Json record = *record_files::load_transcript(std::string(event("job:done")["file"]));
        return fmt::format("{} {}", std::string(record["lang"]), base::json_int(record, "num_speakers"));
    };
    const std::string slow = home / "slow", path = ::getenv("PATH");
    write(home / "bin/yt-dlp", fmt::format(R"(#!/bin/sh
[ "$1" != --version ] || exec echo 2099.01.01
[ "$2" != --verbose ] || exec echo yt_dlp_ejs >&2
while [ $# != 0 ]; do [ "$1" != -P ] || folder=$2; shift; done
while [ -e '{}' ]; do sleep 0.1; done
cp '{}' "$folder/sound.wav"
echo 'KV-MEDIA NA NA NA youtube "Доклад"'
echo "$folder/sound.wav")",
                                           slow, kSpeech.native()));
    ::chmod((home / "bin/yt-dlp").c_str(), 0755);
    ::setenv("PATH", fmt::format("{}:{}", (home / "bin").native(), path).c_str(), 1);
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    write(slow, "");
    choose("en");
    ASSERT_TRUE(state.links.transcribe_url("https://example.org/talk"));
    ASSERT_NE(event("job:start"), Json());
    choose_speakers(state, "https://example.org/talk", 2);
    const std::string left = read(data / "queue.json");
    choose("ru");
    std::filesystem::remove(slow);
    EXPECT_EQ(heard_in(), "en 2");

    start_with(left);
    EXPECT_EQ(heard_in(), "en 2") << "after a restart";
}

TEST_F(VoicesTest, TheNumberOfSpeakersThatWasToldForAFailedRunCountsForTheNext) {
    const std::string file = home / "a.wav";
    write(file, "no sound");
    {
        const std::ofstream copying(file, std::ios::app);  // it waits for that
        ASSERT_TRUE(enqueue_paths(state, {file}));
        choose_speakers(state, file, 2);
    }
    ASSERT_NE(event("job:error"), Json());
    const std::ofstream copying(file, std::ios::app);
    EXPECT_TRUE(*regenerate(state, file, false));
    const auto told = [&] { return queue_snapshot(state)["pending"][0].value("num_speakers", 0); };
    EXPECT_EQ(told(), 2);
    cancel_job(state, file);
    EXPECT_TRUE(*regenerate(state, file, false));
    EXPECT_EQ(told(), 0) << "who calls it off begins anew";
    cancel_job(state, file);

    choose_speakers(state, file, 2);
    record("a.wav", {"Анна"}, {});
    choose_speakers(state, file, 3);
    EXPECT_FALSE(state.told_speakers.get(file)) << "it would outlive the record, which tells it now";
}

TEST_F(VoicesTest, TheNumberOfSpeakersThatWasToldForAFileOfTheWatchedFolderOutlivesARestart) {
    write(data / "config.json", R"({"switches": {"diarization": false}})");
    const std::string file = home / "a.wav";
    std::filesystem::copy(kSpeech, file);
    std::string untold, told;
    {
        const std::ofstream copying(file, std::ios::app);  // it waits for that
        enqueue_job(state, file, "transcribe", "watch");
        untold = read(data / "queue.json");
        choose_speakers(state, file, 2);
        told = read(data / "queue.json");
    }
    EXPECT_FALSE(untold.contains(file)) << "the folder has a list of its own";
    ASSERT_NE(event("job:done"), Json());
    start_with(told);
    EXPECT_EQ(base::json_int(event("job:queued"), "num_speakers"), 2);
    ASSERT_NE(event("job:done"), Json());
}

TEST_F(VoicesTest, ASeparationCanBeStopped) {
    const std::string file = record("a.wav", {"Анна"}, {kAnna});
    const std::string path = ::getenv("PATH");
    write(home / "bin/ffmpeg", "#!/bin/sh\nexec sleep 600");
    ::chmod((home / "bin/ffmpeg").c_str(), 0755);
    ::setenv("PATH", fmt::format("{}:{}", (home / "bin").native(), path).c_str(), 1);
    base::ScopeGuard restore([&] { ::setenv("PATH", path.c_str(), 1); });
    state.recognised.put(file, {.words = {{"раз", 1, 2}}, .duration_sec = 60, .voices = {}});
    ASSERT_TRUE(rediarize(state, file, {}));
    EXPECT_EQ(event("job:stage")["stage"], "speakers");
    EXPECT_FALSE(enqueue_paths(state, {file}));
    EXPECT_FALSE(state.unfinished.find_outside(file)) << "the next start would hear it again";
    EXPECT_EQ(cancel_job(state, file), "active");
    EXPECT_EQ(event("job:cancelled")["key"], file);
    EXPECT_FALSE(state.queue.holds(file));
    EXPECT_EQ(names_of(file), Names{"Анна"});
}

TEST_F(VoicesTest, TheLastNumberOfSpeakersThatWasToldCounts) {
    const std::string call = record("call.wav", {"Спикер 1"}, {kVera}, {{"kind", "call"}});
    call_voices(call, {kAnna, kOleg, kVera});
    {
        std::optional<SilentFile> disk(call);
        auto asked =
            base::Worker<bool>::start("kv-test", [&] { return rediarize(state, call, 2).has_value(); });
        ASSERT_TRUE(eventually([&] { return disk->is_awaited(); }));
        choose_speakers(state, call, 3);
        disk.reset();
        EXPECT_TRUE(*asked->take());
    }
    EXPECT_EQ(event("job:done")["names"].size(), 3u);

    // Told while a video was made smaller, which the next start goes on with.
    const std::string film = home / "a.mkv";
    videos::run("ffmpeg", {"-f", "lavfi", "-i", "color=s=320x320:r=1:d=4", film});
    Json members = {{"key", film}, {"file", film}, {"names", {"Спикер 1"}}};
    members.update(source_members(film, *base::file_stamp(film)));
    ASSERT_TRUE(record_files::upsert_history_entry(members));
    write(data / "compressing.json", Json::array({{{"src", film}, {"height", 240}}}).dump());
    write(data / "queue.json", "[]");
    AppState& next =
        start_with(Json::array({{{"path", film}, {"action", "compress_240"}, {"speakers", 2}}}).dump());
    diar::FileVoices voices{.voices = {{kAnna, kAnna, 0, 1}, {kOleg, kOleg, 2, 3}},
                            .turns = {{0, 1, 0}, {2, 3, 1}}};
    next.recognised.put(
        film, {.words = {{"раз", 0, 1}, {"два", 2, 3}}, .duration_sec = 4, .voices = std::move(voices)});
    resume_compressions_at_start(next);
    for (const size_t speakers : {1, 2}) EXPECT_EQ(event("job:done")["names"].size(), speakers);
    EXPECT_FALSE(next.told_speakers.get(film)) << "another run has its own";

    next.told_speakers.put(film, 2);  // as at a start whose disk isn't there yet
    ASSERT_TRUE(save_speakers(next, film, {"Спикер 1"},
                              [&] { return store::update_saved_transcript(film, {}, {}, {"Спикер 1"}, 3); }));
    EXPECT_FALSE(next.told_speakers.get(film)) << "the record tells it";
}

TEST_F(VoicesTest, AFirstTextThatWasNotSavedIsSavedWhenItsSpeakersAreToldApartAnew) {
    const std::string file = home / "a.wav";
    std::filesystem::copy(kSpeech, file);
    EXPECT_FALSE(*rediarize(state, file, 2)) << "its record was deleted just now";
    EXPECT_EQ(event("job:cancelled")["key"], file);
    state.unsaved.put(file, {});
    EXPECT_TRUE(*rediarize(state, file, 2));
    EXPECT_NE(event("job:done"), Json());
}
