#include "assistant.h"
#include "base/log.h"
#include "support/eventually.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

const std::string kDone = "data: [DONE]\n\n";
std::string broken(const std::string& reason) {
    return "\n\n— ответ оборван: " + reason + " —";
}
const std::string kBroken = broken("связь с моделью прервалась");

std::string event(const Json& choice) {
    return "data: " + Json{{"choices", {choice}}}.dump() + "\r\n\r\n";
}
std::string thought(size_t bytes) {
    return event({{"delta", {{"reasoning", std::string(bytes, 'x')}}}});
}

TEST_F(Assistant, SaysHowAStreamEnded) {
    struct Case {
        std::string lines, text, error;
    };
    const Case cases[] = {
        {piece("Да") + kDone, "Да", ""},
        {": ping\n\nevent: x\ndata:{broken\n\n" + piece("Да") + "data:[DONE]", "Да", ""},
        {piece("Да"), "Да" + kBroken, ""},
        {piece("Да") + "data: {\"error\":{\"message\":\"busy\"}}\n\n" + piece("!"),
         "Да" + broken("сервер сообщил: busy"), ""},
        {piece("Да") + "data: \xFF\n", "Да" + kBroken, ""},
        {piece("Да") + event({{"finish_reason", "length"}}) + piece("!"),
         "Да\n\n— ответ оборван: модель упёрлась в потолок длины —", ""},
        {piece("Да") + event({{"finish_reason", "error"}}), "Да" + broken("сервис сообщил об ошибке"), ""},
        {"data: {\"error\":\"token=abcdefgh12345678\"}\n", "", "token=***"},
        {thought(30'000) + piece("Да") + thought(20'000) + kDone, "Да", ""},
        {thought(30'001), "", "Модель зациклилась в размышлениях"},
        {piece("\n<th") + piece("ink>Так.") + piece(" Вот.</think>\n\n# Д") + piece("а") + kDone, "# Да", ""},
        {piece("Так.</think>Да") + kDone, "Да", ""},  // the first mark was left out
        {piece("<think>Так."), "", "Модель всё обдумывала и не успела ответить."},
        {std::string((1 << 20) + 1, 'x'), "", "Сервер прислал не поток, а сплошной текст"},
        {"{\"choices\":[{\"message\":\n{\"content\":\"Да\"}}]}", "Да", ""},  // a server without streams
        {"{\"error\":{}}", "", "ошибка провайдера"},
    };
    for (int i = 0; i < 2; ++i) stream(thought(5) + kDone);  // the second time with more room
    EXPECT_THAT(chat()["error"].get<std::string>(),
                StartsWith("Модель всё обдумывала и не успела ответить."));
    for (const Case& expected : cases) {
        deltas.clear();
        stream(expected.lines);
        const Json end = chat();
        EXPECT_EQ(end["ok"], expected.error.empty()) << end;
        EXPECT_EQ(end.value("text", ""), expected.text) << expected.lines.substr(0, 100);
        EXPECT_THAT(end.value("error", ""), StartsWith(expected.error));
        EXPECT_EQ(deltas.contains("Да"), !expected.text.empty());
        EXPECT_THAT(deltas, testing::Not(HasSubstr("оборван")));
    }
}

// Where a plain request is refused with a reason, some servers end a stream without a word.
TEST_F(Assistant, AsksForTheReasonOfAnEmptyStream) {
    for (const auto& [status, body, text] :
         {std::tuple{200, R"({"choices":[{"message":{"content":"Да"}}]})", "Да"},
          {200, "{}", "Модель вернула пустой ответ"},
          {402, R"({"error":"no money"})", "Ошибка 402: no money"}}) {
        stream(kDone);
        server.once("/v1/chat/completions", FileServer::answer(status, body));
        const Json end = chat();
        EXPECT_EQ(end.value("text", end.value("error", "")), text);
    }
}

TEST_F(Assistant, TellsTheUserAloneWhatAServiceQuotes) {
    std::string log;
    base::set_log_sink([&](base::LogLevel, std::string_view line) { log.append(line).append("\n"); });
    const std::string refusal = R"({"error":{"message":"bad text: Привет","code":"bad_text"}})";
    server.once("/v1/chat/completions", FileServer::answer(400, refusal));
    EXPECT_EQ(chat()["error"], "Ошибка 400: bad text: Привет");
    for (const std::string& start : {std::string(), piece("Да")}) {
        stream(start + "data: " + refusal + "\n");
        EXPECT_THAT(summary().dump(), HasSubstr("bad text: Привет"));
    }
    base::set_log_sink({});
    EXPECT_THAT(log, testing::AllOf(HasSubstr("400 bad_text"), testing::Not(HasSubstr("Привет"))));
}

TEST_F(Assistant, CapsAServerThatNeverStops) {
    std::string lines;
    while (lines.size() < 9 << 20) lines += piece(std::string(1 << 19, 'a'));
    stream(lines);
    const std::string text = chat()["text"];
    EXPECT_LT(text.size(), (8 << 20) + 200);
    EXPECT_THAT(text, testing::EndsWith("— ответ оборван: сервер прислал слишком много данных —"));
}

TEST_F(Assistant, TellsABrokenConnectionFromAnEmptyAnswer) {
    server.once("/v1/chat/completions", "HTTP/1.1 200 X\r\nContent-Length: 99\r\n\r\n");
    const Json end = chat();
    EXPECT_EQ(end["error"], "Модель перестала отвечать посреди ответа");
    EXPECT_EQ(end["code"], "network");
    server.once("/v1/chat/completions", "HTTP/1.1 200 X\r\nContent-Length: 999\r\n\r\n" + piece("Да"));
    EXPECT_EQ(chat()["text"], "Да" + kBroken);
}

// The server sends no piece before the page has got the one before it.
TEST_F(Assistant, HandsPiecesOnAsTheyCome) {
    stream(piece("раз") + piece("два") + piece("три") + kDone);
    std::atomic<int> sent = 0, heard = 0;
    server.after_each_line([&](std::string_view line) {
        if (!line.contains("content")) return;
        EXPECT_TRUE(eventually([&, wanted = ++sent] { return heard == wanted; })) << line;
    });
    auto counting = [&](const std::string& name, const Json& payload) {
        if (name == "ai:delta") ++heard;
        emit(name, payload);
    };
    EXPECT_EQ(done(llm_run::start_chat(counting, {.key = "/a.wav"}, "?"))["text"], "раздватри");
    EXPECT_EQ(sent, 3);
}

}  // namespace
