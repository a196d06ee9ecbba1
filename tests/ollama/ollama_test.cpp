#include "ollama/ollama.h"

#include <sys/fsuid.h>
#include <unistd.h>

#include <condition_variable>

#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "support/eventually.h"
#include "support/file_server.h"
#include "support/temp_home.h"

using base::Json;
using testing::HasSubstr;

namespace {

constexpr uint64_t kGiB = 1 << 30;

TEST(Hardware, JudgedByWhatModelsNeed) {
    struct Case {
        ollama::HwInfo machine;
        uint64_t budget;
        bool local_ok;
        std::string verdict, note;
    };
    const Case cases[] = {
        {{"", 0, 16 * kGiB, 4, true},
         10'307'921'510,
         true,
         "Локальная нейронка пойдёт",
         "Apple Silicon, 16 ГБ"},
        {{"M", 0, 8 * kGiB, 8, true}, 5'153'960'755, false, "Памяти маловато", "M, 8,0 ГБ"},
        {{"C", 0, 16 * kGiB, 8},
         5'726'623'061,
         true,
         "Видеокарты нет — считать будет процессор",
         "8 ядер и 16 ГБ"},
        {{"C", 0, uint64_t{15'600} << 20, 8},  // what is left of 16 GB
         5'452'595'200,
         true,
         "Видеокарты нет — считать будет процессор",
         "8 ядер и 16 ГБ"},
        {{"C", 0, 64 * kGiB, 7},
         22'906'492'245,
         false,
         "Для локальной нейронки железа не хватит",
         "7 ядер, 64 ГБ"},
        {{"", 24 * kGiB, 8 * kGiB, 4},
         22'162'031'247,
         true,
         "Потянет любую локальную модель",
         "Видеокарта с 24 ГБ"},
        {{"G", 10 * kGiB, 8 * kGiB, 4},
         9'234'179'686,
         true,
         "Хорошее железо для локальной нейронки",
         "G с 10 ГБ"},
        {{"G", 4 * kGiB, 64 * kGiB, 16}, 3'693'671'874, false, "Видеопамяти маловато", "G с 4,0 ГБ"},
    };
    for (const Case& expected : cases) {
        const Json told = ollama::judge(expected.machine);
        EXPECT_EQ(told["budget"], expected.budget) << expected.verdict;
        EXPECT_EQ(told["local_ok"], expected.local_ok) << expected.verdict;
        EXPECT_EQ(told["verdict"], expected.verdict);
        EXPECT_THAT(told["note"], testing::StartsWith(expected.note));
    }
    EXPECT_EQ(ollama::gb_label(kGiB * 996 / 100), "10,0 ГБ");
    EXPECT_EQ(ollama::gb_label(kGiB * 21 / 2), "11 ГБ");
}

TEST(Catalogue, SaysWhatFitsAndWhatIsThere) {
    const Json tags = {{"models",
                        {{{"name", "qwen3:4b-instruct:latest"}, {"size", 5}},
                         {{"name", "own:latest"}, {"size", kGiB}},
                         {{"name", "their"}, {"size", kGiB}, {"remote_host", "https://ollama.com"}},
                         {{"size", 1}},
                         "odd"}}};
    const Json small = ollama::catalog({"", 0, 8 * kGiB, 8, true}, &tags);
    EXPECT_EQ(small["recommended"], "qwen3:4b-instruct");
    EXPECT_EQ(small["items"][0]["installed"], true);
    EXPECT_EQ(small["items"][0]["verdict"], "Займёт 3,6 ГБ оперативной памяти, считать будет процессор");
    EXPECT_EQ(small["items"][1]["fits"], false);
    EXPECT_EQ(small["others"], Json::array({{{"id", "own"}, {"size", kGiB}, {"size_label", "1,0 ГБ"}}}));

    const Json card = ollama::catalog({"", 4 * kGiB, 8 * kGiB, 8}, nullptr);
    EXPECT_EQ(card["reachable"], false);
    EXPECT_EQ(card["recommended"], Json());
    EXPECT_EQ(card["items"][0]["verdict"],
              "Нужно 3,6 ГБ, а свободно около 3,4 ГБ — часть уедет на процессор, и это в разы медленнее");
}

class Server : public TempHome {
protected:
    void use(std::string_view address) {
        write(data / "config.json", base::json_text(Json{{"ai", {{"ollama", {{"base_url", address}}}}}}));
    }
    // Everything that a pull tells, up to its end.
    std::vector<Json> pull(const std::string& model) {
        struct Told {
            std::mutex mutex;
            std::condition_variable changed;
            std::vector<Json> events;
            bool ended = false;
        };
        auto told = std::make_shared<Told>();
        auto started = ollama::ollama_pull(
            [told](std::string event, Json payload) {
                std::lock_guard lock(told->mutex);
                told->ended = event == "ollama:pull-done";
                EXPECT_NE(ollama::is_pulling(), told->ended);
                told->events.push_back(std::move(payload));
                told->changed.notify_all();
            },
            model);
        EXPECT_TRUE(started);
        std::unique_lock lock(told->mutex);
        EXPECT_TRUE(told->changed.wait_for(lock, std::chrono::seconds(60), [&] { return told->ended; }));
        return told->events;
    }
    FileServer server;
};

TEST_F(Server, IsStartedOnceForAllWhoAskAndListensWhereItIsLookedFor) {
    use(server.host + "/v1/v1/");
    EXPECT_EQ(ollama::base_url(), server.host);
    EXPECT_THAT(ollama::ensure_running("http://10.0.0.1:5").error().text,
                HasSubstr("Ollama на 10.0.0.1:5 не отвечает"));
    EXPECT_THAT(ollama::ensure_running("127.0.0.1:5").error().text, HasSubstr("http://"));

    const std::string search = std::getenv("PATH");
    ::setenv("PATH", (home / "bin").c_str(), 1);
    Json woken = ollama::ollama_wake();
    EXPECT_EQ(woken["installed"], false);
    EXPECT_THAT(woken["error"], HasSubstr("найти её на компьютере не получилось"));

    base::set_proxy_finder([](const std::string&) { return "http://proxy:3128"; });  // for its downloads
    write(home / "runs", "");
    write(home / "bin/ollama", fmt::format("#!/bin/sh\necho \"$* $OLLAMA_HOST $HTTPS_PROXY\" >>{0}/starts\n"
                                           "while [ -e {0}/runs ]; do /bin/sleep 0.1; done\n",
                                           home.native()));
    std::filesystem::permissions(home / "bin/ollama", std::filesystem::perms::owner_all);
    auto waiting = base::Worker<Json>::start("waiting", [] { return ollama::ollama_wake(); });
    ASSERT_TRUE(eventually([&] { return read(home / "starts").ends_with('\n'); }));
    const base::CancelFlag cancel;
    auto cancelled = base::Worker<bool>::start("cancelled", [&] {
        auto waited = ollama::ensure_running(server.host, cancel);
        return !waited && waited.error().cancelled();
    });
    cancel.set();
    EXPECT_EQ(cancelled->take(), true);

    server.put("/api/tags", "{}");
    EXPECT_EQ(waiting->take(), (Json{{"reachable", true}, {"started", true}, {"installed", true}}));
    const std::string start = fmt::format("serve {} http://proxy:3128\n", server.host.substr(7));
    EXPECT_EQ(read(home / "starts"), start);
    std::filesystem::remove(home / "runs");
    auto starts_again = [&] { return ollama::ensure_running(server.host) && read(home / "starts") != start; };
    EXPECT_TRUE(eventually(starts_again, 40'000)) << "it has ended";
    base::set_proxy_finder({});
    ::setenv("PATH", search.c_str(), 1);
}

TEST_F(Server, IsNotStartedWhereAnotherPersonsAnswers) {
    if (::getuid() != 0) GTEST_SKIP() << "only root can make a socket in another's name";
    ::setfsuid(1001);
    FileServer theirs;
    ::setfsuid(0);
    EXPECT_THAT(ollama::ensure_running(theirs.host).error().text, HasSubstr("другого пользователя"));
    EXPECT_THAT(theirs.requests(), testing::Each("")) << "connections without a word";
}

TEST_F(Server, PullTellsItsProgressAndExactlyOneEnd) {
    use(server.host);
    server.put("/api/tags", "{}");
    server.put(
        "/api/pull",
        "{\"status\":\"pulling manifest\"}\nnot json\n"
        "{\"status\":\"pulling abc\",\"digest\":\"abc\",\"completed\":10,\"total\":10}\n"
        "{\"status\":\"pulling d\",\"digest\":\"d\",\"completed\":2,\"total\":2}\n{\"status\":\"success\"}");
    const Json told = pull("m");
    ASSERT_EQ(told.size(), 4);
    EXPECT_EQ(told[0]["note"], "Начинаю…");
    EXPECT_EQ(told[1]["note"], "Смотрю, что качать…");  // the next line comes too soon to be told
    EXPECT_EQ(told[2]["note"], "Готово");
    EXPECT_EQ(told[2]["done"], 12);  // of all layers
    EXPECT_EQ(told[3], (Json{{"model", "m"}, {"ok", true}, {"error", ""}}));

    EXPECT_EQ(pull("qwen3:4b-instruct:latest")[0]["total"], 2'497'293'803);

    const std::pair<std::string, std::string> failures[] = {
        {FileServer::answer(200, "{\"status\":\"pulling abc\"}\n"), "Загрузка оборвалась: Ollama закрылась"},
        {FileServer::answer(
             200, "{\"error\":\"pull model manifest: file does not exist\"}\n{\"status\":\"success\"}\n"),
         "Такой модели нет в реестре Ollama"},
        {FileServer::answer(500, "{\"error\":\"write: No space left on device\"}"),
         "На диске не хватило места"},
        {FileServer::answer(200,
                            "{\"error\":\"pull model manifest: Get \\\"https://registry/v2\\\": dial tcp: "
                            "lookup registry: no such host\"}"),
         "Связь с реестром Ollama прервалась"},
        {FileServer::answer(400, "{}"), "Имя модели написано неверно"},
        {FileServer::answer(502, "Bad gateway"), "Bad gateway"},
        {FileServer::answer(200, std::string((1 << 20) + 10, 'x')), "Загрузка оборвалась"},
    };
    for (const auto& [answer, error] : failures) {
        server.once("/api/pull", answer);
        const Json end = pull("m").back();
        EXPECT_EQ(end["ok"], false) << error;
        EXPECT_THAT(end["error"], testing::StartsWith(error));
    }
    EXPECT_EQ(ollama::ollama_pull({}, " ").error().text, "не указана модель");
}

TEST_F(Server, ModelsAreRemovedAndTheirPlaceInMemoryIsTold) {
    use(server.host);
    server.put("/api/delete", "");
    EXPECT_TRUE(ollama::ollama_remove("m"));
    EXPECT_THAT(
        server.whole_requests().at(0),
        testing::AllOf(testing::StartsWith("DELETE "), HasSubstr("\r\nContent-Type: application/json\r\n"),
                       testing::EndsWith("{\"model\":\"m\"}")));
    server.once("/api/delete", FileServer::answer(404, ""));
    EXPECT_EQ(ollama::ollama_remove("m").error().text, "такой модели уже нет");

    server.put("/api/ps",
               R"({"models":[{"name":"m:latest","size":1000,"size_vram":335},{"name":"n","size":0}]})");
    EXPECT_EQ(ollama::placement(server.host, "m"), (Json{{"total", 1000}, {"vram", 335}, {"pct", 34}}));
    EXPECT_EQ(ollama::placement(server.host, "n"), Json());
}

}  // namespace
