#include "record_files/record_files.h"

#include <thread>

#include "config/config.h"
#include "record_files/header.h"
#include "record_files/remains.h"
#include "record_files/side_files.h"
#include "support/full_disk.h"
#include "support/silent_folder.h"
#include "support/temp_home.h"

using base::Json;
namespace fs = std::filesystem;

namespace {

class Records : public TempHome {
protected:
    Json upsert(const Json& entry) {
        auto written = record_files::upsert_history_entry(entry);
        EXPECT_TRUE(written) << written.error().text;
        return written ? *written : Json();
    }
    std::vector<std::string> files() {
        std::vector<std::string> names;
        for (auto& entry : fs::directory_iterator(history)) names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
    record_files::Entries index() {
        record_files::HistoryLock lock;
        return record_files::build_history_index(lock, history);
    }
    fs::path history = data / "transcripts";
    fs::path index_file = data / "transcripts-index.json";
};

TEST_F(Records, FilesAreNamedAfterTimeAndMedia) {
    std::string emoji, letters(70, 'a');
    for (int i = 0; i < 60; ++i) emoji += "𝔸";  // letters of four bytes
    const std::pair<Json, std::string> cases[] = {
        {{{"file", "/m/Созвон 12:30 · Zoom!.wav"}}, "1700000000-Созвон 1230  Zoom.json"},
        {{{"file", "/other/Созвон 12:30 · Zoom!.wav"}}, "1700000000-2-Созвон 1230  Zoom.json"},
        {{{"kind", "call"}}, "1700000000-созвон.json"},
        {{{"kind", "dictation"}, {"file", ""}}, "1700000000-надиктовка.json"},
        {Json::object(), "1700000000-запись.json"},
        {{{"file", "/m/!!!.wav"}}, "1700000000-.json"},
        {{{"file", "/m/" + letters}}, "1700000000-" + letters.substr(0, 60) + ".json"},
        {{{"file", "/m/" + emoji}}, "1700000000-" + emoji.substr(0, 180) + ".json"},
    };
    for (auto [entry, name] : cases) {
        entry["created_at"] = 1700000000;
        entry["key"] = "";
        upsert(entry);
        EXPECT_TRUE(fs::exists(history / name)) << name;
    }
    for (Json bad : {Json(-5), Json(1.5), Json("1")})
        EXPECT_GT(upsert({{"created_at", bad}})["created_at"], 1700000000);
}

TEST_F(Records, UpdatesKeepWhatTheUserAndTheRecorderStored) {
    upsert({{"key", "C:\\Видео\\A.mp4"},
            {"created_at", 5},
            {"kind", "call"},
            {"title", "Планёрка"},
            {"video", "/v.mp4"},
            {"in_progress", true},
            {"text", "старый"}});
    Json second =
        upsert({{"key", "c:/видео/a.MP4"}, {"created_at", 6}, {"kind", "dictation"}, {"title", nullptr}});
    EXPECT_EQ(second, Json({{"key", "C:\\Видео\\A.mp4"},
                            {"created_at", 6},
                            {"kind", "call"},
                            {"title", "Планёрка"},
                            {"record_id", "5-созвон.json"}}));
    EXPECT_EQ(files().size(), 1u);
    upsert({{"key", "C:\\Видео\\A.mp4"}, {"video", "/w.mp4"}});
    Json fourth = upsert({{"key", "C:\\Видео\\A.mp4"}, {"title", ""}});
    EXPECT_EQ(fourth["video"], "/w.mp4");  // nothing is in progress any more
    EXPECT_EQ(fourth["title"], "");

    upsert({{"key", "/a "}});
    upsert({{"key", "/a"}});
    upsert({{"key", "/A"}});
    EXPECT_EQ(files().size(), 4u);
}

TEST_F(Records, HoldOnlyWhatIsOnThePageOfMembers) {
    upsert({{"key", "/a"}});
    EXPECT_DEATH(upsert({{"key", "/a"}, {"mood", "good"}}), "mood = \"good\" isn't on the page");
    EXPECT_DEATH(upsert({{"key", "/a"}, {"title", 5}}), "title = 5");
    write(history / "1-b.json", R"({"key": "/b", "mood": "good"})");  // by a later version
    auto title = [](Json& record) { return (record["title"] = "Б").is_string(); };
    EXPECT_EQ((**record_files::modify_history_entry("/b", title))["mood"], "good");
}

TEST_F(Records, EditsAtOnceLoseNothing) {
    upsert({{"key", "/a.mp4"}, {"created_at", 5}});
    std::vector<std::jthread> editors;
    for (int i = 0; i < 4; ++i)
        editors.emplace_back([i] {
            for (int n = 0; n < 10; ++n)
                (void)record_files::modify_history_entry("/a.mp4", [&](Json& record) {
                    record["text_tries"] = base::json_int(record, "text_tries") + 1;
                    record["ai"][std::to_string(i)] = true;
                    return true;
                });
        });
    editors.clear();
    Json record = *record_files::load_transcript("/a.mp4");
    EXPECT_EQ(record["text_tries"], 40);
    EXPECT_EQ(record["ai"].size(), 4u);
    EXPECT_EQ(record["created_at"], 5);
    auto missing = record_files::modify_history_entry("/b.mp4", [](Json&) { return true; });
    ASSERT_TRUE(missing);
    EXPECT_FALSE(*missing);
}

TEST_F(Records, TheirIdLeadsToThemWhateverTheirPath) {
    const std::string id = upsert({{"key", "/REC.wav"}, {"created_at", 5}})["record_id"];
    auto edit_of = [](const std::string& key) {
        return record_files::companion_path(record_files::imported_anchor(key), record_files::kProject);
    };
    auto edit = [](const std::string& key) {  // it names its music by the file's name
        return fmt::format(R"({{"music": "{}.video-music-1.mp3"}})",
                           record_files::imported_anchor(key).stem().native());
    };
    write(edit_of("/REC.wav"), edit("/REC.wav"));
    const auto apart = record_files::set_apart(*record_files::load_transcript("/REC.wav"));
    ASSERT_TRUE(*apart);
    EXPECT_EQ((**apart)["record_id"], id);
    const std::string key = base::json_string(**apart, "key");
    EXPECT_EQ(read(edit_of(key)), edit(key));
    EXPECT_FALSE(fs::exists(edit_of("/REC.wav"))) << "the next recording would get it";
    upsert({{"key", "/REC.wav"}, {"created_at", 6}});
    auto title = [](Json& record) { return (record["title"] = "Первая").is_string(); };
    ASSERT_TRUE(*record_files::modify_history_entry(id, title, 4));  // it may have had another time before
    EXPECT_EQ(record_files::load_transcript(id)->at("title"), "Первая");
    EXPECT_FALSE(record_files::load_transcript("/REC.wav")->contains("title"));
    EXPECT_FALSE(read(history / id).contains("record_id"));  // a copied file would bring another's
}

TEST_F(Records, OfTwoThatFollowARecordingToItsPathOneGetsIt) {
    const Json one = upsert({{"key", "/one.wav"}}), two = upsert({{"key", "/two.wav"}});
    EXPECT_TRUE(*record_files::follow_recording(one, "/new.wav"));
    EXPECT_FALSE(*record_files::follow_recording(two, "/new.wav"));
    EXPECT_FALSE(*record_files::set_apart(one)) << "it has left that path already";
    EXPECT_EQ(Json(record_files::record_id("/new.wav")), one["record_id"]);
    EXPECT_EQ(Json(record_files::record_id("/two.wav")), two["record_id"]);
}

TEST_F(Records, KeepTheCopiesThatWereMovedWithTheirRecordings) {
    const std::map<std::string, std::string> places{{"a", "new"}, {"b", "old"}, {"c", "old"}, {"d", "old"}};
    for (const auto& [name, place] : places) {
        const fs::path copy = home / "old" / (name + ".md"), recording = home / "old" / (name + ".wav");
        ASSERT_TRUE(record_files::claim_copy(copy, recording, "text"));
        write(copy, "text");
        upsert({{"key", recording}, {"file", recording}, {"saved_md", copy}});
    }
    fs::rename(home / "old", home / "new");
    write(home / "new/b.md", "the user's");
    fs::remove(home / "new/c.md");
    write(home / "old/d.md", "text");  // and a copy of it beside the recording
    for (const auto& [name, place] : places) {
        const Json record = *record_files::load_transcript((home / "old" / (name + ".wav")).native());
        const auto moved = record_files::follow_recording(record, home / "new" / (name + ".wav"));
        EXPECT_EQ((**moved)["saved_md"], (home / place / (name + ".md")).native());
    }
    EXPECT_FALSE(fs::exists(record_files::copy_owner_path(home / "old/a.md"))) << "it names the recording";
}

TEST_F(Records, IndexReadsOnlyWhatChanged) {
    write(history / "1-a.json",
          R"({"key": "/a", "created_at": 1700000000.9, "names": ["Анна", null, "Олег", ["x"]]})");
    write(history / "2-b.json",
          R"({"key": "/b", "app_md": "/b.md", "created_at": -5, "video_pending": true, "utterances": []})");
    write(history / "3-c.json", "{\"key\"");
    for (const char* other : {"a.JSON", ".json", "a.json.bak", "notes.txt"}) write(history / other, "{}");
    EXPECT_EQ(record_files::known_records(record_files::HistoryLock(), 0)->size(), 0);
    auto entries = index();
    ASSERT_EQ(entries->size(), 2u);
    EXPECT_EQ(entries->at(0).created_at, 1700000000u);
    EXPECT_EQ(entries->at(0).search, "a анна олег");
    EXPECT_EQ(entries->at(1).created_at, 0u);
    std::string stored = read(index_file);
    EXPECT_THAT(stored, testing::StartsWith(R"([{"file":"1-a.json","size":)"));
    EXPECT_THAT(
        stored,
        testing::HasSubstr(
            R"(,"created_at":0,"updated_at":0,"key":"/b","search":"b","names":"","source":"","twin":"","copy":"/b.md","kind":"file","unfinished":true}])"));

    // A lasting invalid file doesn't make the index file be written again.
    fs::remove(index_file);
    EXPECT_EQ(index(), entries);
    EXPECT_FALSE(fs::exists(index_file));

    // Same size and time: an outside change stays unseen, one of our own never.
    auto time = fs::last_write_time(history / "1-a.json");
    std::string text = read(history / "1-a.json");
    write(history / "1-a.json", text.replace(text.find("/a"), 2, "/x"));
    fs::last_write_time(history / "1-a.json", time);
    EXPECT_EQ(index(), entries);
    for (const char* key : {"/y", "/z"}) {
        ASSERT_TRUE(record_files::write_history_file(record_files::HistoryLock(), history / "1-a.json",
                                                     {{"key", key}, {"created_at", 7}}));
        fs::last_write_time(history / "1-a.json", time);
        EXPECT_EQ(index()->at(0).key, key);
    }
    fs::remove(history / "1-a.json");
    EXPECT_EQ(index()->size(), 1u);

    // Another folder and back: now from the index file, which is believed as long as sizes and times agree.
    record_files::build_history_index(record_files::HistoryLock(), home);
    std::string changed = read(index_file);
    write(index_file, changed.replace(changed.find("\"search\":\"b\""), 12, "\"search\":\"из файла\""));
    EXPECT_EQ(index()->at(0).search, "из файла");
    EXPECT_TRUE(index()->at(0).unfinished);
    record_files::build_history_index(record_files::HistoryLock(), home);
    write(index_file, "[{}]");
    EXPECT_EQ(index()->at(0).search, "b");

    fs::remove_all(history);
    EXPECT_TRUE(index()->empty());
    EXPECT_EQ(read(index_file), "[]");

    // Made anew, perhaps under the same number, the folder is watched again.
    for (int n = 1; n <= 3; ++n) {
        write(history / fmt::format("{}.json", n), "{}");
        EXPECT_EQ(index()->size(), static_cast<size_t>(n));
    }
}

TEST_F(Records, DictationsArentReadBeforeThereIsAWindow) {
    upsert({{"key", "/a.wav"}, {"file", "/a.wav"}});
    for (const char* key : {"dict:1", "dict:2"})
        upsert({{"key", key}, {"kind", "dictation"}, {"file", ""}, {"created_at", 1700000000}});
    record_files::build_history_index(record_files::HistoryLock(), home);  // forgets them, as a start does
    fs::remove(index_file);
    EXPECT_EQ(record_files::known_records(record_files::HistoryLock(), 200)->size(), 1);
    EXPECT_EQ(index()->size(), 3);
}

TEST_F(Records, SearchTextHoldsWhatPeopleLookFor) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"file": "/Users/u/Movies/Звонок.wav", "kind": "call", "title": "Планёрка", "call_app": "Экран"})",
         "планерка звонок.wav созвон экран"},
        {R"({"file": "/1.wav", "kind": "call", "call_app": "Zoom"})", "созвон в zoom 1.wav созвон zoom"},
        {R"({"file": "/1.wav", "kind": "call", "call_app": "Экран", "video_mode": "screen"})",
         "запись экрана 1.wav созвон экран"},
        {R"({"file": "/1.wav", "kind": "call", "call_app": "Zoom", "video_mode": "window", "video_call": false})",
         "запись окна · zoom 1.wav созвон zoom"},
        {R"({"file": "/Чаи\u0306.wav"})", "чай.wav"},
        {R"({"kind": "dictation", "key": "dict:1", "text": "Купить молоко", "target_app": "Заметки"})",
         "заметки купить молоко заметки"},
        {R"({"title": "Один", "title": 5, "text": ""})", ""},
    };
    for (auto [record, text] : cases)
        EXPECT_EQ(record_files::search_text(record_files::read_header(record).value()), text);
    for (std::string bad : {std::string("[\"текст\"]"), std::string("{} x"), std::string("{\"a\": \"\xFF\"}"),
                            std::string("\xEF\xBB\xBF{}"), std::string(200, '[') + std::string(200, ']')})
        EXPECT_FALSE(record_files::read_header(bad)) << bad;
}

TEST_F(Records, KeysAreComparedAsTheirSystemDoes) {
    using record_files::same_file_path;
    EXPECT_TRUE(same_file_path(" C:\\Ä\\b", "c:/ä/B"));
    EXPECT_TRUE(same_file_path("//Host/X", "\\\\host\\x"));
    EXPECT_FALSE(same_file_path("/a", "/A"));
    EXPECT_FALSE(same_file_path("/a", "/a "));
    EXPECT_EQ(record_files::words_path("/tmp/a.mp4"), data / "words/b983aa8cc69c16be.json");
    EXPECT_EQ(record_files::words_path(""), data / "words/30406ea523c53def.json");

    write(history / "1.json", R"({"key": "C:/a", "n": 1, "created_at": 9})");
    write(history / "2.json", R"({"key": "c:/A", "n": 2, "created_at": 1})");
    EXPECT_EQ((*record_files::load_transcript("c:/A"))["n"], 2);
}

TEST_F(Records, ResolvesWhatTheEditorWorksOn) {
    fs::path call = data / "Созвоны/Звонок.wav";
    write(call, "");
    auto error = [](const std::string& path) { return record_files::resolve_record(path).error().text; };
    EXPECT_EQ(error(call), "Записи нет в Истории.");
    upsert({{"key", call}, {"kind", "call"}});
    EXPECT_EQ(error(call), "У этой записи нет ролика.");
    upsert({{"key", call}, {"video", "/v/Ролик.mp4"}});  // seen at once, though the record was just read
    auto recording = record_files::resolve_record(call);
    ASSERT_TRUE(recording) << recording.error().text;
    EXPECT_EQ(recording->source, "/v/Ролик.mp4");
    EXPECT_EQ(recording->work, call);
    EXPECT_EQ(recording->name, "Ролик");
    EXPECT_FALSE(recording->imported);

    fs::path original = home / "Фильм?..mkv", copy = home / "small.mp4";
    write(original, "");
    write(copy, "film");
    upsert({{"key", original},
            {"file", original},
            {"compressed", copy},
            {"compressed_bytes", 4},
            {"twin", "4:" + record_files::digest_of(copy, 4)}});
    for (const fs::path& source : {original, copy}) {  // which stands in for the original
        auto imported = record_files::resolve_record(original);
        ASSERT_TRUE(imported);
        EXPECT_EQ(imported->source, source);
        EXPECT_THAT(imported->work,
                    testing::ResultOf([](const fs::path& path) { return path.native(); },
                                      testing::ContainsRegex("/Правка видео/Фильм · [0-9a-f]{12}.wav$")));
        EXPECT_TRUE(imported->imported);
        fs::remove(original);
    }
    write(copy, "tags, film");
    EXPECT_EQ(record_files::resolve_record(original)->source, copy);
    write(copy, "next week's");
    EXPECT_EQ(record_files::resolve_record(original)->source, original) << "which is gone";
    upsert({{"key", "/x/звук.wav"}, {"file", "/x/звук.wav"}});
    EXPECT_EQ(error("/x/звук.wav"), "Это не запись Korvel.");
    EXPECT_EQ(error("/нет"), "Это не запись Korvel.");
}

TEST_F(Records, MenuNamesFilesThatExist) {
    std::string call = data / "Созвоны/a.wav";
    write(call, "");
    write(home / "ролик.mpg", "");
    write(home / "второй.gif", "");
    write(data / "Созвоны/a.exports.json", Json({"/нет.mp4", home / "второй.gif", 5}).dump());
    upsert({{"key", call}, {"video", home / "ролик.mpg"}});
    EXPECT_EQ(record_files::history_files(call),
              Json({{"video", home / "ролик.mpg"}, {"exports", {"второй.gif"}}}));
    EXPECT_EQ(record_files::history_files("/нет"), Json({{"video", nullptr}, {"exports", Json::array()}}));
    const std::string gone = "Файла нет на месте — его переместили или удалили.";
    for (const char* what :
         {"Video", "export:", "export:-0", "export:+1", "export:1", "export:99999999999999999999"})
        EXPECT_EQ(record_files::history_open(call, what).error().text, gone) << what;
    EXPECT_EQ(record_files::history_open(call, "video").error().text, "Этот файл отсюда не открыть.");

    // The user has moved the video; a track that can't follow it stays.
    const fs::path track = home / "Раньше/.korvel/ролик.sys.m4a", moved = home / "Видео/ролик.mp4";
    write(track, "");
    write(moved, "");
    write(home / "Видео/.korvel", "no folder");
    write(data / "config.json", Json{{"recording", {{"dir", moved.parent_path()}}}}.dump());
    upsert({{"key", call}, {"video", home / "Раньше/ролик.mp4"}});
    EXPECT_EQ(record_files::history_files(call)["video"], moved.native());
    EXPECT_TRUE(fs::exists(track));
}

TEST_F(Records, FollowTheDataFolderToAnotherHome) {
    const std::string old = "/home/anna/Library/Application Support/Korvel";
    const fs::path sound = data / "Созвоны/Созвон 1.wav", copy = data / "Расшифровки/Созвон 1.md";
    write(sound, "RIFF");
    write(copy, "текст");
    const std::string old_copy = old + "/Расшифровки/Созвон 1.md", old_key = old + "/Созвоны/Созвон 1.wav";
    upsert({{"key", old_key},
            {"file", old_key},
            {"kind", "call"},
            {"app_md", old_copy},
            {"title", "/home/anna"}});
    upsert({{"key", "/home/anna/a.mp4"},
            {"file", "/home/anna/a.mp4"},
            {"saved_md", "/home/anna/a.md"},
            {"text", std::string(100'000, 'a')}});
    write(home / "a.md", "текст");
    write(home / "ролик.mp4", "");
    write(data / "Созвоны/Созвон 1.exports.json",
          Json({"/home/anna/ролик.mp4", std::string(200'000, 'a')}).dump());
    const std::string hers = Json({"/home/anna/a.mp4"}).dump();
    write(home / "a.exports.json", hers);
    ASSERT_TRUE(record_files::claim_copy("/home/anna/a.md", "/home/anna/a.mp4", "другой текст"));
    const fs::path edit = record_files::imported_anchor("/home/anna/a.mp4");
    write(record_files::companion_path(edit, record_files::kProject), Json({"/home/anna/.vst/a.so"}).dump());
    write(record_files::words_path("/home/anna/a.mp4"), "{}");
    write(data / "config.json", Json({{"watch_folder", "/home/anna/Диктофон"}}).dump());
    const std::array lists = {"watched.json", "queue.json", "compressing.json",
                              "video-defaults/defaults.json"};
    for (const char* list : lists)
        write(data / list, Json({"/home/anna/Диктофон", std::string(300'000, 'a')}).dump());
    ASSERT_TRUE(record_files::claim_copy(old_copy, old_key, "другой текст"));
    write(data / "unfinished/1-a", "/home/anna/Видео/.korvel-1-a");
    write(data / "data-folder.txt", old);

    for (const rlim_t room : {50'000ul, 150'000ul, 250'000ul, RLIM_INFINITY}) {
        const FullDisk disk(room);
        record_files::follow_data_folder();  // each start does what it can
    }
    const Json call = record_files::load_transcript(sound.native()).value();
    EXPECT_EQ(base::json_string(call, "file"), sound);
    EXPECT_EQ(call["title"], "/home/anna");
    EXPECT_EQ(record_files::own_copy(call, "app_md"), copy);
    EXPECT_EQ(record_files::untouched_copy(call, "app_md"), "");  // the user has written into it
    EXPECT_FALSE(record_files::load_transcript(old_key));
    // So has all else that lay in her home.
    EXPECT_EQ(record_files::history_files(sound)["exports"], Json({"ролик.mp4"}));
    const fs::path file = home / "a.mp4";
    const Json record = record_files::load_transcript(file.native()).value_or(Json());
    EXPECT_EQ(base::json_string(record, "file"), file);
    EXPECT_EQ(record_files::own_copy(record, "saved_md"), home / "a.md");
    EXPECT_EQ(record_files::untouched_copy(record, "saved_md"), "");
    const fs::path project =
        record_files::companion_path(record_files::imported_anchor(file), record_files::kProject);
    EXPECT_EQ(record_files::read_json_or_none(project)->front(), (home / ".vst/a.so").native());
    EXPECT_TRUE(fs::exists(record_files::words_path(file.native())));
    EXPECT_FALSE(fs::exists(record_files::words_path("/home/anna/a.mp4")));
    EXPECT_EQ(config::watch_settings(config::load()).folder, home / "Диктофон");
    for (const char* list : lists)
        EXPECT_EQ(record_files::read_json_or_none(data / list)->front(), (home / "Диктофон").native())
            << "all files there would be new";
    EXPECT_EQ(read(data / "unfinished/1-a"), home / "Видео/.korvel-1-a");
    EXPECT_EQ(read(home / "a.exports.json"), hers) << "not one of ours";
}

TEST_F(Records, OfAHomeThatIsStillThereStaysWhatOnlyItHas) {
    const fs::path anna = home / "anna", hers = anna / "Library/Application Support/Korvel";
    // What is there, and where its record then looks for it.
    for (const char* file :
         {"anna/only hers/a.wav", "anna/Видео/b.wav", "Видео/b.wav", "anna/Видео/REC1.wav"})
        write(home / file, "RIFF");
    write(home / "Видео/REC1.wav", "another one");
    write(hers / "Расшифровки/a.md", "текст");
    std::map<std::string, fs::path> places{{"only hers/a.wav", anna}, {"only hers/deleted.wav", home},
                                           {"Видео/b.wav", home},     {"Видео/deleted.wav", home},
                                           {"Видео/REC1.wav", anna},  {"nowhere/c.wav", home},
                                           {"silent/d/d.wav", anna},  {"silent/e/e.wav", anna}};
    for (const auto& [file, place] : places)
        upsert({{"key", anna / file}, {"app_md", hers / "Расшифровки/a.md"}});
    write(data / "config.json",
          Json({{"recording", {{"dir", anna / "Фильмы"}}}, {"watch_folder", anna / "closed"}}).dump());
    fs::create_directory(anna / "closed");
    fs::permissions(anna / "closed", fs::perms::owner_read | fs::perms::owner_exec);
    write(data / "data-folder.txt", hers.native());
    const ImpatientClock clock;
    {
        const SilentFolder disk(anna / "silent");
        record_files::follow_data_folder();
    }
    EXPECT_EQ(SilentFolder::questions, 1) << "each folder of the disk was waited for";
    for (const auto& [file, place] : places) {
        const Json record = record_files::load_transcript((place / file).native()).value_or(Json());
        EXPECT_EQ(base::json_string(record, "app_md"), data / "Расшифровки/a.md") << file;
    }
    EXPECT_EQ(config::get_str(config::load(), "recording.dir"), home / "Фильмы");
    const bool is_closed = ::getuid() != 0;  // for root nothing is
    EXPECT_EQ(config::get_str(config::load(), "watch_folder"), (is_closed ? home : anna) / "closed");
}

TEST_F(Records, FollowOnlyFromAWholeNoteOfTheirPlace) {
    const std::string file = home / "anna/a.wav";
    write(file, "RIFF");
    const std::pair<fs::path, bool> notes[] = {
        {"./Korvel", true},  // of a program without a home folder
        {"/Library/Application Support/Korvel", true},
        {home / "anna", false},  // cut by a crash of the computer
        {"", false},             // in a backup from before it
    };
    for (const auto& [place, is_whole] : notes) {
        const fs::path copy = "Расшифровки/a.md";
        write(data / "data-folder.txt", place.native());
        upsert({{"key", file}, {"app_md", place / copy}});
        record_files::follow_data_folder();
        const Json record = record_files::load_transcript(file).value_or(Json());
        EXPECT_EQ(base::json_string(record, "app_md"), (is_whole ? data : place) / copy) << place;
    }
}

TEST_F(Records, FollowAlsoWhenTheyWerePutInAfterTheFirstStart) {
    record_files::follow_data_folder();
    const std::string file = "/home/anna/a.wav", old_data = "/home/anna//Library/Application Support/Korvel",
                      copy = old_data + "/b/a.md";
    upsert({{"key", "/home/anna/Видео/Korvel/1/film.mp4"}, {"compress_only", true}, {"created_at", 1}});
    const Json old = upsert({{"key", file}, {"file", file}, {"app_md", copy}, {"created_at", 2}});
    write(home / "a.wav", "RIFF");
    write(data / "b/a.md", "текст");
    upsert({{"key", home / "a.wav"}, {"created_at", 3}});  // heard anew since
    write(data / "watched.json", Json({file, std::string(200'000, 'a')}).dump());
    {
        const FullDisk disk(100'000);
        record_files::follow_data_folder([&](double) {
            EXPECT_EQ(read(data / "data-folder.txt"), old_data)
                << "after a kill the next start does the rest";
        });
    }
    record_files::follow_data_folder();
    EXPECT_EQ(record_files::read_json_or_none(data / "watched.json")->front(), (home / "a.wav").native());
    const Json record = *record_files::load_transcript(base::json_string(old, "record_id"));
    EXPECT_EQ(record["key"], file) << "two with one path";
    EXPECT_EQ(fs::path(record["app_md"]), data / "b/a.md");
    EXPECT_FALSE(record_files::data_folder_moved()) << "each start would do it again";
    write(home / "REC1.wav", "another one");
    upsert(
        {{"key", "/home/anna/REC1.wav"}, {"app_md", copy}, {"source_stamp", "4:1"}, {"source_digest", "a"}});
    EXPECT_FALSE(record_files::data_folder_moved()) << "two computers with one history would go on for ever";
    write(home / "late.wav", "RIFF");
    const Json late =
        upsert({{"key", "/home/anna/late.wav"}, {"app_md", old_data + "/b/late.md"}, {"created_at", 4}});
    EXPECT_TRUE(record_files::data_folder_moved()) << "the rest of the history has come";
    EXPECT_EQ(record_files::own_copy(late, "app_md"), "") << "somebody may still live there";

    const fs::path note = data / "data-folder.txt",
                   record_of_it = history / base::json_string(late, "record_id");
    const auto now = fs::file_time_type::clock::now();
    fs::last_write_time(note, now - std::chrono::days(200));
    EXPECT_FALSE(record_files::data_folder_moved()) << "a long history takes a while to look through";
    fs::last_write_time(note, now);
    fs::last_write_time(record_of_it, now - std::chrono::hours(2));
    record_files::follow_data_folder();
    EXPECT_TRUE(record_files::load_transcript((home / "late.wav").native()));
    EXPECT_LT(fs::last_write_time(record_of_it), now - std::chrono::hours(1))
        << "a sync program would prefer it to what is corrected elsewhere";
}

}  // namespace
