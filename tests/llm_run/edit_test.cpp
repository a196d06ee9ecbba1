#include "llm_run/edit.h"

#include "assistant.h"
#include "base/text.h"

using testing::ElementsAre;

namespace {

TEST_F(Assistant, EditsLinesOrLeavesThem) {
    save_record(
        {{"utterances",
          {line(5, std::string(11'000, 'b')), line(0, "раз\nдва"), line(0.5, " "), line(1, " три ")}}});
    auto answer = [&](const std::string& text) {
        server.once("/v1/chat/completions",
                    FileServer::answer(200, Json{{"choices", {{{"message", {{"content", text}}}}}}}.dump()));
    };
    answer("Вот строки:\n1. раз два\n\n2) Три.");
    answer("Не буду");
    const Json end = edit();
    EXPECT_EQ(end["changed"], 1);
    EXPECT_EQ(end["skipped"], 1);
    EXPECT_EQ(end["total"], 4);
    EXPECT_EQ(end["utterances"][0], (Json{{"start", 0}, {"end", 1}, {"text", "раз\nдва"}}));
    EXPECT_EQ(end["utterances"][2], (Json{{"start", 1}, {"end", 2}, {"text", "Три."}, {"was", " три "}}));
    const auto bodies = chat_bodies();
    EXPECT_EQ(bodies[0]["messages"][1]["content"], "1. раз два\n2. три");
    EXPECT_EQ(bodies[0]["max_tokens"], 512);
    EXPECT_EQ(bodies[1]["max_tokens"], 5501);
    EXPECT_EQ(stored(), Json());

    // The same edit tries what was left; then it gives the result once more before it begins anew.
    answer("1. b");
    for (size_t asked : {1, 0}) {
        EXPECT_EQ(edit()["changed"], 2);
        EXPECT_EQ(chat_bodies().size(), asked);
    }

    // A run that goes on where another one ended leaves what that has left.
    answer("Не буду");
    server.once("/v1/chat/completions", FileServer::answer(401, ""));
    EXPECT_EQ(edit()["code"], "auth");
    EXPECT_EQ(chat_bodies().size(), 2);
    answer("1. b");
    EXPECT_EQ(edit()["skipped"], 1);
    EXPECT_EQ(chat_bodies().size(), 1);

    for (int part = 0; part < 2; ++part)
        server.once("/v1/chat/completions", FileServer::answer(402, R"({"error":"no money"})"));
    EXPECT_EQ(edit("Сократи")["error"], "Ошибка 402: no money");
}

TEST_F(Assistant, EditsOnInLargePartsAfterAModelLostItself) {
    Json lines = Json::array();
    for (int i = 0; i < 1000; ++i) lines.push_back(line(i, fmt::format("слово {} и ещё несколько", i)));
    save_record({{"utterances", lines}});
    auto answer = [](const std::string& text, const char* finish) {
        return FileServer::answer(
            200, Json{{"choices", {{{"message", {{"content", text}}}, {"finish_reason", finish}}}}}.dump());
    };
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        const Json body = Json::parse(request.substr(request.find("\r\n\r\n") + 4));
        const std::string part = body["messages"][1]["content"];
        return answer(base::replace_all(part, "слово", "Слово"), "stop");
    });
    server.once("/v1/chat/completions", answer("1. Слово 0\n2. слово слово слово", "length"));
    const Json end = edit();
    EXPECT_EQ(end["skipped"], 1);
    EXPECT_GT(end["changed"], 700);
    EXPECT_LE(chat_bodies().size(), 6);
}

TEST_F(Assistant, AnEditLosesNothingOfALongLine) {
    std::string talk = "ну вот напиши ивану что смета готова";
    while (base::char_count(talk) < 200) talk += " и что мы ждём его ответа до пятницы";
    const std::string english(200, 'x');
    struct Case {
        std::string before, answer, text;
        const char* finish = "stop";
    };
    const std::string four = "раз два три четыре";
    const Case cases[] = {
        {four, "1. Раз, дв", four, "length"},
        {four, "1. Раз, два.\n\nТри, чет", four, "length"},
        {four, "1. Раз, два.\n\nТри, четыре.", "Раз, два.\nТри, четыре."},
        {four, "Вот:\n1. Раз.\n```\nНадеюсь, это поможет!", "Раз."},
        {talk, "1. Уважаемый Иван!\n\nНаправляем документ.", "Уважаемый Иван!\nНаправляем документ."},
        {talk, "1. " + talk + "\n\nЕсли нужно что-то ещё, скажите.", talk},
        {talk, "1. Добрый день!\n\n" + talk + "\n\nС уважением,\nАнна",
         "Добрый день!\n" + talk + "\nС уважением,\nАнна"},
        {talk, "1. " + english + "\n\nWe wait for your reply.", english + "\nWe wait for your reply."},
    };
    for (const Case& c : cases) {
        save_record({{"utterances", {line(0, c.before)}}});
        server.once(
            "/v1/chat/completions",
            FileServer::answer(
                200, Json{{"choices", {{{"message", {{"content", c.answer}}}, {"finish_reason", c.finish}}}}}
                         .dump()));
        EXPECT_EQ(edit(c.answer)["utterances"][0]["text"], c.text);
    }
}

TEST(NumberedLines, AreTakenOnlyWhenAllAreThere) {
    using llm_run::read_numbered;
    EXPECT_THAT(
        read_numbered("1. Привет.\n2.\n3. Пока.", std::vector<std::string>{"ну привет", "э-э", "пока"}),
        testing::Optional(ElementsAre("Привет.", "э-э", "Пока.")));
    const std::vector<std::string> before = {"a b", "c"};
    EXPECT_THAT(read_numbered("+1. a. b\r\n-5. x\n2 ) c", before),
                testing::Optional(ElementsAre("a. b", "c")));
    for (const char* refused : {"1. a\n3. b", "1. a\n2.", "1. a", "1. a\n2. b\n3. c", "1. a\n1. b", ""})
        EXPECT_EQ(read_numbered(refused, before), std::nullopt) << refused;
}

}  // namespace
