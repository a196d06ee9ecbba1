#include "feedback/feedback.h"

#include "base/http.h"
#include "base/log.h"
#include "config/config.h"
#include "logs/logs.h"
#include "platform/identity.h"
#include "platform/machine.h"
#include "support/file_server.h"
#include "support/temp_home.h"

namespace fs = std::filesystem;
using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class FeedbackTest : public TempHome {
protected:
    FeedbackTest() {
        name_backend(server.host);
        ::setenv("KORVEL_ENDPOINTS", (home / "endpoints.json").c_str(), 1);
        base::set_user_agent("Korvel");
        logs::start(data / "logs");
    }
    void name_backend(const std::string& host) {
        write(home / "endpoints.json", base::json_text(Json{{"backend", host}, {"backend_key", "anon"}}));
    }
    std::string picture(const std::string& name, const std::string& head = "\x89PNG\r\n\x1A\n",
                        size_t size = 20) {
        write(home / name, head);
        fs::resize_file(home / name, size);
        return home / name;
    }
    static Json body_of(const std::string& request) {
        return Json::parse(request.substr(request.find("\r\n\r\n")));
    }
    std::vector<fs::path> reports() {
        std::vector<fs::path> folders(fs::directory_iterator(data / "bugreports"), {});
        std::ranges::sort(folders);
        return folders;
    }

    FileServer server;
};

TEST_F(FeedbackTest, ThePingSaysLittleAndOnlyWhenAllowed) {
    write(data / "config.json", R"({"telemetry": {"enabled": false}})");
    feedback::send_usage_ping();
    write(data / "config.json", "{broken");
    feedback::send_usage_ping();
    EXPECT_FALSE(feedback::device_id());
    EXPECT_EQ(read(data / "config.json"), "{broken");
    write(data / "config.json", R"({"onboarding": {"completed": false}})");
    feedback::send_usage_ping();
    write(data / "config.json", R"({"onboarding": {"completed": true}})");
    name_backend("");
    feedback::send_usage_ping();
    EXPECT_FALSE(feedback::fetch_my_plan_votes());
    EXPECT_TRUE(server.requests().empty());
    EXPECT_FALSE(config::load().contains("device_id") || config::load().contains("telemetry"));

    name_backend(server.host);
    feedback::send_usage_ping();
    const std::string request = server.whole_requests().at(0);
    EXPECT_THAT(request, testing::AllOf(HasSubstr("POST /rest/v1/kv_app_pings "), HasSubstr("apikey: anon"),
                                        HasSubstr("Authorization: Bearer anon"),
                                        HasSubstr("Prefer: return=minimal"), Not(HasSubstr("User-Agent"))));
    EXPECT_EQ(body_of(request), (Json{{"device_id", config::load()["telemetry"]["id"]},
                                      {"os", "linux " + platform::architecture()},
                                      {"version", platform::kVersion}}));
    EXPECT_THAT(logs::read_tail(), HasSubstr("статистика не отправлена: HTTP 404 Not Found"));
    EXPECT_NE(Json(*feedback::device_id()), config::load()["telemetry"]["id"]) << "reports say more";
}

TEST_F(FeedbackTest, AReportIsChecked) {
    const std::string large = picture("large.png", "\x89PNG\r\n\x1A\n", 12 << 20);
    std::string longest;
    for (int i = 0; i < 20'000; ++i) longest += "я";
    struct Case {
        std::string text;
        std::vector<std::string> screenshots;
        const char* refusal;
    };
    for (const Case& c : std::vector<Case>{
             {" \n", {}, "хотя бы одной фразой"},
             {longest + "я", {}, "длиннее 20 000"},
             {"x", std::vector<std::string>(6, "none"), "не больше 5"},
             {"x", std::vector<std::string>(5, large), "больше 50 МБ"},
             {"x", {picture("huge.png", "", (20 << 20) + 1)}, "больше 20 МБ"},
             {"x", {home}, "не является файлом"},
             {"x", {picture("jpeg.png", "\xFF\xD8\xFF")}, "не похож"},
             {"x", {picture("short.webp", "RIFFxxxxWEB", 11)}, "не похож"},
         })
        EXPECT_THAT(feedback::send_bug_report(c.text, false, c.screenshots).error().text,
                    HasSubstr(c.refusal));
    EXPECT_FALSE(fs::exists(data / "bugreports"));
    EXPECT_TRUE(feedback::send_bug_report(longest, false, {picture("a.webp", "RIFFxxxxWEBP")}));
}

TEST_F(FeedbackTest, AReportIsSentOrKeptWhole) {
    base::log_info("запрос с token=hunter2hunter2hunter2");
    const std::string shot = picture("shot.PNG");
    auto kept = feedback::send_bug_report(" первый ", true, {shot});
    EXPECT_EQ(base::json_text(*kept), R"({"sent":false,"error":"HTTP 404 Not Found"})");
    const fs::path folder = reports().at(0);
    EXPECT_EQ(read(folder / "screenshot-1.PNG"), read(shot));
    EXPECT_THAT(read(folder / "log-tail.txt"),
                testing::AllOf(HasSubstr("не отправился"), Not(HasSubstr("hunter2hunter2hunter2"))));
    EXPECT_THAT(server.whole_requests(),
                ElementsAre(testing::AllOf(
                    HasSubstr(fmt::format("POST /storage/v1/object/bug-screenshots/{}/{}/screenshot-1.png ",
                                          *feedback::device_id(), folder.filename().native())),
                    HasSubstr("Content-Type: image/png"))));

    server.put("/rest/v1/kv_bug_reports", "");
    EXPECT_EQ(base::json_text(*feedback::send_bug_report("второй", false, {})),
              R"({"sent":true,"error":""})");
    EXPECT_EQ(body_of(server.whole_requests().at(0)), (Json{{"device_id", *feedback::device_id()},
                                                            {"app_version", platform::kVersion},
                                                            {"report", "второй"},
                                                            {"log_tail", ""},
                                                            {"screenshots", Json::array()}}));
    EXPECT_EQ(read(folder / "report.txt"), "первый");
    EXPECT_EQ(read(reports().at(1) / "report.txt"), "второй");

    server.once("/rest/v1/kv_bug_reports", FileServer::answer(500, ""));
    EXPECT_TRUE(feedback::send_bug_report("третий", false, {}));
    EXPECT_FALSE(fs::exists(reports().at(2) / "log-tail.txt"));
}

TEST_F(FeedbackTest, Votes) {
    write(data / "config.json", R"({"device_id": "a-1"})");
    EXPECT_EQ(feedback::set_plan_vote("HW", true).error().text, "неизвестный пункт планов");
    server.once("/rest/v1/kv_plan_votes", FileServer::answer(409, ""));
    EXPECT_TRUE(feedback::set_plan_vote("hw", true));
    server.once("/rest/v1/kv_plan_votes?plan_key=eq.hw&device_id=eq.a-1", FileServer::answer(204, ""));
    EXPECT_TRUE(feedback::set_plan_vote("hw", false));
    server.put("/rest/v1/kv_plan_votes?select=plan_key&device_id=eq.a-1",
               R"([{"plan_key": "calls"}, 7, {}])");
    EXPECT_THAT(feedback::fetch_my_plan_votes().value(), ElementsAre("calls"));
    const char* counts = "/rest/v1/rpc/kv_plan_vote_counts";
    server.put(counts,
               R"([{"plan_key": "hw", "votes": 3}, {"plan_key": "calls", "votes": 3.5}, {"votes": 1}])");
    EXPECT_EQ(base::json_text(*feedback::fetch_plan_votes()), R"([{"plan_key":"hw","votes":3}])");
    server.put(counts, "{}");
    EXPECT_FALSE(feedback::fetch_plan_votes());
}
