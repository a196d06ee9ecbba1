#include "store/store.h"

#include <set>

#include "logs/logs.h"
#include "record_files/remains.h"
#include "support/desktop_data.h"
#include "support/temp_home.h"

using base::Json;
namespace fs = std::filesystem;

namespace {

class Store : public TempHome {
protected:
    Store() { logs::start(data / "logs"); }

    void record(const std::string& name, const Json& value) {
        write(history / (name + ".json"), value.dump());
    }
    Json stored(const std::string& name) { return Json::parse(read(history / (name + ".json"))); }
    static Json page(const Json& cursor = nullptr) {
        auto before = cursor.is_null() ? std::nullopt : std::optional(*store::read_cursor(cursor));
        return Json::parse(store::history_page(before));
    }
    std::string log() { return read(logs::log_path()); }

    fs::path history = data / "transcripts";
};

TEST_F(Store, PagesLoseNothingWhenRecordsGo) {
    EXPECT_EQ(store::history_page({}),
              R"({"items":[],"nextCursor":null,"total":0,"kinds":[],"unreadable":0})");
    write(record_files::history_dir(), "");  // a folder that can't be opened, as one of another account
    EXPECT_EQ(page()["unreadable"], 1);
    fs::remove(record_files::history_dir());
    fs::create_directories(record_files::history_dir());
    fs::create_symlink("/proc/self/mem", record_files::history_dir() / "1.json");  // nobody can read that
    fs::create_directories(record_files::history_dir() / "2.json");                // no record
    EXPECT_EQ(page()["unreadable"], 1);
    fs::remove(record_files::history_dir() / "2.json");
    fs::remove(record_files::history_dir() / "1.json");
    for (int i = 0; i < 250; ++i)
        record(fmt::format("{:03}", i), {{"key", fmt::format("/{}", i)}, {"created_at", 1000 + i / 2}});
    Json first = page();
    EXPECT_EQ(first["items"].size(), 100u);
    EXPECT_EQ(first["items"][0]["key"], "/249");
    EXPECT_EQ(first["items"][0]["record_id"], "249.json");
    EXPECT_EQ(first["total"], 250);
    EXPECT_EQ(first["nextCursor"].dump(), R"({"createdAt":1075,"file":"150.json"})");

    ASSERT_TRUE(*store::delete_history_entry("/150", {}, false));
    write(history / "149.json", "{");  // unreadable: the page is filled up with the next ones
    Json second = page(first["nextCursor"]);
    EXPECT_EQ(second["items"].size(), 100u);
    EXPECT_EQ(second["items"][0]["key"], "/148");
    Json last = page({second["nextCursor"]["createdAt"], second["nextCursor"]["file"]});
    EXPECT_EQ(last["items"].size(), 49u);
    EXPECT_EQ(last["items"].back()["key"], "/0");
    EXPECT_EQ(last["nextCursor"], nullptr);
    EXPECT_EQ(store::history_total(), 248u);
    for (Json bad : {Json{{"createdAt", -1}, {"file", "a"}}, Json{{"createdAt", 1}}, Json::array({1, "a", 2}),
                     Json("a")})
        EXPECT_FALSE(store::read_cursor(bad)) << bad;
}

TEST_F(Store, PagesBeginWithWhatWasChangedLast) {
    for (int i = 0; i < 150; ++i)
        record(fmt::format("{:03}", i), {{"key", fmt::format("/{}", i)}, {"created_at", 1000 + i}});
    ASSERT_TRUE(store::rename_history("/7", {}, "Планёрка"));
    const Json first = page(), second = page(first["nextCursor"]);
    EXPECT_EQ(first["items"][0]["key"], "/7");
    EXPECT_EQ(first["items"][1]["key"], "/149");
    EXPECT_EQ(first["items"].size() + second["items"].size(), 150u);  // none twice
}

TEST_F(Store, ListHoldsTheNewest400) {
    for (int i = 0; i < 401; ++i) record(std::to_string(i), {{"created_at", i}});
    Json rows = Json::parse(store::history_list());
    ASSERT_EQ(rows.size(), 400u);
    EXPECT_EQ(rows[0]["created_at"], 400);
    EXPECT_EQ(rows[399]["created_at"], 1);
    EXPECT_THAT(log(), testing::HasSubstr(
                           "[WARN] история: показываем 400 из 401 записей — остальные лежат на диске"));
}

TEST_F(Store, SearchIgnoresCaseAndCountsEverything) {
    for (int i = 0; i < 201; ++i) record(std::to_string(i), {{"names", {"Анна Ёлкина"}}, {"created_at", i}});
    record("x", {{"title", "другое"}});
    Json found = Json::parse(store::history_search("  ЁЛКИНА\t"));
    EXPECT_EQ(found["items"].size(), 200u);
    EXPECT_EQ(found["matches"], 201);
    Json rest = Json::parse(store::history_search("елкина", *store::read_cursor(found["nextCursor"])));
    ASSERT_EQ(rest["items"].size(), 1u);
    EXPECT_EQ(rest["items"][0]["created_at"], 0);
    EXPECT_EQ(rest["nextCursor"], nullptr);
    EXPECT_EQ(store::history_search(" \n"), R"({"items":[],"nextCursor":null,"matches":0})");
}

TEST_F(Store, SearchFindsAllOfAKind) {
    record("1", {{"created_at", 1}, {"kind", "call"}, {"video", "/v.mp4"}, {"title", "Смета"}});
    record("2", {{"created_at", 2}, {"video", ""}});
    record("3", {{"created_at", 3}, {"compress_only", true}});
    record("6", {{"created_at", 6}, {"compressed", "/v_compressed.mp4"}});
    record("4", {{"created_at", 4}, {"kind", "call"}});
    record("5", {{"created_at", 5}, {"kind", "dictation"}, {"text", "смета"}});
    auto found = [](const std::string& query, const std::string& kind) {
        std::string times;
        const Json answer = Json::parse(store::history_search(query, {}, kind));
        for (const Json& item : answer["items"]) times += item["created_at"].dump();
        return times;
    };
    EXPECT_EQ(found("", "call"), "41");
    EXPECT_EQ(found("смета", "call"), "1");
    EXPECT_EQ(found("", "video"), "61");
    EXPECT_EQ(found("", "file"), "62");
    EXPECT_EQ(found("", "compress"), "3");
    EXPECT_EQ(page()["kinds"], Json({"call", "compress", "dictation", "file", "video"}));
}

TEST_F(Store, EditsChangeOneRecordInPlace) {
    record("old", {{"key", "/a"}, {"created_at", 1}, {"num_speakers", 3}});
    record("new", {{"key", "/a"}, {"created_at", 2}});
    EXPECT_EQ(store::rename_history("/a", {}, "  Мой \n  созвон ").value(), "Мой созвон");
    EXPECT_EQ(stored("new")["title"], "Мой созвон");
    EXPECT_TRUE(stored("new")["updated_at"].is_number());
    EXPECT_EQ(store::rename_history("/a", 2, " ").value(), "");
    EXPECT_FALSE(stored("new").contains("title"));
    std::string letters;
    for (int i = 0; i < 300; ++i) letters += "я";
    EXPECT_EQ(store::rename_history("/a", 1, letters).value(), letters.substr(0, 400));
    EXPECT_EQ(store::rename_history("/a", 3, "x").error().text, "запись не найдена в истории");

    auto saved =
        store::update_saved_transcript("/a", 1, {{0.1235f, 2, "Да", {}}, {2, 3, "Нет", 1}}, {"Анна"}, {});
    EXPECT_EQ(saved.value()["record_id"], "old.json");
    EXPECT_EQ(stored("old")["utterances"].dump(), R"([{"end":2.0,"speaker":null,"start":0.1235,"text":"Да"},)"
                                                  R"({"end":3.0,"speaker":1,"start":2.0,"text":"Нет"}])");
    EXPECT_EQ(stored("old")["num_speakers"], 3);
    EXPECT_TRUE(stored("old")["corrected"]);
}

TEST_F(Store, AnotherNumberOfVoicesAloneIsNoCorrection) {
    struct Case {
        const char* text;
        const char* name;
        int count;
        bool is_correction;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"Да", "Анна", 3, false},
             {"Нет", "Анна", 3, true},
             {"Да", "Борис", 3, true},
             {"Да", "Анна", 2, true},  // a speaker's name may be there before the page saves it
         }) {
        record("a", {{"key", "/a"},
                     {"created_at", 1},
                     {"num_speakers", 2},
                     {"names", {"Анна"}},
                     {"utterances", {{{"start", 0.1235}, {"end", 2}, {"text", "Да"}, {"speaker", 0}}}}});
        ASSERT_TRUE(store::update_saved_transcript("/a", 1, {{0.1235f, 2, c.text, 0}}, {c.name}, c.count));
        EXPECT_EQ(stored("a")["num_speakers"], c.count);
        EXPECT_EQ(stored("a").contains("corrected"), c.is_correction) << c.text << c.name << c.count;
    }
}

TEST_F(Store, DeletionTakesWhatBelongsToTheRecord) {
    fs::path video = home / "Видео/X.MOV";
    fs::path own = data / "Расшифровки/x.md", users = home / "x.md", words = record_files::words_path("/a"),
             answers = record_files::answers_path("2.json");
    for (const fs::path& file :
         {video, home / "Видео/.korvel/X.sys.m4a", home / "Видео/X.mic.m4a", own, users, words, answers})
        write(file, "x");
    record("1", {{"key", "/a"}, {"created_at", 1}, {"app_md", own}});
    write(data / "config.json", Json{{"recording", {{"dir", video.parent_path()}}}}.dump());
    const fs::path before = home / "Раньше/X.MOV";  // the user has moved it
    record("2", {{"key", "/a"}, {"created_at", 2}, {"video", before}, {"app_md", users}});
    EXPECT_FALSE(*store::delete_history_entry("/a", 3, true));
    auto deleted = store::delete_history_entry("/a", {}, true);
    ASSERT_TRUE(deleted) << deleted.error().text;
    EXPECT_TRUE(fs::is_empty(home / "Видео"));
    EXPECT_TRUE(fs::exists(users));
    EXPECT_TRUE(fs::exists(own));
    EXPECT_FALSE(fs::exists(words));
    EXPECT_FALSE(fs::exists(answers));
    EXPECT_TRUE(*store::delete_history_entry("/a", {}, true));
    EXPECT_FALSE(fs::exists(own));
    EXPECT_TRUE(fs::is_empty(history));
}

TEST_F(Store, ARecordingLeavesNothingButWhatIsNotItsOwn) {
    using Names = std::set<std::string>;
    const Names notes = {"a.cursor.jsonl",      "a.voices.json",         "a.exports.json",
                         "a.video-edit.json",   "a.video-edit.json.bad", "a.video-bg.png",
                         "a.video-music-2.mp3", "a.video-vst-x1.state"},
                sound = {"a.wav", "a.mic.wav", "a.sys.wav"},
                pieces = {"a.video.mp4",           "a.video.12.mp4", "a.camera.1.mp4",
                          "a.camera.1.ffmpeg.log", "a.sys48.pcm",    "a.mic48.clean.pcm"},
                others = {"a.md", "a.compressed.mp4", "a.us.wav", "a.us.cursor.jsonl", "a (2).wav"};
    auto with = [](std::initializer_list<Names> groups) {
        Names all;
        for (const Names& group : groups) all.insert(group.begin(), group.end());
        return all;
    };
    const Names all = with({notes, sound, pieces, others});
    const fs::path folder = record_files::calls_dir(), key = folder / "a.wav";
    auto left_by = [&](Json members, bool with_video) {
        for (const std::string& name : all) write(folder / name, "x");
        members["key"] = key;
        record("1", members);
        EXPECT_TRUE(*store::delete_history_entry(key, {}, with_video));
        Names left;
        for (const auto& file : fs::directory_iterator(folder)) left.insert(file.path().filename());
        return left;
    };
    EXPECT_EQ(left_by({{"kind", "call"}}, true), others);
    EXPECT_TRUE(fs::exists(desktop.folder / "Trash/files/a.video.mp4"));
    EXPECT_EQ(left_by({{"kind", "call"}}, false), with({sound, pieces, others}));
    EXPECT_EQ(left_by({{"kind", "call"}, {"video_pending", true}, {"video_error", "away"}}, true), others);
    EXPECT_EQ(left_by({{"kind", "call"}, {"in_progress", true}}, false), all);
    EXPECT_EQ(left_by({{"kind", "file"}}, true), all) << "a file that the user has put there";
    record("older", {{"key", key}, {"kind", "call"}});
    EXPECT_EQ(left_by({{"kind", "call"}, {"created_at", 5}}, true), all);
}

TEST_F(Store, AFileOfTheUsersLosesOnlyItsEdit) {
    const fs::path video = home / "v.mp4";
    write(video, "x");
    record("1", {{"key", video}, {"file", video}});
    const fs::path project = record_files::resolve_record(video)->work.replace_extension("video-edit.json");
    write(project, "{}");
    EXPECT_TRUE(*store::delete_history_entry(video, {}, true));
    EXPECT_FALSE(fs::exists(project));
    EXPECT_TRUE(fs::exists(video));
}

TEST_F(Store, TheUsersCopyStaysKnownWithoutTheNameOfWhatWasDeleted) {
    const fs::path file = home / "Иванова.mp4", copy = home / "Заметки/1.md", other = home / "Заметки/2.md",
                   gone = home / "gone.md";
    for (const fs::path& each : {copy, other, gone}) {
        write(each, "текст");
        ASSERT_TRUE(record_files::claim_copy(each, file, "текст"));
    }
    fs::remove(gone);
    const Json last = {{"key", file}, {"file", file}, {"created_at", 3}, {"saved_md", copy}};
    for (Json each = last; int number : {1, 2, 3}) {
        each["created_at"] = number;
        each["saved_md"] = number == 1 ? other : copy;
        each["app_md"] = gone;
        record(std::to_string(number), each);
    }
    for (uint64_t number : {1, 2}) EXPECT_TRUE(*store::delete_history_entry(file, number, false));
    EXPECT_EQ(record_files::own_copy(last, "saved_md"), copy) << "another record has it, too";
    EXPECT_TRUE(*store::delete_history_entry(file, 3, false));
    for (const fs::path& each : {copy, other, gone})
        EXPECT_FALSE(read(record_files::copy_owner_path(each)).contains("Иванова")) << each;
    EXPECT_TRUE(record_files::is_untouched_copy_of(file, copy));
}

TEST_F(Store, ACopyOfAnEarlierVersionGoesWithItsRecord) {
    const fs::path file = home / "talk.wav", copy = record_files::transcript_copies_dir() / "talk.md";
    write(copy, "текст");
    ASSERT_TRUE(record_files::claim_copy(copy, file, "текст"));
    const std::string note = read(record_files::copy_owner_path(copy));
    write(record_files::copy_owner_path(copy), note.substr(0, note.find('\n') + 1) + file.native());
    record("1", {{"key", file}, {"file", file}, {"app_md", copy}});
    EXPECT_TRUE(*store::delete_history_entry(file, {}, false));
    EXPECT_FALSE(fs::exists(copy));
}

TEST_F(Store, OnlyVideosGoToTheTrash) {
    fs::path sound = home / "звук.wav";
    write(sound, "x");
    record("1", {{"key", "/a"}, {"video", sound}});
    EXPECT_TRUE(*store::delete_history_entry("/a", {}, true));
    EXPECT_TRUE(fs::exists(sound));
    EXPECT_THAT(log(), testing::HasSubstr("» не ролик — в Корзину не отправляю"));

    fs::path video = home / "v.mp4";
    write(video, "x");
    record("2", {{"key", "/b"}, {"video", video}});
    const fs::path call = record_files::calls_dir() / "a.wav";
    write(call, "x");
    record("3", {{"key", call}, {"kind", "call"}});
    fs::remove_all(desktop.folder / "Trash");
    write(desktop.folder / "Trash", "in the way");
    auto deleted = store::delete_history_entry("/b", {}, true);
    EXPECT_THAT(store::delete_history_entry(call, {}, true).error().text,
                testing::StartsWith("Звук не ушёл в Корзину"));
    ASSERT_FALSE(deleted);
    EXPECT_EQ(deleted.error().text,
              "Ролик не ушёл в Корзину — возможно, он открыт в плеере. Запись не удалена.");
    EXPECT_TRUE(fs::exists(video) && fs::exists(call));
    EXPECT_EQ(store::history_total(), 2u);
    for (const std::string& key : {std::string("/b"), call.string()})
        EXPECT_TRUE(*store::delete_history_entry(key, {}, true, true));  // the user has agreed to do without
    EXPECT_FALSE(fs::exists(video) || fs::exists(call));
    fs::remove(desktop.folder / "Trash");
}

}  // namespace
