#include "ui_close/ui_close.h"

#include "base/log.h"
#include "base/threads.h"
#include "support/eventually.h"
#include "support/manual_clock.h"
#include "support/temp_home.h"

using namespace std::chrono_literals;
using ui_close::CloseReason;

// What happens is written down in the order of happening.
class CloseTest : public TempHome {
protected:
    CloseTest()
        : close(*new ui_close::Coordinator(
              {.page_exists = [this] { return page.load(); },
               .ask_page = [this](base::Json payload) { note("ask " + base::json_text(payload)); },
               .export_running = [this] { return exporting; },
               .recording = [this] { return recording; },
               .close_window = [this] { note("window closed"); },
               .open_window = [this] { note("window opened"); },
               .wind_down = [this] { note("wound down"); },
               .quit = [this] { note("quit"); },
               .restart = [this] { note("started anew"); },
               .take_update = [this] { return std::exchange(update, std::nullopt); }},
              clock)) {
        base::set_log_sink([this](base::LogLevel level, std::string_view line) {
            if (level != base::LogLevel::info) note(std::string(line));
        });
    }
    ~CloseTest() override {
        if (auto id = close.pending()) close.cancel(*id);
        base::set_log_sink({});
    }

    void stay_in_tray() { write(data / "config.json", R"({"watch_folder": "/films"})"); }
    void note(std::string text) {
        std::lock_guard lock(mutex);
        notes.push_back(std::move(text));
    }
    // What happened since the last question, once it is as much as expected.
    std::vector<std::string> happened(size_t count) {
        eventually([&] {
            std::lock_guard lock(mutex);
            return notes.size() >= count;
        });
        std::lock_guard lock(mutex);
        return std::exchange(notes, {});
    }

    std::mutex mutex;
    std::vector<std::string> notes;
    std::atomic<bool> page = true;
    bool exporting = false, recording = false;
    std::optional<ui_close::HeldUpdate> update;
    static inline ManualClock clock;
    ui_close::Coordinator& close;  // outlives its threads, as in the program
};

using Notes = std::vector<std::string>;

TEST_F(CloseTest, WindowGoesWhenThePageHasSaved) {
    stay_in_tray();
    close.request_close(CloseReason::Window);
    close.request_close(CloseReason::Window);
    EXPECT_EQ(happened(1), (Notes{R"(ask {"ask":null,"requestId":1})"}));
    EXPECT_EQ(close.pending(), 1u);
    EXPECT_EQ(close.ready(7).error().text, "запрос закрытия уже не актуален");
    EXPECT_TRUE(close.ready(1));
    EXPECT_EQ(happened(1), Notes{"window closed"});
}

TEST_F(CloseTest, QuittingBeatsClosingAndAsksOnce) {
    stay_in_tray();
    exporting = true;
    close.request_close(CloseReason::Window);
    close.request_close(CloseReason::Exit);
    EXPECT_EQ(happened(1), (Notes{R"(ask {"ask":null,"requestId":1})"}));
    EXPECT_EQ(close.ready(1), false) << "the export would be lost";
    EXPECT_EQ(close.ready(1), true);
    EXPECT_EQ(happened(1), Notes{"quit"});
}

TEST_F(CloseTest, WithNothingToDoInTheTrayClosingEndsTheProgram) {
    exporting = true;
    close.request_close(CloseReason::Window);
    EXPECT_EQ(happened(1), (Notes{R"(ask {"ask":"export","requestId":1})"}));
    close.cancel(1);
    EXPECT_EQ(close.pending(), std::nullopt);
    close.request_close(CloseReason::Window);
    EXPECT_EQ(close.ready(2), true);
    EXPECT_EQ(happened(2), (Notes{R"(ask {"ask":"export","requestId":2})", "quit"}));
}

TEST_F(CloseTest, ARecordingGoesOnWithoutTheWindow) {
    exporting = recording = true;
    close.request_close(CloseReason::Window);
    EXPECT_EQ(close.ready(1), true);
    EXPECT_EQ(happened(2), (Notes{R"(ask {"ask":null,"requestId":1})", "window closed"}));
}

TEST_F(CloseTest, WhoOpensTheWindowWhileItClosesHasItBack) {
    close.want_window();
    close.request_close(CloseReason::Window);
    close.want_window();
    EXPECT_EQ(close.ready(1), true);
    EXPECT_EQ(happened(3).back(), "window opened") << "the program goes on, with what it does";
    close.request_close(CloseReason::Exit);
    close.want_window();
    EXPECT_EQ(close.ready(2), true);
    EXPECT_EQ(happened(2).back(), "started anew");

    // What he wanted last counts, also as an answer.
    close.request_close(CloseReason::Window);
    close.want_window();
    close.request_close(CloseReason::Exit);
    EXPECT_EQ(close.ready(3), true);
    EXPECT_EQ(happened(2).back(), "quit");
    exporting = true;
    close.request_close(CloseReason::Exit);
    close.want_window();
    EXPECT_EQ(close.ready(4), true);
    EXPECT_EQ(happened(2).back(), "quit");
    close.request_close(CloseReason::Exit);
    close.want_window();
    clock.advance(5s);
    EXPECT_EQ(happened(3).back(), "started anew") << "the page hangs";
    exporting = false;
    close.request_close(CloseReason::SessionEnd);
    close.want_window();
    EXPECT_EQ(close.ready(6), true);
    EXPECT_EQ(happened(2).back(), "quit") << "nobody is there any more";
}

TEST_F(CloseTest, SilentPagesArePassedOverAndBusyOnesAreNot) {
    close.request_close(CloseReason::Exit);
    happened(1);
    for (int i = 0; i < 5; ++i) {
        clock.advance(4999ms);
        base::sleep_ms(60);  // a chance to lose patience
        EXPECT_TRUE(close.busy(1));
    }
    EXPECT_FALSE(close.busy(2));
    EXPECT_EQ(happened(0), Notes{});
    clock.advance(5s);
    EXPECT_EQ(happened(2),
              (Notes{"закрытие: интерфейс не ответил за 5 с — закрываю без него (Exit)", "quit"}));
    EXPECT_FALSE(close.ready(1)) << "too late";
    EXPECT_FALSE(close.busy(1));

    page = false;
    close.request_close(CloseReason::Exit);
    EXPECT_EQ(happened(1), Notes{"quit"}) << "nothing to ask";
    exporting = true;  // for this question the window opens
    close.request_close(CloseReason::Exit);
    EXPECT_EQ(happened(1), (Notes{R"(ask {"ask":"export","requestId":2})"}));
    EXPECT_EQ(close.ready(2), false);
    close.cancel(2);
    EXPECT_EQ(happened(0), Notes{});
}

TEST_F(CloseTest, TheEndOfTheSessionWaitsForNobodyLong) {
    exporting = true;
    close.request_close(CloseReason::SessionEnd);
    EXPECT_EQ(happened(1), (Notes{R"(ask {"ask":null,"requestId":1})"}));
    EXPECT_TRUE(close.ready(1));
    EXPECT_EQ(happened(1), Notes{"quit"});

    // It comes while the user is asked about an export.
    close.request_close(CloseReason::Exit);
    close.request_close(CloseReason::SessionEnd);
    clock.advance(4999ms);
    EXPECT_TRUE(close.busy(2));
    clock.advance(1ms);
    EXPECT_EQ(happened(3).back(), "quit");

    close.request_close(CloseReason::Exit);
    close.request_close(CloseReason::SessionEnd);
    close.cancel(3);
    EXPECT_EQ(happened(2).back(), "quit");
}

TEST_F(CloseTest, AFailedUpdateStaysAvailable) {
    close.request_close(CloseReason::Update);
    EXPECT_EQ(close.ready(1).error().text, "обновление ещё не скачано");
    update = {.possible = [] { return base::Result<>(); },
              .install = []() -> base::Result<> { return base::fail("нет места"); },
              .put_back = [this](const std::string&) { note("put back"); }};
    close.request_close(CloseReason::Update);
    EXPECT_EQ(close.ready(2).error().text, "нет места");
    EXPECT_EQ(happened(4).back(), "updater install: нет места");
    EXPECT_FALSE(ui_close::UPDATE_INSTALLING);
}

TEST_F(CloseTest, TheTrayIsKeptForWhatRunsWithoutAWindow) {
    struct Case {
        const char* settings;
        bool keeps;
    };
    for (const Case& c : std::initializer_list<Case>{
             {R"({"dictation": {"enabled": true}})", true},
             {R"({"calls": {"enabled": 1}})", true},
             {R"({"calls": {"enabled": 0.4}, "watch_folder": ""})", false},
             {R"({"watch_folder": "/films", "watch_enabled": false})", false},
             {R"({"watch_folder": "/films", "watch_enabled": "yes"})", false},
             {R"({"watch_folder": "/films"})", true},
         }) {
        write(data / "config.json", c.settings);
        EXPECT_EQ(ui_close::keep_in_tray(), c.keeps) << c.settings;
    }
}
