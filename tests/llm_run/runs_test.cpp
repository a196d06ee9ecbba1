#include <deque>
#include <set>

#include "assistant.h"
#include "base/text.h"
#include "config/config.h"
#include "llm_run/excerpts.h"
#include "llm_run/passes.h"
#include "llm_run/run.h"
#include "llm_run/services.h"
#include "llm_run/transcript.h"
#include "record_files/record_files.h"
#include "support/eventually.h"
#include "support/keyring.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr const char* kRussian = "\n\nПиши ответ целиком на русском языке. Ни одного слова на других языках.";

std::vector<std::string> texts(const Json& messages) {
    std::vector<std::string> out;
    for (const Json& message : messages) out.push_back(message["content"]);
    return out;
}

TEST_F(Assistant, SummarisesWithTheLocalServer) {
    use("ollama");
    server.once("/api/chat", local_answer("Поздоровались."));
    const Json before = base::unix_seconds();
    const Json end = summary(" Кратко ");
    EXPECT_EQ(
        chat_bodies().at(0).dump(),
        R"({"keep_alive":0,"messages":[{"content":"Кратко\n\n","role":"system"},{"content":"Привет\n\nПиши ответ )"
        R"(целиком на русском языке. Ни одного слова на других языках.","role":"user"}],"model":"m","options":)"
        R"({"num_ctx":8192,"num_predict":2048,"temperature":0.2},"stream":true,"think":false})");
    EXPECT_GE(end["createdAt"], before);
    EXPECT_LE(end["createdAt"], Json(base::unix_seconds()));
    EXPECT_EQ(stored(), (Json{{"provider", "ollama"},
                              {"model", "m"},
                              {"summary",
                               {{"text", "Поздоровались."},
                                {"created_at", end["createdAt"]},
                                {"prompt_id", "own"},
                                {"source_chars", 6},
                                {"provider", "ollama"},
                                {"model", "m"}}}}));
    EXPECT_EQ(end, (Json{{"key", "/a.wav"},
                         {"gen", 7},
                         {"kind", "summary"},
                         {"ok", true},
                         {"text", "Поздоровались."},
                         {"model", "m"},
                         {"provider", "ollama"},
                         {"createdAt", end["createdAt"]},
                         {"promptId", "own"},
                         {"sourceChars", 6}}));
    EXPECT_THAT(notes(), ElementsAre("plan: ", "final: "));
}

TEST_F(Assistant, APieceNeverReplacesAWholeSummary) {
    const std::string half = piece("Полови");
    stream(half);
    Json end = summary();
    EXPECT_EQ(end["broken"], "Конспект не дописан: связь с моделью прервалась");
    EXPECT_EQ(stored()["summary"]["text"], end["text"]);  // better than nothing
    stream(piece("Целый") + "data: [DONE]\n");
    EXPECT_FALSE(summary().contains("broken"));
    for (const std::string stop :
         {"", "data: {\"choices\":[{\"delta\":{},\"finish_reason\":\"content_filter\"}]}\n",
          "data: {\"error\":\"busy\"}\n"}) {
        stream(half + stop);
        end = summary();
        EXPECT_EQ(end["stored"], false);
        EXPECT_THAT(end["text"].get<std::string>(), StartsWith("Полови\n\n— ответ оборван: "));
        EXPECT_EQ(stored()["summary"]["text"], "Целый");
    }
    EXPECT_EQ(end["broken"], "Конспект не дописан: сервер сообщил: busy");
}

TEST_F(Assistant, ReadsALongRecordInParts) {
    use("ollama");
    save_record({{"utterances", {line(0, std::string(12'289, 'a'))}}});
    for (const char* text : {"Первая.", "Вторая."}) server.once("/api/chat", local_answer(text));
    server.once("/api/chat", local_answer("Итог."));
    EXPECT_EQ(summary()["text"], "Итог.");
    EXPECT_EQ(progress[0]["detail"],
              "Расшифровка длинная — 13 КБ текста, а m за один заход берёт до 12 КБ. Поэтому читаю по "
              "частям: перескажу каждую из 2, потом сведу пересказы в один конспект. Модель считает на этом "
              "компьютере: первая часть идёт дольше остальных — модель загружается в память.");
    EXPECT_THAT(notes(), ElementsAre("plan: ", "map: Длинная запись, читаю по частям: 1 из 2",
                                     "map: Длинная запись, читаю по частям: 2 из 2", "final: собираю итог"));
    const auto bodies = chat_bodies();
    EXPECT_EQ(bodies[0]["stream"], false);
    EXPECT_EQ(bodies[0]["keep_alive"], "5m");
    EXPECT_EQ(bodies[0]["options"]["num_predict"], 1024);
    EXPECT_EQ(bodies[2]["messages"][1]["content"], std::string("Первая.\n\nВторая.") + kRussian);

    // Of a part that a service doesn't let pass, nothing is told.
    save_record({{"utterances", {line(0, std::string(12'289, 'b'))}}});
    server.once("/api/chat", local_answer(""));
    for (const char* text : {"Вторая.", "Итог."}) server.once("/api/chat", local_answer(text));
    EXPECT_THAT(summary()["text"].get<std::string>(), StartsWith("Итог.\n\n— часть записи сюда не вошла"));
    chat_bodies();

    // The server read 700 tokens of a text that has more: it cut it.
    save_record({{"utterances", {line(0, std::string(6'000, 'a') + std::string(6'000, 'b'))}}});
    for (uint64_t tokens : {700, 2000, 2000, 9}) server.once("/api/chat", local_answer("Да.", tokens));
    EXPECT_EQ(summary()["text"], "Да.");
    EXPECT_THAT(notes(), testing::Contains("map: текст не влез целиком — дроблю на части"));
    EXPECT_EQ(chat_bodies().size(), 4);
}

// How many bytes a token holds depends on the model and the language.
TEST_F(Assistant, TakesNoWholeTextForACutOne) {
    size_t bytes_per_token = 0, window = SIZE_MAX;
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        const Json body = Json::parse(request.substr(request.find("\r\n\r\n") + 4));
        const size_t bytes = body["messages"].back()["content"].get<std::string>().size();
        return FileServer::answer(
            200, Json{{"choices", {{{"message", {{"content", "Итог."}}}}}},
                      {"usage", {{"prompt_tokens", std::min(bytes / bytes_per_token, window)}}}}
                     .dump());
    });
    for (size_t bytes : {4, 10}) {
        bytes_per_token = bytes;
        save_record({{"utterances", {line(0, std::string(22'000, 'a'))}}});
        EXPECT_EQ(summary(std::to_string(bytes))["text"], "Итог.");
        EXPECT_EQ(chat_bodies().size(), 2) << bytes;  // the text and a sample of it
    }

    // Another record in another language, which is cut.
    std::filesystem::rename(data / "transcripts/a.json", data / "transcripts/b.json");
    bytes_per_token = 4;
    window = 3000;
    EXPECT_EQ(summary()["text"], "Итог.");
    EXPECT_THAT(notes(), testing::Contains("map: текст не влез целиком — дроблю на части"));
}

TEST_F(Assistant, MakesPartsSmallerUntilTheyFit) {
    Json lines = Json::array();
    for (int i = 0; i < 40; ++i) lines.push_back(line(i, std::to_string(i) + std::string(998, 'a')));
    save_record({{"utterances", lines}});
    const std::string kChat = "/v1/chat/completions";
    const std::string too_long = FileServer::answer(400, R"({"error":{"code":"context_length_exceeded"}})");
    auto whole = [](const char* finish) {
        return FileServer::answer(
            200,
            Json{{"choices", {{{"message", {{"content", "Часть."}}}, {"finish_reason", finish}}}}}.dump());
    };
    // Two parts; the first is too long, then one of four is cut off, which is enough, and one is too early.
    server.once(kChat, too_long);
    server.once(kChat, whole("length"));
    server.once(kChat, FileServer::answer(429, "", "Retry-After: 30\r\n"));
    for (int i = 0; i < 3; ++i) server.once(kChat, whole("stop"));
    for (int i = 0; i < 3; ++i) server.once(kChat, FileServer::answer(500, ""));
    const Json failed = summary();
    EXPECT_EQ(failed["code"], "upstream");
    EXPECT_THAT(failed["error"].get<std::string>(), HasSubstr("500. Прочитанное сохранено"));
    auto bodies = chat_bodies();
    ASSERT_EQ(bodies.size(), 9);
    EXPECT_EQ(bodies[2], bodies[3]);
    EXPECT_THAT(notes(),
                testing::IsSupersetOf({"wait: Сервис просит подождать 30 с — потом продолжу",
                                       "wait: Сервер провайдера отвечает ошибкой 500 — повторю через 20 с"}));

    // What was read stays for the next try.
    stream(piece("Итог.") + "data: [DONE]\n");
    EXPECT_EQ(summary()["text"], "Итог.");
    bodies = chat_bodies();
    ASSERT_EQ(bodies.size(), 1);
    EXPECT_EQ(bodies[0]["messages"][1]["content"],
              "Часть.\n\nЧасть.\n\nЧасть.\n\nЧасть." + std::string(kRussian));

    // So it does for another question. Who asks for the same again wants new answers, about the parts too,
    // even if the service fails meanwhile.
    stream(piece("Иначе.") + "data: [DONE]\n");
    EXPECT_EQ(summary("Подробно")["text"], "Иначе.");
    EXPECT_EQ(chat_bodies().size(), 1);
    server.once(kChat, whole("stop"));
    server.once(kChat, FileServer::answer(401, ""));
    EXPECT_EQ(summary()["code"], "auth");
    EXPECT_EQ(chat_bodies().size(), 2);
    for (int i = 0; i < 3; ++i) server.once(kChat, whole("stop"));
    stream(piece("Новый.") + "data: [DONE]\n");
    EXPECT_EQ(summary()["text"], "Новый.");
    EXPECT_EQ(chat_bodies().size(), 4);

    server.otherwise([&](const std::string&) { return too_long; });
    use("custom", {{"model", "tiny"}});
    EXPECT_THAT(summary()["error"].get<std::string>(),
                StartsWith("Текст не помещается даже мелкими кусками"));
}

TEST_F(Assistant, ASummaryThatStartsByItselfWaitsForTheLine) {
    use("lmstudio", {{"lmstudio", {{"base_url", "http://127.0.0.1:1/v1"}, {"model", "m"}}},
                     {"summary", {{"autostart", true}}}});
    for (bool automatic : {false, true}) {
        const Json end = done(llm_run::start_summary(
            emit, {.key = "/a.wav", .gen = 7, .automatic = automatic, .clock = &clock}, ""));
        EXPECT_EQ(end["code"], "network");
        EXPECT_EQ(std::ranges::count_if(notes(), [](auto& note) { return note.starts_with("wait: "); }),
                  automatic ? 2 : 0);
    }
}

TEST_F(Assistant, ASummaryThatTheComputerMayHaveDiedOfIsNotBegunAtEveryStart) {
    use("custom", {{"summary", {{"autostart", true}}}});
    save_record({{"utterances", {line(0, "Привет")}}, {"summary_due", true}});
    for (int start = 0; start < 5; ++start) {
        llm_run::DueSummaries summaries(emit);
        summaries.end();  // what fails from now on is still due
        summaries.resume();
    }
    EXPECT_EQ(chat_bodies().size(), 3);
}

TEST_F(Assistant, AComputerAtHomeThatIsTooSlowForAPartGetsSmallerOnes) {
    auto ask = [&](const char* address, size_t bytes) {
        use("custom", {{"base_url", address}});
        auto run = llm_run::make_run(config::load(), emit, "summary", {.key = "/a.wav"});
        auto silence = [](llm::ChatRequest& request) -> llm::LlmResult<llm::ChatReply> {
            return std::unexpected(llm::connect_error(request.endpoint, {base::HttpProblem::timeout}));
        };
        return llm_run::ask_about(*run, std::string(bytes, 'a'), run->request({}, 8), silence).error().kind;
    };
    EXPECT_EQ(ask("http://192.168.0.2/v1", 12'000), llm::LlmErrorKind::too_long);
    EXPECT_EQ(ask("http://192.168.0.2/v1", 3'000), llm::LlmErrorKind::network);
    EXPECT_EQ(ask("https://llm.example/v1", 12'000), llm::LlmErrorKind::network);

    // However long a run takes, it doesn't try larger ones again.
    int refusals = 0;
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        clock.advance(std::chrono::hours(2));
        if (request.size() > 15'000) return ++refusals, FileServer::answer(413, "");
        return FileServer::answer(200, R"({"choices":[{"message":{"content":"Да."}}]})");
    });
    use("custom");
    Json lines = Json::array();
    for (int i = 0; i < 60; ++i) lines.push_back(line(i, std::to_string(i) + std::string(998, 'a')));
    save_record({{"utterances", lines}});
    EXPECT_EQ(summary()["text"], "Да.");
    EXPECT_EQ(refusals, 1);
    EXPECT_THAT(progress[0]["step"].get<std::string>(), StartsWith("Модель не ответила за 10 минут"));
}

TEST_F(Assistant, AModelThatThinksUnaskedGetsRoomForIt) {
    save_record({{"utterances", {line(0, std::string(40'000, 'a'))}}});
    server.otherwise([](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        const Json body = Json::parse(request.substr(request.find("\r\n\r\n") + 4));
        const bool gets_through = body["max_tokens"] > 3000;
        return FileServer::answer(200, Json{{"choices",
                                             {{{"message", {{"content", gets_through ? "Итог." : ""}}},
                                               {"finish_reason", gets_through ? "stop" : "length"}}}}}
                                           .dump());
    });
    EXPECT_EQ(summary()["text"], "Итог.");
    EXPECT_EQ(chat_bodies().size(), 4);  // only the first of two parts was asked about twice

    use("custom", {{"model", "another"}});  // gets half through
    stream(piece("Пол") + R"(data: {"choices":[{"finish_reason":"length"}]})" + "\n");
    EXPECT_EQ(chat()["text"], "Итог.");

    // One that thinks on and on wouldn't get further with less of the text.
    use("custom", {{"model", "endless"}});
    chat_bodies();
    auto stream_to_limit = [&](const std::string& said, int tokens) {
        const Json end{{"choices", {{{"finish_reason", "length"}}}},
                       {"usage", {{"completion_tokens", tokens}}}};
        stream(fmt::format("{}data: {}\n", said, end.dump()));
    };
    for (int tokens : {2000, 4000}) stream_to_limit(piece("Пол"), tokens);
    EXPECT_THAT(chat()["text"].get<std::string>(), StartsWith("Пол\n\n— ответ оборван"));
    stream_to_limit("data: {\"choices\":[{\"delta\":{\"reasoning\":\"Так\"}}]}\n", 4000);
    EXPECT_THAT(chat()["error"].get<std::string>(), StartsWith("Модель всё обдумывала"));
    EXPECT_EQ(chat_bodies().size(), 3);
}

// What was sent fits, but leaves hardly any room for an answer.
TEST_F(Assistant, AnAnswerThatTheTextLeavesNoRoomForIsWrittenAboutParts) {
    const std::string answer(1500, 'x');
    std::string begun = "xx";
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        constexpr size_t kContext = 12'000;  // bytes
        const bool is_whole = request.size() + answer.size() <= kContext;
        const Json choice{{"message", {{"content", is_whole ? answer : begun}}},
                          {"finish_reason", is_whole ? "stop" : "length"}};
        return FileServer::answer(200, Json{{"choices", {choice}}}.dump());
    });
    Json lines = Json::array();
    auto add_lines = [&](int count) {
        for (int i = 0; i < count; ++i)
            lines.push_back(line(i, std::to_string(lines.size()) + std::string(998, 'a')));
        save_record({{"utterances", lines}});
    };
    add_lines(11);
    EXPECT_EQ(summary()["text"], answer);
    EXPECT_EQ(chat()["text"], answer);
    begun = "";  // nor for its first word
    use("custom", {{"model", "another"}});
    add_lines(20);
    EXPECT_EQ(summary()["text"], answer);
}

TEST_F(Assistant, FindsOutWhatStandsAtAnOwnAddress) {
    const std::string list = R"({"object":"list","data":[]})";
    server.put("/v1/models", list);
    server.put("/api/tags", R"({"models":[],"data":[]})");  // only imitates it
    use("custom", {{"base_url", server.host}});
    server.once("/models", FileServer::answer(503, ""));  // busy: it is looked at again the next time
    EXPECT_EQ(chat()["ok"], false);
    server.requests();
    server.once("/v1/models", FileServer::answer(503, ""));
    for (const char* now : {"busy", "free"}) {
        stream(piece("Да") + "data: [DONE]\n");
        EXPECT_EQ(chat()["text"], "Да") << now;
        EXPECT_THAT(server.requests(),
                    ElementsAre("/api/tags", "/models", "/v1/models", "/v1/chat/completions"))
            << now;
    }

    FileServer ollama;
    ollama.put("/api/tags", R"({"models":[{"name":"m:latest"}]})");
    ollama.put("/api/chat", R"({"message":{"content":"Да."},"done":true})");
    use("custom", {{"base_url", ollama.host + "/v1"}, {"model", "m:latest"}});
    EXPECT_EQ(llm_run::test_provider("custom", {}, {}).value(), "Модель «m» отвечает");
    ollama.whole_requests();
    EXPECT_EQ(chat()["text"], "Да.");
    EXPECT_THAT(ollama.whole_requests().back(), HasSubstr(R"("num_ctx":8192)"));
}

TEST_F(Assistant, NothingGoesToTheCloudThroughTheLocalServer) {
    use("ollama");
    server.put("/api/tags",
               R"({"models":[{"name":"m:latest","remote_host":"https://ollama.com:443"},{"name":"own"}]})");
    EXPECT_THAT(chat()["error"].get<std::string>(), HasSubstr("работает в облаке Ollama"));
    EXPECT_THAT(summary()["error"].get<std::string>(), HasSubstr("работает в облаке Ollama"));
    EXPECT_TRUE(chat_bodies().empty());
    EXPECT_THAT(llm_run::ai_list_models("ollama", std::nullopt).value(), ElementsAre("own"));
}

TEST_F(Assistant, KeepsNothingOfARecordThatIsDeletedMeanwhile) {
    Json lines = Json::array();
    for (int i = 0; i < 40; ++i) lines.push_back(line(i, std::string(1000, 'a')));
    save_record({{"utterances", lines}});
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        std::filesystem::remove(data / "transcripts/a.json");
        return FileServer::answer(200, R"({"choices":[{"message":{"content":"Часть."}}]})");
    });
    EXPECT_EQ(summary()["code"], "cancelled");
    EXPECT_EQ(chat_bodies().size(), 1);
    EXPECT_FALSE(std::filesystem::exists(data / "words"));

    // An edit looks through its answers once more when it has the last one.
    save_record({{"utterances", lines}});
    server.otherwise([&, asked = 0](const std::string& request) mutable {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        if (++asked == 2)
            for (const char* gone : {"transcripts/a.json", "words"}) std::filesystem::remove_all(data / gone);
        return FileServer::answer(200, R"({"choices":[{"message":{"content":"Не буду"}}]})");
    });
    edit();
    EXPECT_FALSE(std::filesystem::exists(data / "words"));
}

TEST_F(Assistant, AServiceWithoutCreditIsAskedForNoFurtherPart) {
    Json lines = Json::array();
    for (int i = 0; i < 40; ++i) lines.push_back(line(i, std::string(3000, 'a')));
    save_record({{"utterances", lines}});
    const std::string told = R"({"error":{"code":402,"message":"Счёт пуст."}})";
    for (const int status : {402, 200}) {  // some begin the answer before they know
        use("custom", {{"model", std::to_string(status)}});
        server.otherwise([&, asked = 0](const std::string& request) mutable {
            if (!request.starts_with("POST")) return FileServer::answer(404, "");
            return ++asked == 1 ? FileServer::answer(200, R"({"choices":[{"message":{"content":"Часть."}}]})")
                                : FileServer::answer(status, told);
        });
        EXPECT_EQ(
            summary()["error"],
            "Ошибка 402: Счёт пуст. Прочитанное сохранено: запустите ещё раз — и продолжу с этого места")
            << status;
        chat_bodies();
        EXPECT_THAT(edit()["error"].get<std::string>(), StartsWith("Ошибка 402: Счёт пуст.")) << status;
        EXPECT_EQ(chat_bodies().size(), 1) << status;
    }
}

// Reads 4096 tokens of three bytes, twice a minute, and refuses longer texts in its own manner.
class SmallModel {
public:
    SmallModel(FileServer& server, const ManualClock& clock, std::string manner)
        : clock_(clock), manner_(std::move(manner)) {
        server.otherwise([this](const std::string& request) {
            return request.starts_with("POST")
                       ? answer(Json::parse(request.substr(request.find("\r\n\r\n") + 4)))
                       : FileServer::answer(404, "");
        });
    }
    std::multiset<std::string> read;  // texts that it took in whole

private:
    std::string answer(const Json& body) {
        while (!answered_.empty() && clock_.millis() - answered_.front() >= 60'000) answered_.pop_front();
        if (answered_.size() == 2) return FileServer::answer(429, "", "Retry-After: 60\r\n");
        std::string text;
        for (const Json& message : body["messages"]) text += message["content"].get<std::string>();
        const size_t tokens = text.size() / 3;
        if (tokens > 4096 && manner_ != "cuts") {
            if (manner_ == "is silent" && body["stream"] == true)
                return FileServer::answer(200, "data: [DONE]\n");
            return FileServer::answer(400, R"({"error":{"code":"context_length_exceeded","message":"x"}})");
        }
        answered_.push_back(clock_.millis());
        if (tokens <= 4096) read.insert(text);
        const std::string said = say(text, body["messages"].back()["content"]);
        const Json usage{{"prompt_tokens", std::min<size_t>(tokens, 4096)}};
        if (body["stream"] == false)
            return FileServer::answer(
                200, Json{{"choices", {{{"message", {{"content", said}}}}}}, {"usage", usage}}.dump());
        const Json piece{{"choices", {{{"delta", {{"content", said}}}, {"finish_reason", "stop"}}}}};
        const Json last{{"choices", Json::array()}, {"usage", usage}};
        return FileServer::answer(200, "data: " + piece.dump() + "\n\ndata: " + last.dump() + "\n\n");
    }
    static std::string say(const std::string& text, std::string asked) {
        if (text.contains("Ты правишь")) return base::replace_all(std::move(asked), "слово", "Слово");
        if (text.contains("Сожми") || text.contains("Объедини"))
            return "Пересказ: " + base::to_utf8(base::to_utf32(asked).substr(0, 200));
        return text.contains("лицензия стоит") ? "Сорок две." : "Итог.";
    }

    const ManualClock& clock_;
    const std::string manner_;
    std::deque<int64_t> answered_;
};

TEST_F(Assistant, ReadsThreeHoursWithASmallBusyModel) {
    Json lines = Json::array();
    for (int i = 0; i < 3600; ++i)
        lines.push_back(line(i * 3, fmt::format("a{} слово и ещё несколько слов о том о сём", i)));
    lines[2000]["text"] = "лицензия стоит сорок две тысячи";
    for (const char* manner : {"refuses", "is silent", "cuts"}) {
        SCOPED_TRACE(manner);
        save_record({{"utterances", lines}});
        use("custom", {{"model", manner}});
        SmallModel model(server, clock, manner);
        EXPECT_EQ(summary()["text"], "Итог.");
        EXPECT_EQ(chat("Сколько стоит лицензия?")["text"], "Сорок две.");
        EXPECT_EQ(chat("О чём говорили?")["text"], "Итог.");  // as the summary read it
        const Json edited = edit();
        EXPECT_EQ(edited["changed"], 3599) << edited["skipped"];
        EXPECT_EQ(std::set(model.read.begin(), model.read.end()).size(), model.read.size());
        EXPECT_LT(model.read.size(), 200);
        chat_bodies();
        chat("О чём говорили?");
        EXPECT_GT(chat_bodies().size(), 20);  // asked again, it is read again
        server.otherwise({});
    }
}

TEST(Chunks, EndAfterSentencesOrWords) {
    const std::string a(200, 'a'), b(250, 'b');
    EXPECT_THAT(llm_run::split_into_chunks(a + ". " + b + "\nc", 1), ElementsAre(a + ".", b + "\nc"));
    EXPECT_THAT(llm_run::split_into_chunks(a + " " + b, 400), ElementsAre(a, b));
    EXPECT_THAT(llm_run::split_into_chunks(std::string(399, 'a') + "я", 400),
                ElementsAre(std::string(399, 'a'), "я"));
    EXPECT_THAT(llm_run::split_into_chunks(a + "\n" + a + "\n" + a, 401), ElementsAre(a + "\n" + a, a));
}

TEST_F(Assistant, AnswersWithTheTalkSoFar) {
    Json talk = Json::array({{{"content", "без роли"}}});
    for (int i = 0; i < 10; ++i)
        talk.push_back({{"role", i % 2 ? "assistant" : "user"}, {"content", std::to_string(i)}});
    save_record({{"utterances", {line(61.9, " Да ", 0), line(3600, "Нет", 1), line(1, " ")}},
                 {"names", {"Аня"}},
                 {"ai", {{"chat", talk}, {"summary", {{"text", "s"}}}}}});
    stream(piece("Ответ") + "data: [DONE]\n");
    const Json end = chat(" Что? ", {.speakers = true, .timestamps = true, .lang = "en"});
    EXPECT_EQ(end["asked"], "Что?");
    EXPECT_THAT(
        texts(chat_bodies().at(0)["messages"]),
        ElementsAre(
            "Ты отвечаешь на вопросы по расшифровке разговора. Опирайся только на текст ниже; если ответа в "
            "нём нет — так и скажи.\n\nРасшифровка:\n[01:01] Аня: Да\n[01:00:00] Спикер 2: Нет",
            "2", "3", "4", "5", "6", "7", "8", "9", "Что?\n\nWrite the entire answer in English only."));
    EXPECT_EQ(stored()["chat"].size(), 13);
    EXPECT_EQ(stored()["summary"]["text"], "s");
    EXPECT_EQ(stored()["chat"][12], (Json{{"role", "assistant"}, {"content", "Ответ"}, {"at", end["at"]}}));

    stream(piece("Dear") + "data: [DONE]\n");
    chat("Напиши письмо на английском");
    EXPECT_EQ(base::trim(texts(chat_bodies().at(0)["messages"]).back()), "Напиши письмо на английском");
    stream(piece("Dear") + "data: [DONE]\n");
    summary("Напиши письмо на английском");
    EXPECT_THAT(texts(chat_bodies().at(0)["messages"]).back(), Not(HasSubstr("на русском")));

    // A prompt asks for itself; one long answer leaves only itself and its question.
    stream(piece(std::string(50'000, 'x')) + "data: [DONE]\n");
    EXPECT_EQ(done(llm_run::start_chat(emit, {.key = "/a.wav", .prompt_id = "numbers"}, ""))["asked"],
              "Цифры и факты");
    EXPECT_EQ(stored()["chat"].size(), 2);
    EXPECT_THAT(texts(chat_bodies().at(0)["messages"]).back(), StartsWith("Выпиши все числа"));
}

TEST_F(Assistant, AnAnswerThatBrokeOffCostsNoSecondReading) {
    Json lines = Json::array();
    for (int i = 0; i < 40; ++i) lines.push_back(line(i, std::string(3000, 'a')));
    save_record({{"utterances", lines}});
    bool breaks_off = true;
    server.otherwise([&](const std::string& request) {
        if (!request.starts_with("POST")) return FileServer::answer(404, "");
        if (request.contains(R"("stream":false)"))
            return FileServer::answer(200, R"({"choices":[{"message":{"content":"Часть."}}]})");
        return "HTTP/1.1 200 X\r\n\r\n" + piece("Да") + (breaks_off ? "" : "data: [DONE]\n");
    });
    EXPECT_THAT(chat("О чём говорили?")["text"].get<std::string>(), HasSubstr("оборван"));
    EXPECT_GT(chat_bodies().size(), 2u);
    breaks_off = false;
    EXPECT_EQ(chat("О чём говорили?")["text"], "Да");
    EXPECT_EQ(chat_bodies().size(), 1u);
}

TEST_F(Assistant, KeepsFortyEntries) {
    Json talk = Json::array();
    for (int i = 0; i < 40; ++i) talk.push_back({{"role", "user"}, {"content", std::to_string(i)}});
    save_record({{"utterances", {line(0, "a")}}, {"ai", {{"chat", talk}}}});
    stream(piece("Ответ") + "data: [DONE]\n");
    chat();
    EXPECT_EQ(stored()["chat"].size(), 40);
    EXPECT_EQ(stored()["chat"][0]["content"], "2");
}

TEST(Excerpts, AreWhatTheQuestionIsAbout) {
    std::vector<std::string> lines;
    for (int i = 0; i < 100; ++i) lines.push_back("Обычная строка " + std::to_string(i));
    lines[10] = "Иванов обещал бюджет к пятнице";
    lines[50] = "бюджета не хватает";
    auto find = [&](const char* question, size_t limit = 150) {
        return llm_run::find_excerpts(lines, question, limit);
    };
    EXPECT_EQ(find("Что Иванову сказали о бюджетах?"),
              "…\nОбычная строка 9\nИванов обещал бюджет к пятнице\n…\nбюджета не хватает\n…");
    EXPECT_THAT(*find("Когда говорил Иванов?"),
                testing::AllOf(HasSubstr("строка 9\nИванов"), HasSubstr("пятнице\nОбычная строка 11")));
    // The same word at the question's end and elsewhere must not hide where its other form stands.
    lines[30] = "цена вопроса";
    lines[70] = "сошлись на цене в триста";
    lines[80] = "сроки сдвинули";
    lines[90] = "НДС сверху";
    lines[95] = "отчёт готов";
    EXPECT_THAT(*find("Какая цена?", 200), HasSubstr("триста"));
    EXPECT_THAT(find("Что по срокам?").value_or(""), HasSubstr("сдвинули"));
    EXPECT_THAT(find("Что с НДС?").value_or(""), HasSubstr("сверху"));
    EXPECT_THAT(find("Что с отчетом?").value_or(""), HasSubstr("готов"));
    lines[97] = "скажем, напишите решение и список задач за прошлый год";
    for (const char* broad :
         {"О чём говорили?", "Какие строки?", "", "Расскажи про слонов", "Составь список задач",
          "Скажи, какие решения приняли", "Напиши письмо", "Как прошла встреча?"})
        EXPECT_EQ(find(broad), std::nullopt) << broad;
    // Beside another word the list is what the question is about.
    EXPECT_THAT(find("Кому отчёт и список?", 250).value_or(""),
                testing::AllOf(HasSubstr("готов"), HasSubstr("список")));
    lines[98] = "участок купили";
    EXPECT_THAT(find("Что с участком?").value_or(""), HasSubstr("купили"));
}

TEST_F(Assistant, GivesWayToAStrictServer) {
    auto refuse = [&](const std::string& member) {
        server.once("/v1/chat/completions",
                    FileServer::answer(400, R"({"error":"unsupported: )" + member + "\"}"));
    };
    refuse("reasoning_effort");
    refuse("max_tokens");
    server.once(
        "/v1/chat/completions",
        FileServer::answer(422, R"({"detail":[{"loc":["body","temperature"],"msg":"not allowed"}]})"));
    stream(piece("Да") + "data: [DONE]\n");
    EXPECT_EQ(chat()["text"], "Да");
    const Json last = chat_bodies().back();
    EXPECT_EQ(last["max_completion_tokens"], 2000);
    for (const char* refused : {"max_tokens", "reasoning_effort", "temperature"})
        EXPECT_FALSE(last.contains(refused)) << refused;

    // From now on it gets none of them, and what it still refuses is an error.
    refuse("messages");
    EXPECT_EQ(edit()["error"], "Ошибка 400: unsupported: messages");
    EXPECT_EQ(chat_bodies().size(), 1u);
}

TEST_F(Assistant, SaysThatAStoredKeyCannotBeRead) {
    use("polza", {{"keys", {{"polza_enc", "of another computer"}}}});
    EXPECT_THAT(llm_run::start_chat(emit, {.key = "/a.wav"}, "Что?").error().text,
                testing::HasSubstr("хранилище паролей"));
}

TEST_F(Assistant, ALockedKeyIsShownUnreadAndCannotBeDeleted) {
    ASSERT_TRUE(llm_run::set_llm_key("proxyapi", "short-1234"));
    ASSERT_TRUE(llm_run::set_llm_key("polza", "a-key-of-some-length-1234"));
    lock_keyring();
    const Json keys = llm_run::ai_config()["keys"];
    EXPECT_EQ(keys[0], (Json{{"provider", "polza"}, {"present", true}, {"tail", "1234"}}));
    EXPECT_EQ(keys[1], (Json{{"provider", "proxyapi"}, {"present", true}, {"tail", ""}}));
    EXPECT_EQ(llm_run::set_llm_key("polza", "").error().text, "Ключ не удалён: хранилище паролей не открыто");
}

// Accepts connections and never says a word.
class DeafServer {
public:
    DeafServer() {
        socket_ = base::Fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
        ::listen(socket_.get(), 16);
        socklen_t size = sizeof address;
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        url = fmt::format("http://127.0.0.1:{}/v1", ntohs(address.sin_port));
    }
    std::string url;

private:
    base::Fd socket_;
};

TEST_F(Assistant, RunsOneAtATimeAndLetsGoAtOnce) {
    DeafServer deaf;
    use("custom", {{"base_url", deaf.url}});
    const llm_run::Ask ask{.key = "/a.wav", .gen = 7};
    auto starts = {+[](const llm_run::Emit& emit, const llm_run::Ask& ask) {
                       return llm_run::start_chat(emit, ask, "?");
                   },
                   +[](const llm_run::Emit& emit, const llm_run::Ask& ask) {
                       return llm_run::start_edit(emit, ask, "?");
                   }};
    for (auto start : starts) {
        auto started = start(emit, ask);
        ASSERT_TRUE(started);
        EXPECT_EQ(llm_run::start_summary(emit, ask, "").error().text, "Уже идёт другой запрос к нейронке");
        base::sleep_ms(100);  // a chance to get stuck in the request
        EXPECT_EQ(llm_run::ai_status()["gen"], 7);
        llm_run::ai_cancel();
        const Json end = done(started);
        EXPECT_EQ(end["code"], "cancelled");
        EXPECT_EQ(llm_run::ai_status(), (Json{{"running", false}, {"gen", 0}}));
    }
    EXPECT_EQ(stored(), Json());

    // One that is still being prepared never starts.
    auto run = llm_run::make_run(config::load(), emit, "chat", ask);
    llm_run::ai_cancel();
    EXPECT_TRUE(llm_run::start(*run, {}).error().cancelled());

    // A run that follows a cancelled one waits for its end, and may be cancelled meanwhile.
    const base::CancelFlag may_end;
    auto unheard = [](const std::string&, const Json&) {};
    auto hold = [may_end](const llm_run::Run&) -> llm_run::Outcome {
        may_end.wait_for(std::chrono::seconds(60));
        return Json::object();
    };
    ASSERT_TRUE(llm_run::start(*llm_run::make_run(config::load(), unheard, "chat", ask), hold));
    llm_run::ai_cancel();
    run = llm_run::make_run(config::load(), emit, "chat", ask);
    auto waiting = base::Worker<bool>::start("waiting", [&] {
        auto started = llm_run::start(*run, hold);
        return !started && started.error().cancelled();
    });
    llm_run::ai_cancel();
    may_end.set();
    EXPECT_EQ(waiting->take(), true);
    ASSERT_TRUE(eventually([] { return llm_run::ai_status()["running"] == false; }));
    use("custom");
    stream(piece("Да") + "data: [DONE]\n");
    EXPECT_EQ(chat()["text"], "Да");
}

TEST_F(Assistant, TellsWhatCantBeStartedOrSaved) {
    auto refusal = [&](const llm_run::Ask& ask, std::string_view question) {
        return llm_run::start_chat(emit, ask, question).error().text;
    };
    EXPECT_EQ(refusal({.key = "/a.wav"}, " "), "Пустой вопрос");
    EXPECT_THAT(refusal({.key = "/gone.wav"}, "?"),
                StartsWith("Расшифровки этой записи больше нет на диске"));
    use("custom", {{"model", " "}});
    EXPECT_EQ(refusal({.key = "/a.wav"}, "?"), "Не выбрана модель — задайте её в настройках AI");
    use("custom", {{"base_url", "HTTP://h"}});
    EXPECT_EQ(refusal({.key = "/a.wav"}, "?"), "Адрес должен начинаться с http:// или https://");
    use("custom", {{"base_url", ""}});
    EXPECT_EQ(refusal({.key = "/a.wav"}, "?"), "Не задан адрес сервера");
    use("custom");
    save_record({{"utterances", {{{"start", "x"}}}}});
    EXPECT_EQ(refusal({.key = "/a.wav"}, "?"), "Расшифровка записи не читается");
    save_record({{"utterances", {line(0, " ")}}});
    EXPECT_EQ(llm_run::start_summary(emit, {.key = "/a.wav"}, "").error().text,
              "В записи нет текста — суммаризировать нечего");

    stream(piece("Да") + "data: [DONE]\n");
    auto started = llm_run::start_chat(
        [&](const std::string& name, const Json& payload) {
            if (name == "ai:progress") std::filesystem::remove(data / "transcripts/a.json");
            emit(name, payload);
        },
        {.key = "/a.wav"}, "?");
    EXPECT_EQ(done(started)["code"], "cancelled");  // and the deleted text stays here
    EXPECT_TRUE(chat_bodies().empty());
}

TEST_F(Assistant, AnswersLandInTheirRecordWhateverComesUnderItsPath) {
    stream(piece("Да") + "data: [DONE]\n");
    auto started = llm_run::start_chat(
        [&](const std::string& name, const Json& payload) {
            const Json record = record_files::load_transcript("/a.wav").value_or(Json());
            if (name == "ai:progress" && record["created_at"] == 1 && *record_files::set_apart(record))
                (void)record_files::upsert_history_entry({{"key", "/a.wav"}, {"created_at", 2}});
            emit(name, payload);
        },
        {.key = "/a.wav"}, "?");
    EXPECT_FALSE(done(started).contains("saved"));
    EXPECT_EQ(stored()["chat"][1]["content"], "Да");
    EXPECT_FALSE(record_files::load_transcript("/a.wav")->contains("ai"));
}

TEST_F(Assistant, PromptsAreThoseOfTheProgramAsTheUserChangedThem) {
    Json settings = {{"ai",
                      {{"default_prompt", "gone"},
                       {"prompts",
                        {{{"id", "summary"}, {"body", "  "}, {"title", "Моё"}},
                         {{"id", "fix_punct"}, {"hidden", true}},
                         {{"id", "actions"}, {"hidden", false}},
                         {{"id", "mine"}, {"body", "Стихами"}},
                         {{"id", "empty"}}}}}}};
    const Json catalogue = llm_run::prompt_catalogue(settings);
    ASSERT_EQ(catalogue.size(), 14);
    EXPECT_EQ(catalogue[0]["title"], "Моё");
    EXPECT_EQ(catalogue[0]["edited"], true);
    EXPECT_EQ(catalogue[1]["edited"], false);
    EXPECT_THAT(catalogue[0]["body"], HasSubstr("Перескажи разговор"));
    EXPECT_EQ(catalogue[13], (Json{{"id", "mine"},
                                   {"title", "Без названия"},
                                   {"icon", "i-sparkle"},
                                   {"color", "#63c9f5"},
                                   {"body", "Стихами"},
                                   {"kind", "both"},
                                   {"hint", ""},
                                   {"builtin", false},
                                   {"edited", true},
                                   {"hidden", false}}));
    EXPECT_EQ(llm_run::hidden_builtin_prompts(settings)[0]["id"], "fix_punct");
    EXPECT_EQ(llm_run::default_prompt_id(settings), "summary");
    EXPECT_THAT(llm_run::prompt_body(settings, "fix_punct"), HasSubstr("Перескажи разговор"));
    EXPECT_EQ(llm_run::prompt_title(settings, "fix_punct"), "Промпт");

    Json& changes = settings["ai"]["prompts"];
    for (Json& entry : changes) entry["hidden"] = true;  // one's own can't be
    changes.push_back({{"id", "key"}, {"hidden", true}});
    EXPECT_EQ(llm_run::default_prompt_id(settings), "mine") << "the others are the chat's";
}

TEST(Languages, AreLeftToWhoAsksForOne) {
    for (const char* wish :
         {"Ответь на немецком", "Кратко и по-английски", "ответь по английски", "Нужен перевод на казахский",
          "Переведи итог на татарский", "Translate it into Greek"})
        EXPECT_EQ(llm_run::language_order({}, wish), "") << wish;
    for (const char* wish : {"Сколько нужно перевести подрядчику?", "Что обещал немецкий партнёр?",
                             "Кто выходит на польский рынок?", "Как прошёл english club?"})
        EXPECT_NE(llm_run::language_order({}, wish), "") << wish;
}

TEST(Services, KeepTheirOwnModels) {
    Json settings{{"ai",
                   {{"provider", "lmstudio"},
                    {"model", "own"},
                    {"polza", {{"model", "a/b"}}},
                    {"ollama", {{"model", "small"}}}}}};
    auto chosen = [&](const char* provider) { return llm_run::chosen_model(settings, provider); };
    EXPECT_THAT((std::vector{chosen("lmstudio"), chosen("polza"), chosen("ollama"), chosen("custom")}),
                ElementsAre("own", "a/b", "small", ""));
    settings["ai"]["provider"] = "ollama";  // `ai.model` is nobody's
    EXPECT_THAT((std::vector{chosen("lmstudio"), chosen("polza"), chosen("ollama")}),
                ElementsAre("", "a/b", "small"));
}

}  // namespace
