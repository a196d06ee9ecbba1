#include "config/config.h"

#include <cmath>

#include "support/keyring.h"
#include "support/temp_home.h"

using base::Json;

namespace {

class Config : public TempHome {
protected:
    ~Config() override { config::set_hooks({}); }

    void settings(std::string_view text) { write(file, text); }
    Json stored() { return Json::parse(read(file)); }
    std::string error(const std::string& key, const Json& value) {
        auto saved = config::set_config_value(key, value);
        return saved ? "" : saved.error().text;
    }

    std::filesystem::path file = data / "config.json";
    std::filesystem::path copy = data / "config.json.broken";
};

TEST_F(Config, ReadsLenientlyAndWritesSorted) {
    EXPECT_EQ(config::load(), Json::object());
    settings(
        "\xEF\xBB\xBF\xEF\xBB\xBF {\"on\": true, \"off\": false, \"b\": {\"x\": 1.0, \"w\": \" слово \", "
        "\"e\": \"  \"}}");
    Json document = config::load();
    EXPECT_EQ(config::get_num(document, "on"), 1);
    EXPECT_EQ(config::get_num(document, "off", 7), 0);
    EXPECT_EQ(config::get_num(document, "b.w", 7), 7);
    EXPECT_EQ(config::get_num(document, "on.x", 7), 7);
    EXPECT_EQ(config::get_str(document, "b.w"), "слово");
    EXPECT_EQ(config::get_str(document, "b.e", " так "), " так ");
    EXPECT_TRUE(config::is_on(document, "нет", true));

    ASSERT_TRUE(config::change([](Json& all) {
        config::set(all, "on.a", 5u);
        config::set(all, "b.a", Json::array());
    }));
    EXPECT_EQ(read(file), R"({
  "b": {
    "a": [],
    "e": "  ",
    "w": " слово ",
    "x": 1.0
  },
  "off": false,
  "on": {
    "a": 5
  }
})");
    auto rights = std::filesystem::status(data).permissions();
    EXPECT_EQ(rights & std::filesystem::perms::all, std::filesystem::perms::owner_all);
}

TEST_F(Config, BrokenSettingsAreKeptAsideBeforeTheyAreReplaced) {
    for (std::string broken : {"{\"a\": 1} x", "{\"a\": \"\xFF\"}"}) {
        settings(broken);
        EXPECT_TRUE(config::is_damaged());
        EXPECT_EQ(config::load(), Json::object());
        EXPECT_EQ(read(copy), broken);
        EXPECT_EQ(error("language", "ru"), "");
        EXPECT_FALSE(config::is_damaged());
        std::filesystem::remove(copy);
    }
    // Without a safe copy the broken file stays.
    std::filesystem::create_directories(copy / "x");
    settings("{{{");
    EXPECT_THAT(error("language", "ru"), testing::HasSubstr("копия не сохранилась"));
    EXPECT_EQ(read(file), "{{{");
}

TEST_F(Config, WhatCannotBeReadIsNeverReplaced) {
    std::filesystem::create_directories(file);
    EXPECT_EQ(config::load(), Json::object());
    EXPECT_THAT(error("language", "ru"), testing::StartsWith("config.json сейчас не читается ("));
    EXPECT_TRUE(std::filesystem::is_directory(file));
    std::filesystem::remove(file);

    settings(R"({"language": "ru"})");
    Json deep = 1;
    for (int i = 0; i < 128; ++i) deep = Json::array({deep});
    EXPECT_THAT(error("ui.deep", deep), testing::StartsWith("не удалось сохранить "));
    EXPECT_EQ(stored(), Json({{"language", "ru"}}));
}

TEST_F(Config, KeysOfPagesAreChecked) {
    const std::string bad = "некорректный ключ настройки", secret = "ключ сохраняется отдельной командой";
    const std::pair<std::string, std::string> cases[] = {
        {"ai.enabled", ""},
        {std::string(128, 'k'), ""},
        {"ai", secret},
        {"integrations", secret},
        {"ai.keys", secret},
        {"ai.keys.x", secret},
        {"integrations.notion", secret},
        {"integrations.notion.token_scope", secret},
        {"integrations.notion.enabled", ""},
        {"a..b", bad},
        {".a", bad},
        {"a.", bad},
        {"", bad},
        {"ключ", bad},
        {std::string(129, 'k'), bad},
    };
    for (auto& [key, text] : cases) EXPECT_EQ(error(key, 1), text) << key;
}

TEST_F(Config, ModelSettingsReachTheLoadedPipeline) {
    int dropped = 0, restarted = 0;
    config::set_hooks({.active_asr_repo = [] { return std::string("me/model.v3"); },
                       .drop_pipeline = [&] { ++dropped; },
                       .restart_watcher = [&] { ++restarted; }});
    settings(
        R"({"model": {"auto_benchmarks": {"me/model.v3": 1, "other": 2}}, "onboarding": {"completed": 1},
            "ai": {"enabled": true, "prompts": [{"id": "p1", "body": "Кратко"}]}, "telemetry": {"enabled": 0, "id": "a"}})");
    EXPECT_EQ(error("model.device", "gpu"), "");
    EXPECT_EQ(stored()["model"]["auto_benchmarks"].size(), 2u);
    EXPECT_EQ(error("model.device", "auto"), "");
    EXPECT_EQ(stored()["model"]["auto_benchmarks"], Json({{"other", 2}}));
    EXPECT_EQ(dropped, 2);

    EXPECT_EQ(config::get_settings().dump(), R"({"clarity":70,"match_threshold":75,"num_speakers":0})");
    struct Case {
        const char* key;
        double value;
        const char* path;
        Json stored;
        int shown;
    } cases[] = {
        {"clarity", 100, "/diarization/fast_threshold", 0.05, 90},
        {"clarity", 0, "/diarization/fast_threshold", 0.5, 60},
        {"clarity", 75, "/diarization/fast_threshold", 0.25, 75},
        {"num_speakers", 2.9, "/diarization/num_speakers", 2, 2},
        {"num_speakers", -3, "/diarization/num_speakers", 0, 0},
        {"num_speakers", 40, "/diarization/num_speakers", 32, 32},
        {"match_threshold", 150, "/speakers/match_threshold", 1.5, 150},
    };
    for (auto& [key, value, path, expected, shown] : cases) {
        ASSERT_TRUE(config::set_setting(key, value));
        EXPECT_EQ(stored()[Json::json_pointer(path)], expected) << key << value;
        EXPECT_EQ(config::get_settings()[key], shown) << key << value;
    }
    EXPECT_EQ(config::set_setting("x", NAN).error().text, "значение настройки должно быть конечным числом");
    EXPECT_EQ(config::set_setting("x", 1).error().text, "неизвестная настройка x");

    ASSERT_TRUE(config::reset_config());
    EXPECT_EQ(stored().dump(), R"({"ai":{"prompts":[{"body":"Кратко","id":"p1"}]},)"
                               R"("onboarding":{"completed":true},"telemetry":{"enabled":false}})");
    EXPECT_EQ(restarted, 1);
}

TEST_F(Config, NotionTokenLivesInTheSecretServiceOnly) {
    settings(R"({"integrations": {"notion": {"enabled": true, "token": "старый токен"}}})");
    Json shown = config::get_config()["integrations"]["notion"];
    EXPECT_EQ(shown.dump(), R"({"enabled":true,"token_present":true})");
    EXPECT_THAT(read(file), testing::Not(testing::HasSubstr("старый")));
    EXPECT_EQ(config::notion_token(config::load()).value(), "старый токен");
    std::string first = config::get_str(config::load(), "integrations.notion.token_scope");

    EXPECT_TRUE(config::set_notion_key("  новый токен ").value());
    EXPECT_EQ(config::notion_token(config::load()).value(), "новый токен");
    EXPECT_FALSE(config::read_protected_secret(first, config::KEYCHAIN_MARKER));

    EXPECT_FALSE(config::set_notion_key("  ").value());
    EXPECT_EQ(config::notion_token(config::load()).value(), "");
    EXPECT_EQ(config::get_config()["integrations"]["notion"]["token_present"], false);
    for (std::string bad : {std::string(8193, 'k'), std::string("a\nb")})
        EXPECT_EQ(config::set_notion_key(bad).error().text, "некорректный ключ Notion");
    EXPECT_EQ(config::read_protected_secret("x", "clear text").error().text,
              "сохранённый ключ не читается на этом компьютере — введите его заново");
}

TEST_F(Config, ResetDeletesTheSecretsOfTheOldSettings) {
    auto is_stored = [](std::string_view account) {
        return config::read_protected_secret(account, config::KEYCHAIN_MARKER).has_value();
    };
    ASSERT_TRUE(config::set_notion_key("ключ Notion"));
    std::string notion = config::get_str(config::load(), "integrations.notion.token_scope");
    for (const char* account : {"polza", "other"}) ASSERT_TRUE(config::keychain_set(account, "ключ"));
    ASSERT_TRUE(config::change([](Json& document) {
        config::set(document, "ai.keys", {{"polza_enc", config::KEYCHAIN_MARKER}, {"x", 1}});
    }));
    ASSERT_TRUE(config::reset_config());
    EXPECT_FALSE(is_stored(notion));
    EXPECT_FALSE(is_stored("polza"));
    EXPECT_TRUE(is_stored("other"));
    EXPECT_TRUE(config::keychain_delete("other"));
}

TEST_F(Config, FoldersAreAbsoluteAndExistOrAreEmpty) {
    const std::pair<std::string, std::string> cases[] = {{home.string(), ""},
                                                         {"", ""},
                                                         {"Заметки", "Нужен полный путь к папке"},
                                                         {"/нет такой", "Такой папки нет"}};
    for (const char* key :
         {"output.kb_folder", "integrations.obsidian.folder", "recording.dir", "video.export_dir"})
        for (auto& [folder, text] : cases) EXPECT_EQ(error(key, folder), text) << key << folder;
}

TEST_F(Config, FirstRunIsDecidedBySettingsThenByTraces) {
    const std::pair<const char*, bool> cases[] = {
        {R"({"onboarding": {"completed": false}})", true}, {R"({"onboarding": {"completed": true}})", false},
        {R"({"onboarding": {"completed": 0.4}})", true},   {R"({"onboarding": {"completed": 0.5}})", false},
        {R"({"onboarding": {"completed": "да"}})", true},  {R"({"onboarding": true})", true},
    };
    write(data / "logs/app.log", "x");
    write(data / "transcripts/.json", "{}");
    write(data / "transcripts/a.JSON", "{}");
    for (auto [document, first] : cases)
        EXPECT_EQ(config::is_first_run(Json::parse(document)), first) << document;

    bool models = true;
    config::set_hooks({.has_models = [&] { return models; }});
    EXPECT_FALSE(config::is_first_run(Json::object()));
    models = false;
    EXPECT_TRUE(config::is_first_run(Json::object()));
    write(data / "transcripts/1-запись.json", "{}");
    EXPECT_FALSE(config::is_first_run(Json::object()));
}

}  // namespace

// The last one.
TEST_F(Config, ALockedKeyringIsNoEmptyOne) {
    ASSERT_TRUE(config::set_notion_key("ключ Notion"));
    ASSERT_TRUE(config::keychain_set("polza", "ключ"));
    ASSERT_TRUE(config::change([](Json& document) {
        config::set(document, "ai.keys.polza_enc", config::KEYCHAIN_MARKER);
        config::set(document, "ai.keys.polza_tail", "люч");
        config::set(document, "language", "ru");
    }));
    const Json notion = stored()["integrations"]["notion"];
    lock_keyring();
    EXPECT_EQ(config::set_notion_key("").error().text, "Ключ не удалён: хранилище паролей не открыто");
    EXPECT_EQ(stored()["integrations"]["notion"], notion);
    EXPECT_EQ(config::reset_config().error().text,
              "Настройки сброшены, но не все ключи. Ключ не удалён: хранилище паролей не открыто");
    // The next try finds those that are still there.
    const Json key = {{"polza_enc", config::KEYCHAIN_MARKER}, {"polza_tail", "люч"}};
    EXPECT_EQ(stored(), (Json{{"ai", {{"keys", key}}},
                              {"integrations", {{"notion", notion}}},
                              {"onboarding", {{"completed", false}}}}));
}
