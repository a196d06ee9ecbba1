#include "diar/voice_base.h"

#include "support/temp_home.h"

class VoiceBaseTest : public TempHome {
protected:
    diar::VoiceBase load(std::string_view text) {
        write(file, text);
        return diar::load_voice_base(file);
    }
    std::filesystem::path file = data / "speakers.json";
    std::filesystem::path copy = data / "speakers.json.broken";
};

TEST_F(VoiceBaseTest, SavedVoicesComeBackAtTheNextStart) {
    auto base = diar::load_voice_base(file);
    EXPECT_TRUE(base.db.speakers.empty());
    base.db.speakers.push_back({"Анна", {0.1235f, -2}, 3});
    ASSERT_TRUE(diar::save_voice_base(base));
    EXPECT_THAT(read(file), testing::HasSubstr("0.1235,"));
    auto again = diar::load_voice_base(file);
    ASSERT_EQ(again.db.speakers.size(), 1u);
    EXPECT_EQ(again.db.speakers[0].name, "Анна");
    EXPECT_EQ(again.db.speakers[0].centroid, (std::vector<float>{0.1235f, -2}));
    EXPECT_EQ(again.db.speakers[0].count, 3u);
}

TEST_F(VoiceBaseTest, OlderFormsAreRead) {
    auto base = load(
        R"(["3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common", [["a", [1, 2]], {"name": "b", "centroid": [], "x": 1}]])");
    ASSERT_EQ(base.db.speakers.size(), 2u);
    EXPECT_EQ(base.db.speakers[0].count, 1u);
    EXPECT_TRUE(load("{}").db.speakers.empty());
    EXPECT_FALSE(std::filesystem::exists(copy));
}

TEST_F(VoiceBaseTest, WhatCannotBeUsedIsKeptAside) {
    for (const char* text : {R"({"speakers": [],})", "\xff", R"({"speakers": [{"name": "a"}]})",
                             R"({"embedder": "other", "speakers": [{"name": "a", "centroid": [1]}]})"}) {
        EXPECT_TRUE(load(text).db.speakers.empty()) << text;
        EXPECT_EQ(read(copy), text);
    }
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);  // there, but unreadable
    auto unreadable = diar::load_voice_base(file);
    EXPECT_FALSE(diar::save_voice_base(unreadable));
}

TEST_F(VoiceBaseTest, VoicesAreRecognisedAndAveraged) {
    diar::Db db;
    diar::add_voice(db, " Анна ", {1, 0});
    diar::add_voice(db, "Пётр", {0, 1});
    diar::add_voice(db, "АННА", {0.8f, 0.6f});
    ASSERT_EQ(db.speakers.size(), 2u);
    EXPECT_EQ(db.speakers[0].name, "Анна");
    EXPECT_EQ(db.speakers[0].count, 2u);
    EXPECT_FLOAT_EQ(db.speakers[0].centroid[0], 0.9f);
    EXPECT_EQ(diar::match_saved_voice(db, {1, 0.2f}, 0.75f)->name, "Анна");
    EXPECT_EQ(diar::match_saved_voice(db, {0, 2}, 1)->name, "Пётр");
    EXPECT_FALSE(diar::match_saved_voice(db, {-1, 0}, 0.75f));
    EXPECT_FALSE(diar::match_saved_voice(db, {1, 0, 0}, 0.75f));  // of another embedder
    EXPECT_FALSE(diar::match_saved_voice(db, {0, 0}, 0.75f));
    diar::add_voice(db, "анна", {1, 2, 3});
    EXPECT_EQ(db.speakers[0].centroid.size(), 3u);
    EXPECT_EQ(db.speakers[0].count, 1u);
}

TEST_F(VoiceBaseTest, ARenamedVoiceJoinsTheOneOfThatName) {
    diar::Db db{.speakers = {{"a", {1, 0}, 1}, {"b", {0, 1}, 3}, {"c", {1}, 2}}};
    EXPECT_FALSE(diar::rename_voice(db, " a", "b"));
    ASSERT_TRUE(diar::rename_voice(db, "A", "B"));
    ASSERT_EQ(db.speakers.size(), 2u);
    EXPECT_EQ(db.speakers[0].name, "B");
    EXPECT_EQ(db.speakers[0].count, 4u);
    EXPECT_EQ(db.speakers[0].centroid, (std::vector<float>{0.25f, 0.75f}));
    ASSERT_TRUE(diar::rename_voice(db, "c", "b"));  // can't be compared: the target's voice stays
    EXPECT_EQ(db.speakers[0].centroid.size(), 2u);
    EXPECT_EQ(db.speakers[0].count, 6u);
    ASSERT_TRUE(diar::rename_voice(db, "b", "B "));  // the same record in another spelling
    EXPECT_EQ(db.speakers[0].count, 6u);
    EXPECT_TRUE(diar::remove_voice(db, "b "));
    EXPECT_FALSE(diar::remove_voice(db, "b "));
}

TEST_F(VoiceBaseTest, OneNameMayBeSpelledInTwoWays) {
    diar::Db db;
    for (const char* name : {"Артём", "артем"}) diar::add_voice(db, name, {1, 0}, name);
    ASSERT_EQ(db.speakers.size(), 1u);
    EXPECT_EQ(db.speakers[0].count, 2u);
    EXPECT_TRUE(diar::comes_from(db, "Артем", "артем"));

    db.speakers.push_back({"Артем", {0, 1}, 5});  // by an earlier version, which took him for another one
    diar::Db same = db;
    EXPECT_TRUE(diar::remove_voice(db, "Артем"));
    EXPECT_EQ(db.speakers.at(0).count, 2u);
    EXPECT_TRUE(diar::rename_voice(same, "Артем", "Артём"));
    ASSERT_EQ(same.speakers.size(), 1u);
    EXPECT_EQ(same.speakers[0].count, 7u);
}
