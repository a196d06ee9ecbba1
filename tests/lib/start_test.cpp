#include "base/disk.h"
#include "config/config.h"
#include "lib/arguments.h"
#include "lib/first_start.h"
#include "logs/logs.h"
#include "support/temp_home.h"

using base::Json;
using Lines = std::vector<std::string>;

class Arguments : public TempHome {};

TEST_F(Arguments, ContextActionsNameAnExistingMediaFile) {
    write(home / "film.mp4", "x");
    write(home / "notes.txt", "x");
    struct Case {
        lib::Arguments arguments;
        const char* action;  // "" for none
    };
    for (const Case& c : std::vector<Case>{
             {{"korvel", "--ctx", "transcribe", "film.mp4"}, "transcribe"},
             {{"korvel", "x", "--ctx", "compress_+720", home / "film.mp4"}, "compress_+720"},
             {{"korvel", "--ctx", "compress_2160", "film.mp4"}, "compress_2160"},
             {{"korvel", "--ctx", "compress_2161", "film.mp4"}, ""},
             {{"korvel", "--ctx", "compress_239", "film.mp4"}, ""},
             {{"korvel", "--ctx", "compress_480p", "film.mp4"}, ""},
             {{"korvel", "--ctx", "compress_", "film.mp4"}, ""},
             {{"korvel", "--ctx", "transcribe", "notes.txt"}, ""},
             {{"korvel", "--ctx", "transcribe", "none.mp4"}, ""},
             {{"korvel", "--ctx", "both"}, ""},
             {{"korvel", "--ctx", "--ctx", "transcribe", "film.mp4"}, ""},
             {{"korvel"}, ""},
         }) {
        auto found = lib::context_action(c.arguments, home);
        EXPECT_EQ(found ? found->action : "", c.action) << c.arguments.back();
        EXPECT_EQ(found ? found->file : home / "film.mp4", home / "film.mp4");
    }
}

TEST_F(Arguments, FilesAndRestarts) {
    lib::Arguments line = {"korvel", "--autostart",       "x.mp4",        "--ctx", "transcribe",
                           "/a.mp4", "file:///b%20c.mp4", "--autostart=1"};
    EXPECT_EQ(lib::files_to_open(line, "/home"), (Lines{"/home/x.mp4", "file:///b%20c.mp4"}));
    EXPECT_EQ(lib::restart_arguments(line), Lines{"--autostart=1"});
    EXPECT_EQ(lib::restart_arguments({"korvel", "--ctx", "both"}), Lines{});
    EXPECT_TRUE(lib::has_autostart(line));
    EXPECT_FALSE(lib::has_autostart({"korvel", "--autostart=1"}));
}

TEST_F(Arguments, AnUnknownOptionIsToldAndHelpIsGiven) {
    EXPECT_FALSE(lib::answer_at_once({"korvel", "--autostart", "a.mp4", "--ctx", "both", "--b.mp4"}));
    EXPECT_EQ(lib::answer_at_once({"korvel", "--help"})->exit_code, 0);
    auto refused = lib::answer_at_once({"korvel", "a.mp4", "--dmeo"});
    ASSERT_TRUE(refused);
    EXPECT_EQ(refused->exit_code, 2);
    EXPECT_TRUE(refused->text.starts_with("Нет такого ключа: --dmeo\n"));
}

class FirstStart : public TempHome {
protected:
    void start() {
        auto traces = lib::find_traces();
        logs::start(data / "logs");
        lib::prepare_settings(traces);
    }
    std::string log() { return read(data / "logs/app.log"); }
};

TEST_F(FirstStart, AFreshInstallationGetsTheWizard) {
    start();
    EXPECT_EQ(read(data / "config.json"),
              "{\n  \"ai\": {\n    \"prompts\": [],\n    \"prompts_migrated\": 2\n  },\n"
              "  \"onboarding\": {\n    \"completed\": false\n  }\n}");
    EXPECT_THAT(log(), testing::HasSubstr("[INFO] первый запуск: чистая установка, показываем мастер\n"));
    auto stamp = base::file_stamp(data / "config.json");
    start();
    EXPECT_EQ(base::file_stamp(data / "config.json"), stamp) << "the next start has nothing to write";
}

TEST_F(FirstStart, EarlierUseDoesNot) {
    write(data / "logs/app.log", "");
    start();
    EXPECT_TRUE(config::is_on(config::load(), "onboarding.completed"));
    EXPECT_THAT(log(), testing::HasSubstr("следы прошлой работы найдены, мастер не показываем"));
}

TEST_F(FirstStart, DamagedSettingsStayAsTheyAre) {
    for (const char* text : {"{\"ui\": 1,}", "{}", "[]"}) {
        write(data / "config.json", text);
        start();
        EXPECT_EQ(read(data / "config.json"), text);
    }
    EXPECT_THAT(
        log(), testing::HasSubstr(
                   "[WARN] первый запуск: config.json не разобран — мастер не показываем и файл не трогаем"));
}

TEST(PromptMigration, MovesTheOwnPromptIntoTheList) {
    Json settings =
        Json::parse(R"({"ai": {"summary": {"custom": " Кратко ", "length": 1}, "prompts_migrated": true,
        "prompts": [{"id": "custom", "kind": "chat"}, {"id": "custom2"}]}})");
    EXPECT_TRUE(lib::migrate_prompts(settings));
    const Json& ai = settings["ai"];
    EXPECT_EQ(ai["prompts"].size(), 3u);
    EXPECT_EQ(ai["prompts"][0]["kind"], "chat");
    EXPECT_EQ(ai["prompts"][1]["kind"], "both");
    EXPECT_EQ(ai["prompts"][2], Json::parse(R"({"id": "custom3", "title": "Свой промпт", "body": "Кратко",
        "icon": "i-pencil", "color": "#63c9f5", "kind": "summary"})"));
    EXPECT_EQ(ai["default_prompt"], "custom3");
    EXPECT_EQ(ai["summary"], Json::parse(R"({"custom_backup": "Кратко", "length": 1})"));

    Json blank = Json::parse(R"({"ai": {"summary": {"custom": "  "}}})");
    EXPECT_FALSE(lib::migrate_prompts(blank));
    EXPECT_EQ(blank["ai"], Json::parse(R"({"summary": {}, "prompts": [], "prompts_migrated": 2})"));
}

TEST_F(FirstStart, OfTheUsersFoldersOnlyOwnOldLeftoversAreCleared) {
    const std::filesystem::path folder = home / "Загрузки", videos = home / "Видео/.korvel",
                                models = data / "models/whisper-onnx/a/onnx";
    write(data / "config.json",
          Json{{"watch_folder", folder}, {"recording", {{"dir", videos.parent_path()}}}}.dump());
    for (const auto& place : {folder, videos, models})
        for (const char* name : {".1-1.tmp", "фильм.mkv.part", "фильм.part.json"}) {
            write(place / name, "x");
            std::filesystem::last_write_time(
                place / name, std::filesystem::file_time_type::clock::now() - std::chrono::days(30));
        }
    write(folder / ".1-2.tmp", "another account's");
    write(models / "b.part", "goes on tomorrow");
    write(data / "work/camera-preview.jpg", "the user's face");
    lib::remove_unfinished_writes();
    EXPECT_THAT(base::entries_of(data / "work"), testing::IsEmpty());
    EXPECT_THAT(base::entries_of(folder),
                testing::UnorderedElementsAre(folder / ".1-2.tmp", folder / "фильм.mkv.part",
                                              folder / "фильм.part.json"));
    EXPECT_EQ(base::entries_of(videos).size(), 2u);
    EXPECT_THAT(base::entries_of(models), testing::ElementsAre(models / "b.part"));
}
