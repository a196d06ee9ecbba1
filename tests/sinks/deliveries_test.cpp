#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "sinks/sinks.h"
#include "support/file_server.h"
#include "support/temp_home.h"

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class DeliveriesTest : public TempHome {
protected:
    static constexpr const char* kPage =
        "https://www.notion.so/me/Заметки-0123456789abcdef0123456789abcdef?pvs=4";
    static constexpr const char* kId = "0123456789abcdef0123456789abcdef";

    DeliveriesTest() {
        const auto endpoints = home / "endpoints.json";
        write(endpoints, base::json_text(Json{{"notion", server.host}}));
        ::setenv("KORVEL_ENDPOINTS", endpoints.c_str(), 1);
        base::set_log_sink(
            [this](base::LogLevel, std::string_view line) { log += std::string(line) + '\n'; });
        server.put("/v1/pages", R"({"id": "new", "url": "https://www.notion.so/new"})");
        server.put("/v1/blocks/new/children", "{}");
        write(data / "transcripts/a.json", R"({"key": "/media/A.wav"})");
    }
    ~DeliveriesTest() override {
        base::set_log_sink({});
        ::unsetenv("KORVEL_ENDPOINTS");
    }

    static Json body_of(const std::string& request) {
        return base::parse_json(request.substr(request.find("\r\n\r\n") + 4)).value();
    }
    static Json notion(const char* page = kPage) {
        return {{"integrations",
                 {{"notion", {{"enabled", true}, {"parent_page", page}, {"token", "ntn_hidden"}}}}}};
    }

    std::vector<std::string> deliver(const Json& settings) {
        EXPECT_TRUE(config::save(settings));
        std::vector<std::string> texts;
        for (const auto& [text, is_failure] : sinks::deliver([&] { return transcript; })) {
            EXPECT_EQ(is_failure, text.find("не удалось") != text.npos) << text;
            texts.push_back(text);
        }
        return texts;
    }

    FileServer server;
    std::string log;
    sinks::Transcript transcript = sinks::transcript_of("/media/A.wav", {{0.7f, 1, "да", 0}}, {"Анна"}, 15);
};

TEST_F(DeliveriesTest, ALongTranscriptBecomesANotionPageInParts) {
    std::string speech;  // with letters of two units, one of which would lie on the border
    for (int i = 0; i < 4200; ++i) speech += i % 10 == 9 ? " " : i % 100 == 8 ? "😀" : "я";
    for (int i = 0; i < 200; ++i) speech += "😀";
    transcript.lines.clear();
    for (uint32_t i = 0; i < 250; ++i)
        transcript.lines.push_back({static_cast<float>(i), 0, i == 7 ? speech : "да", i % 2});
    server.once("/v1/blocks/new/children", FileServer::answer(429, "", "Retry-After: 2\r\n"));
    server.once("/v1/blocks/new/children", FileServer::answer(409, R"({"code": "conflict_error"})"));

    const int64_t start = base::steady_millis();
    EXPECT_THAT(deliver(notion()), ElementsAre("Notion: https://www.notion.so/new"));
    EXPECT_GE(base::steady_millis() - start, 2000);

    auto requests = server.whole_requests();
    ASSERT_EQ(requests.size(), 5u);
    EXPECT_THAT(requests[0], HasSubstr("POST /v1/pages HTTP"));
    EXPECT_THAT(requests[0], HasSubstr("Authorization: Bearer ntn_hidden\r\nNotion-Version: 2022-06-28\r\n"));
    EXPECT_EQ(body_of(requests[0])["parent"], (Json{{"page_id", kId}}));
    EXPECT_EQ(body_of(requests[0])["properties"]["title"]["title"][0]["text"]["content"], "A");
    EXPECT_THAT(requests[1], HasSubstr("PATCH /v1/blocks/new/children HTTP"));
    EXPECT_EQ(requests[1], requests[2]);
    EXPECT_EQ(requests[1], requests[3]);

    std::string text;
    std::vector<size_t> counts;
    for (size_t i : {0, 3, 4}) {
        const Json blocks = body_of(requests[i])["children"];
        counts.push_back(blocks.size());
        for (const Json& block : blocks)
            for (const Json& part : block["paragraph"]["rich_text"]) {
                const std::string content = part["text"]["content"];
                size_t units = 0;
                for (char32_t c : base::to_utf32(content)) units += c > 0xffff ? 2 : 1;
                EXPECT_LE(units, 2000u);
                text += content;
            }
    }
    EXPECT_EQ(counts, (std::vector<size_t>{100, 100, 53}));
    EXPECT_THAT(text, HasSubstr("Длительность: 00:15Анна [00:00] даСпикер 2 [00:01] да"));
    EXPECT_THAT(base::replace_all(text, " ", ""), HasSubstr(base::replace_all(speech, " ", "")));
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

TEST_F(DeliveriesTest, NotionSaysWhatIsWrong) {
    struct Case {
        int status;
        const char *answer, *message;
    };
    for (auto [status, answer, message] : std::initializer_list<Case>{
             {401, "{}", "Notion не удалось: Notion не принял ключ"},
             {404, "{}", "Notion не удалось: страница не найдена — дайте интеграции доступ к ней"},
             {400, R"({"message": "body failed, instead was `да`"})", "Notion не удалось: код ответа 400"},
             {403, "{}", "Notion не удалось: у интеграции нет прав на эту страницу"},
             {502, "<html>", "Notion не удалось: код ответа 502"}}) {
        server.once("/v1/pages", FileServer::answer(status, answer));
        EXPECT_THAT(deliver(notion()), ElementsAre(message));
    }
    EXPECT_THAT(deliver(notion("https://example.org/page")),
                ElementsAre("Notion не удалось: это не ссылка на страницу Notion"));
    transcript.lines.resize(300, {1, 2, "нет", {}});
    for (size_t i = 0; i < transcript.lines.size(); ++i) transcript.lines[i].speaker = i;
    server.once("/v1/blocks/new/children", FileServer::answer(400, R"({"message": "no"})"));
    EXPECT_THAT(deliver(notion()),
                ElementsAre("Notion не удалось: страница создана не полностью: код ответа 400"));
    EXPECT_THAT(log, testing::AllOf(HasSubstr("notion: body failed\n"), Not(HasSubstr("`да`"))));
}

TEST_F(DeliveriesTest, TheParentPageIsFoundByItsLink) {
    EXPECT_EQ(sinks::notion_test(kPage).error().text, "сначала сохраните ключ Notion");
    ASSERT_TRUE(config::save(notion()));
    server.put(
        std::string("/v1/pages/") + kId,
        R"({"properties": {"Имя": {"type": "title", "title": [{"plain_text": "Мои "}, {"plain_text": "встречи"}]}}})");
    for (const char* link :
         {kPage, "01234567-89ab-cdef-0123-456789abcdef",
          "notion.so/ffffffffffffffffffffffffffffffff?v=1&p=0123456789abcdef0123456789abcdef",
          "https://notion.so/Cafe-0123456789abcdef0123456789abcdef/#ffffffffffffffffffffffffffffffff"})
        EXPECT_EQ(sinks::notion_test(link).value_or("(error)"), "Мои встречи") << link;
    server.put(std::string("/v1/pages/") + kId, "{}");
    EXPECT_EQ(*sinks::notion_test(kPage), "Без названия");
}

TEST_F(DeliveriesTest, OneFailureDoesNotStopTheNextDelivery) {
    Json settings = notion();
    auto& integrations = settings["integrations"];
    integrations["obsidian"] = {{"enabled", true}, {"folder", (home / "missing").string()}};
    integrations["webhook"] = {{"enabled", true}, {"url", server.host + "/hook?key=hidden"}};
    server.put("/hook?key=hidden", "");
    server.once("/v1/pages", FileServer::answer(401, ""));
    EXPECT_THAT(deliver(settings),
                ElementsAre("Obsidian не удалось: папки нет: " + (home / "missing").string(),
                            "Notion не удалось: Notion не принял ключ", "Вебхук: 200"));
    EXPECT_EQ(
        body_of(server.whole_requests().back()),
        (Json{{"event", "transcript"},
              {"title", "A"},
              {"source", "/media/A.wav"},
              {"duration_sec", 15.0},
              {"speakers", {"Анна"}},
              {"segments", Json::array({{{"start", 0.7}, {"end", 1.0}, {"speaker", 0}, {"text", "да"}}})},
              {"text", "[00:00] Анна: да\n"}}));

    integrations["obsidian"]["folder"] = home.string();
    integrations["notion"]["enabled"] = 1;  // only a JSON true counts
    server.once("/hook?key=hidden", FileServer::answer(302, "", "Location: /v1/pages\r\n"));
    EXPECT_THAT(deliver(settings),
                ElementsAre("Obsidian: " + (home / "A.md").string(), "Вебхук не удалось: код ответа 302"));
    integrations["obsidian"]["enabled"] = false;
    server.once("/hook?key=hidden", "");
    EXPECT_THAT(deliver(settings),
                ElementsAre("Вебхук не удалось: соединение оборвалось, но запрос мог дойти"));
    integrations["webhook"]["url"] = "http://127.0.0.1:1/";
    EXPECT_THAT(deliver(settings), ElementsAre("Вебхук не удалось: сервер не отвечает"));
    integrations["webhook"]["url"] = " ";
    EXPECT_TRUE(deliver(settings).empty());

    EXPECT_EQ(*sinks::webhook_test(server.host + "/hook?key=hidden"), "Адрес ответил: 200");
    EXPECT_EQ(sinks::webhook_test(server.host + "/?key=hidden").error().text, "код ответа 404");
    EXPECT_THAT(sinks::webhook_test("file:///etc/passwd?key=hidden").error().text, Not(HasSubstr("hidden")));
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}
