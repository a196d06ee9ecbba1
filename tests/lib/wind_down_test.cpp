#include "lib/wind_down.h"

#include <atomic>

#include "base/log.h"
#include "base/process.h"
#include "base/threads.h"
#include "platform/web_view.h"
#include "support/temp_home.h"

using namespace std::chrono_literals;

class WindDown : public testing::Test {
protected:
    WindDown() {
        base::set_log_sink([this](base::LogLevel, std::string_view line) { notes.emplace_back(line); });
        platform::set_event_tap([this](const std::string& event, const base::Json& payload, const auto&) {
            notes.push_back(event + " " + base::json_text(payload));
        });
    }
    ~WindDown() override {
        base::set_log_sink({});
        platform::set_event_tap({});
    }
    std::vector<std::string> notes;
    shell::Features features;
    lib::Recordings recordings{[] { return false; }, [] { return true; }};
};

TEST_F(WindDown, IsSilentWhenNothingRuns) {
    lib::wind_down(features, recordings);
    EXPECT_TRUE(notes.empty());
}

TEST_F(WindDown, BringsEverythingToASafeStateInOrder) {
    std::atomic<int> dictation_left = 3, saving_left = 3;
    base::BackgroundPause pause;
    auto compression = base::Process::start({.program = "sleep", .arguments = {"600"}, .background = true});
    features.exports.drop_waiting = [](const std::string& reason) {
        return std::vector<base::Json>{{{"reason", reason}}};
    };
    features.exports.abort_running = [] { return true; };
    features.dictation.running = [&] { return dictation_left-- > 0; };
    recordings.stop = [] { return true; };
    recordings.saved = [&] { return saving_left-- <= 0; };
    lib::wind_down(features, recordings);
    EXPECT_EQ(notes, (std::vector<std::string>{
                         "сжатие разморожено перед выходом", "выход: прерываю выгрузку ролика",
                         R"(video:export {"reason":"Выход из программы."})", "выход: доигрываю диктовку",
                         "выход: останавливаю запись созвона", "созвон: жду, пока запись ляжет на диск"}));
}

TEST_F(WindDown, GoesOnWhenTheWorkDoesNotEnd) {
    features.exports.abort_running = [] { return true; };
    features.exports.wait = [](auto) { return false; };
    features.dictation.running = [] { return true; };
    recordings.saved = [] { return false; };
    lib::wind_down(features, recordings, {50ms, 50ms, 50ms});
    EXPECT_EQ(notes[1], "выход: выгрузка не успела убрать за собой");
    EXPECT_EQ(notes.back(), "созвон: запись не успела сохраниться за отведённое время — выходим");
}
