#include "llm/llm.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "support/file_server.h"

using base::Json;
using llm::LlmErrorKind;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

TEST(Addresses, AreCleanedAndRecognised) {
    EXPECT_EQ(llm::normalize_base_url(" http://h/v1// "), "http://h/v1");
    EXPECT_EQ(llm::server_root("http://h:1/v1/v1/"), "http://h:1");
    EXPECT_EQ(llm::url_host("http://user:pass@word@host:80/v1"), "host:80");
    EXPECT_EQ(llm::url_host("host/v1"), "?");
    for (const char* local :
         {"LOCALHOST:1234/v1", "http://127.0.0.2", "http://[::1]:11434/v1", "https://u@localhost/"})
        EXPECT_TRUE(llm::is_local_url(local)) << local;
    for (const char* remote :
         {"http://192.168.1.5:1234", "https://localhost.example.org", "http://127.0.0.1.nip.io", ""})
        EXPECT_FALSE(llm::is_local_url(remote)) << remote;
    for (const char* at_home :
         {"http://10.1.2.3/v1", "http://172.31.0.1", "http://192.168.1.5:1234", "http://100.100.1.1",
          "http://[fd12::1]:80", "http://pc:1234", "http://nas.local"})
        EXPECT_TRUE(llm::is_slow({.base_url = at_home})) << at_home;
    for (const char* far : {"http://172.32.0.1", "http://11.0.0.1", "https://10.example.org/v1"})
        EXPECT_FALSE(llm::is_slow({.base_url = far})) << far;
    EXPECT_EQ(llm::provider("openai").id, "polza");
}

TEST(Requests, SayWhatEachKindOfServerUnderstands) {
    llm::ChatRequest chat{.endpoint = {"http://h/v1/v1", "ollama", "", true},
                          .model = "m",
                          .messages = {{"user", "1"}},
                          .leave = base::Leave::given()};
    EXPECT_EQ(llm::request_body(chat, false),
              Json::parse(R"({"keep_alive":0,"messages":[{"content":"1","role":"user"}],"model":"m",
                        "options":{"num_ctx":8192,"temperature":0.2},"stream":false,"think":false})"));
    base::HttpRequest request = llm::prepare_chat(chat, true, std::chrono::seconds(5));
    EXPECT_EQ(request.url, "http://h/api/chat");
    EXPECT_THAT(request.headers, testing::Contains(testing::Pair("Accept", "application/x-ndjson")));
    EXPECT_THAT(request.headers, Not(testing::Contains(testing::Key("Authorization"))));

    chat.endpoint = {"https://h/v1", "custom", "key", false};
    chat.answer_limit = 9;
    chat.think = true;
    EXPECT_EQ(llm::request_body(chat, true),
              Json::parse(R"({"max_tokens":9,"messages":[{"content":"1","role":"user"}],"model":"m",
                              "stream":true,"stream_options":{"include_usage":true},"temperature":0.2})"));
    chat.answer_limit = 2000;
    EXPECT_EQ(llm::request_body(chat, true)["max_tokens"], 4000);  // its thoughts are a part of the answer
    request = llm::prepare_chat(chat, false, std::chrono::seconds(5));
    EXPECT_EQ(request.url, "https://h/v1/chat/completions");
    EXPECT_THAT(request.headers, testing::Contains(testing::Pair("Authorization", "Bearer key")));
}

TEST(Refusals, ALimitThatIsTooLargeIsLeftOut) {
    llm::ChatRequest chat{.endpoint = {"https://h/v1", "custom"},
                          .model = "m",
                          .messages = {{"user", "1"}},
                          .leave = base::Leave::given(),
                          .answer_limit = 5500};
    const char* refusal =
        R"({"error":{"message":"max_tokens is too large: 5500. This model supports at most 4096"}})";
    for (const char* left : {"max_completion_tokens", "temperature"}) {
        EXPECT_TRUE(llm::give_way(chat, 400, refusal));
        EXPECT_TRUE(llm::request_body(chat, true).contains(left));
    }
    EXPECT_FALSE(llm::request_body(chat, true).contains("max_completion_tokens"));
    EXPECT_FALSE(llm::give_way(chat, 400, refusal));
}

TEST(Refusals, NeverRepeatTheKey) {
    FileServer server;
    server.once("/chat/completions", FileServer::answer(400, R"({"error":"who is Zq81plain?"})"));
    auto reply = llm::chat_request(
        {.endpoint = {server.host, "custom", "Zq81plain"}, .model = "m", .leave = base::Leave::given()});
    EXPECT_EQ(reply.error().shown(), "Ошибка 400: who is ***?");
}

TEST(Refusals, AreToldByTheirStatus) {
    struct Case {
        int status;
        std::string body;
        LlmErrorKind kind;
        std::string text;
    };
    const std::string overflow = R"({"error":{"message":"This model's Maximum Context length is 8192"}})";
    const Case cases[] = {
        {400, overflow, LlmErrorKind::too_long, "Текст не помещается"},
        {413, R"({"error":{"code":"context_length_exceeded"}})", LlmErrorKind::too_long,
         "Текст не помещается"},
        {400, R"({"error":{"message":"Requested tokens exceed context window of 4096"}})",
         LlmErrorKind::too_long, "Текст не помещается"},
        {413, R"({"error":"Request too large, limit 6000"})", LlmErrorKind::too_long, "Текст не помещается"},
        {500, overflow, LlmErrorKind::upstream, "Сервер провайдера отвечает ошибкой 500"},
        {500, R"({"error":"model requires more system memory"})", LlmErrorKind::upstream,
         "Сервер провайдера отвечает ошибкой 500: model requires more system memory"},
        {502, "<html><title>Bad Gateway</title>", LlmErrorKind::upstream,
         "Сервер провайдера отвечает ошибкой 502: Bad Gateway"},
        {422, overflow, LlmErrorKind::other, "Ошибка 422: This model's"},
        {422, "\xFF", LlmErrorKind::other, "Ошибка 422: \uFFFD"},
        {400, "", LlmErrorKind::other, "Ошибка 400"},
        {403, "{}", LlmErrorKind::auth, "Ключ не принят (403). Проверьте"},
        {403, R"({"error":{"message":"Invalid API key"}})", LlmErrorKind::auth, "Ключ не принят (403)."},
        {403, R"({"error":{"message":"Country not supported"}})", LlmErrorKind::other,
         "Сервис отказал (403): Country not supported"},
        {403, "<!DOCTYPE html><title>Blocked</title><p>x", LlmErrorKind::other,
         "Сервис отказал (403): Blocked"},
        {404, R"({"error":"no such model"})", LlmErrorKind::other,
         "Сервер не знает такого адреса или модели (404): no"},
        {418, R"({"message":"token=abcdefgh12345678"})", LlmErrorKind::other, "Ошибка 418: token=***"},
        {302, "", LlmErrorKind::other, "Сервер отвечает переадресацией"},
        {429, "x", LlmErrorKind::rate_limit, "Слишком часто"},
        {402, "", LlmErrorKind::no_credit, "Ошибка 402"},
        {429, R"({"error":{"message":"Top up","code":"insufficient_quota"}})", LlmErrorKind::no_credit,
         "У провайдера кончились деньги на счету или лимит ключа (429): Top up"},
    };
    for (const Case& expected : cases) {
        const llm::LlmError error = llm::classify_http_error(expected.status, expected.body);
        EXPECT_EQ(error.kind, expected.kind) << expected.status << expected.body;
        EXPECT_THAT(error.shown(), StartsWith(expected.text));
    }
    EXPECT_EQ(llm::classify_http_error(429, R"({"error":{"retry_after":0}})").wait_seconds, 1);
    EXPECT_EQ(llm::classify_http_error(429, R"({"retry_after":120})").wait_seconds, 30);
    EXPECT_EQ(llm::classify_http_error(429, R"({"retry_after":-1})").wait_seconds, 5);
}

TEST(Refusals, TellWhatTheEndpointAndTheHeadersKnow) {
    const llm::AiEndpoint open{.base_url = "http://h/v1", .provider = "custom"};
    EXPECT_THAT(llm::refusal(open, {.status = 401}).text, StartsWith("Сервер просит ключ (401)"));
    EXPECT_EQ(llm::refusal(open, {.status = 429, .headers = {{"retry-after", "45"}}}).wait_seconds, 45);
    EXPECT_EQ(llm::refusal(open, {.status = 429, .headers = {{"retry-after", "Fri, 1 Jan"}}}).wait_seconds,
              5);
}

TEST(Chat, ReadsWholeAnswers) {
    FileServer server;
    llm::ChatRequest chat{
        .endpoint = {server.host + "/v1", "custom", {}, false}, .model = "m", .leave = base::Leave::given()};
    auto say = [&](const std::string& raw) {
        server.once("/v1/chat/completions", raw);
        return llm::chat_request(chat);
    };
    auto reply =
        say(FileServer::answer(200, R"({"choices":[{"message":{"content":" Да "},"finish_reason":"length"}],
                                                 "usage":{"prompt_tokens":7}})"));
    ASSERT_TRUE(reply) << reply.error().text;
    EXPECT_EQ(reply->text, " Да ");
    EXPECT_EQ(reply->prompt_tokens, 7);
    EXPECT_EQ(reply->broken, "модель упёрлась в потолок длины");
    EXPECT_EQ(say(FileServer::answer(200, "{}")).error().text, "Модель вернула пустой ответ");
    EXPECT_EQ(say(FileServer::answer(200, "<html>")).error().text,
              "Сервер ответил не тем, что мы умеем читать");
    EXPECT_EQ(say(FileServer::answer(200, std::string(9 << 20, ' '))).error().text,
              "Сервер ответил не тем, что мы умеем читать");

    EXPECT_THAT(say("").error().text, HasSubstr("на этом компьютере оборвал связь"));

    server.requests();
    auto moved = say(FileServer::answer(302, "", "Location: " + server.host + "/elsewhere\r\n"));
    EXPECT_THAT(moved.error().text, HasSubstr("переадресацией"));
    EXPECT_EQ(server.requests().size(), 1);
}

TEST(Connections, AreTriedAgainOnlyInTheCloud) {
    const std::string nobody = "http://127.0.0.1:1/v1";
    auto ask = [&](const char* provider, const base::CancelFlag& cancel) {
        return llm::chat_request({.endpoint = {nobody, provider, "k", false},
                                  .model = "m",
                                  .leave = {[] { return true; }, cancel}});
    };
    EXPECT_THAT(ask("lmstudio", {}).error().text, StartsWith("LM Studio не отвечает."));

    base::CancelFlag cancel;
    std::vector<std::string> log;
    base::set_log_sink([&](base::LogLevel, std::string_view line) {
        log.emplace_back(line);
        if (log.size() == 2) cancel.set();
    });
    EXPECT_TRUE(ask("polza", cancel).error().cancelled);
    base::set_log_sink({});
    EXPECT_THAT(log, testing::ElementsAre(HasSubstr("повтор через 2 с"), HasSubstr("повтор через 5 с")));
}

}  // namespace
