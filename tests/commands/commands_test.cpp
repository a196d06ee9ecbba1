#include "commands/commands.h"

#include <algorithm>
#include <condition_variable>
#include <set>

#include "base/log.h"
#include "commands/access.h"
#include "support/temp_home.h"

using base::Json;

TEST(CommandTable, HoldsEveryCommandOnce) {
    std::set<std::string_view> names;
    for (const auto& row : commands::table()) {
        EXPECT_TRUE(names.insert(row.name).second) << row.name;
        EXPECT_EQ(commands::find(row.name), &row) << row.name;
    }
    for (const char* unknown :
         {"App_version", "app_version ", "app_versio", "", "a", "history_page_of_everything"})
        EXPECT_EQ(commands::find(unknown), nullptr) << unknown;
}

TEST(CommandTable, NoEditWaitsForADiskOfTheUsers) {
    for (const char* name : {"export_transcript", "history_files", "history_open", "history_reveal"})
        EXPECT_EQ(commands::find(name)->lane, commands::Lane::pool) << name;
}

TEST(WindowRights, EachPageCallsOnlyItsOwnCommands) {
    for (const auto& row : commands::table()) EXPECT_TRUE(commands::may_call("main", row.name)) << row.name;
    struct Case {
        const char* window;
        const char* command;
        bool allowed;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"call", "calls_start", true},
             {"call", "rec_stop", false},
             {"region-7", "rec_region_view", true},
             {"region-7", "say", true},
             {"regionframe", "rec_region_view", false},
             {"capture-pick-0", "capture_pick_click", true},
             {"capture-pick-0", "say", true},
             {"rec", "say", true},
             {"capture", "capture_pick_click", false},
             {"youtube-login", "app_version", false},
             {"campreview", "plugin:window|start_resize_dragging", true},
             {"main", "plugin:window|start_resize_dragging", false},
             {"main", "plugin:event|emit", true},
             {"call", "plugin:event|emit", false},
             {"main", "plugin:autostart|enable", false},
         })
        EXPECT_EQ(commands::may_call(c.window, c.command), c.allowed) << c.window << " " << c.command;
}

class DispatcherTest : public testing::Test {
protected:
    DispatcherTest() {
        base::set_log_sink([this](base::LogLevel, std::string_view line) {
            std::lock_guard lock(mutex);
            log.emplace_back(line);
        });
    }
    ~DispatcherTest() override { base::set_log_sink({}); }

    // The answer as JSON text, or "error: …".
    std::string call(commands::Dispatcher& dispatcher, const std::string& name,
                     Json arguments = Json::object(), const std::string& window = "main") {
        struct Answer {
            std::mutex mutex;
            std::condition_variable came;
            std::optional<std::string> text;
        };
        auto answer = std::make_shared<Answer>();
        auto set = [answer](std::string text) {
            std::lock_guard lock(answer->mutex);
            answer->text = std::move(text);
            answer->came.notify_all();
        };
        dispatcher.dispatch(
            {window, name, std::move(arguments),
             platform::make_reply(set, [set](const std::string& text) { set("error: " + text); })});
        std::unique_lock lock(answer->mutex);
        answer->came.wait_for(lock, std::chrono::seconds(60), [&] { return answer->text.has_value(); });
        return answer->text.value_or("(no answer)");
    }

    std::mutex mutex;
    std::vector<std::string> log;
};

TEST_F(DispatcherTest, ArgumentsReachHandlersAndAnswersThePage) {
    commands::Binder bind;
    bind("rediarize", [](const std::string& file, std::optional<int64_t> speakers) {
        return fmt::format("{} {}", file, speakers.value_or(-1));
    });
    bind("storage_clear", [](const std::string& id) -> base::Result<uint64_t> {
        if (id == "models") return base::fail("Эту папку приложение не чистит");
        return 12;
    });
    bind("rec_start_region", [](commands::Caller caller, int32_t x, int32_t, uint32_t, double h) {
        return Json::array({caller.window, x, h});
    });
    bind("reset_config", [] {});
    bind("history_list", [] { return commands::JsonText{"[1, 2]"}; });
    bind("enqueue_paths",
         [](const std::vector<std::string>& paths, std::optional<bool>) { return paths.size(); });
    bind("ui_close_pending", [] { return std::optional<uint64_t>(); });
    EXPECT_ANY_THROW(bind.require_all());
    commands::Dispatcher dispatcher(std::move(bind));

    struct Case {
        const char* name;
        Json arguments;
        const char* answer;
        const char* window = "main";
    };
    for (const Case& c : std::initializer_list<Case>{
             {"rediarize", {{"file", "a.wav"}, {"numSpeakers", 2}, {"extra", true}}, "\"a.wav 2\""},
             {"rediarize", {{"file", "a.wav"}, {"numSpeakers", nullptr}}, "\"a.wav -1\""},
             {"rediarize", Json::object(),
              "error: invalid args `file` for command `rediarize`: command rediarize missing required key "
              "file"},
             {"rediarize",
              {{"file", 5}},
              "error: invalid args `file` for command `rediarize`: invalid type: 5, expected a string"},
             {"enqueue_paths", {{"paths", {"a", "b"}}}, "2"},
             {"enqueue_paths",
              {{"paths", {"a", 1}}},
              "error: invalid args `paths` for command `enqueue_paths`: invalid type: 1, expected a string"},
             {"storage_clear", {{"id", "logs"}}, "12"},
             {"storage_clear", {{"id", "models"}}, "error: Эту папку приложение не чистит"},
             {"rec_start_region",
              {{"x", -3}, {"y", 0}, {"w", 5}, {"h", 2.5}},
              R"(["region-1",-3,2.5])",
              "region-1"},
             {"rec_start_region",
              {{"x", 0}, {"y", 0}, {"w", -5}, {"h", 1}},
              "error: invalid args `w` for command `rec_start_region`: invalid type: -5, expected a "
              "non-negative integer"},
             {"reset_config", Json::object(), "null"},
             {"history_list", Json::object(), "[1, 2]"},
             {"ui_close_pending", Json::object(), "null"},
             {"App_version", Json::object(), "error: Command App_version not found"},
             {"storage_clear", {{"id", "logs"}}, "error: Command storage_clear not allowed by ACL", "call"},
             {"plugin:shell|run", Json::object(), "error: Command plugin:shell|run not allowed by ACL"},
         })
        EXPECT_EQ(call(dispatcher, c.name, c.arguments, c.window), c.answer) << c.name;
}

TEST_F(DispatcherTest, AHandlerThatDiesAnswersAndLeavesTheOthersRunning) {
    commands::Binder bind;
    bind("webhook_test",
         [](const std::string&) -> base::Result<std::string> { throw std::runtime_error("boom"); });
    bind("get_settings", []() -> int { base::panic("no"); });
    bind("storage_quick", [] { return 1; });
    commands::Dispatcher dispatcher(std::move(bind));
    EXPECT_EQ(call(dispatcher, "webhook_test", {{"url", ""}}),
              "error: Внутренняя ошибка — подробности в журнале");
    std::vector<std::string> lines = log;
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_THAT(lines[0], testing::HasSubstr("boom"));
    EXPECT_THAT(lines[1], testing::StartsWith("фоновая работа команды оборвалась: "));
    EXPECT_EQ(call(dispatcher, "get_settings"), "error: Внутренняя ошибка — подробности в журнале");
    EXPECT_EQ(call(dispatcher, "storage_quick"), "1");
}

TEST_F(DispatcherTest, WrongBindingsStopTheStart) {
    commands::Binder bind;
    bind("get_settings", [] {});
    EXPECT_ANY_THROW(bind("get_settings", [] {}));
    EXPECT_ANY_THROW(bind("no_such_command", [] {}));
    EXPECT_ANY_THROW(bind("storage_clear", [] {}));  // it has a key
}

TEST_F(DispatcherTest, AStopNeverWaitsInLine) {
    base::Channel<int> release;
    commands::Binder bind;
    bind("calls_status", [&] { release.receive(); });
    bind("calls_stop", [] { return "stopped"; });
    bind("history_total", [] { return 7; });
    commands::Dispatcher dispatcher(std::move(bind));
    auto nobody_listens = [](const std::string&) {};
    dispatcher.dispatch(
        {"main", "calls_status", Json::object(), platform::make_reply(nobody_listens, nobody_listens)});
    EXPECT_EQ(call(dispatcher, "calls_stop"), R"("stopped")");
    EXPECT_EQ(call(dispatcher, "history_total"), "7");
    release.close();
}
