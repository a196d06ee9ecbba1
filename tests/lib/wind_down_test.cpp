#include "lib/wind_down.h"

#include <atomic>

#include "base/log.h"
#include "base/process.h"
#include "base/threads.h"
#include "support/temp_home.h"

using namespace std::chrono_literals;

class WindDown : public testing::Test {
protected:
    WindDown() {
        base::set_log_sink([this](base::LogLevel, std::string_view line) { notes.emplace_back(line); });
    }
    ~WindDown() override { base::set_log_sink({}); }
    std::vector<std::string> notes;
    lib::Dictating dictation{[] { return false; }, [] {}};
    lib::EndExports end_exports = [](auto) {};
    lib::Recordings recordings{[] { return false; }, [] { return true; }};
    lib::Delivered delivered = [] { return true; };
};

TEST_F(WindDown, IsSilentWhenNothingRuns) {
    lib::wind_down(end_exports, dictation, recordings, delivered);
    EXPECT_TRUE(notes.empty());
}

TEST_F(WindDown, BringsEverythingToASafeStateInOrder) {
    std::atomic<int> dictation_left = 3, saving_left = 3, deliveries_left = 3;
    base::BackgroundPause pause;
    auto compression = base::Process::start({.program = "sleep", .arguments = {"600"}, .background = true});
    end_exports = [&](auto) { notes.push_back("exports"); };
    dictation.running = [&] { return dictation_left-- > 0; };
    recordings.stop = [] { return true; };
    recordings.saved = [&] { return saving_left-- <= 0; };
    delivered = [&] { return deliveries_left-- <= 0; };
    lib::wind_down(end_exports, dictation, recordings, delivered);
    EXPECT_EQ(notes, (std::vector<std::string>{
                         "сжатие разморожено перед выходом", "exports", "выход: доигрываю диктовку",
                         "выход: останавливаю запись созвона", "созвон: жду, пока запись ляжет на диск",
                         "выход: жду, пока текст уйдёт в сервисы"}));
}

TEST_F(WindDown, GoesOnWhenTheWorkDoesNotEnd) {
    dictation.running = [] { return true; };
    recordings.saved = [] { return false; };
    lib::wind_down(end_exports, dictation, recordings, delivered, {50ms, 50ms, 50ms, 50ms});
    EXPECT_EQ(notes.back(), "созвон: запись не успела сохраниться за отведённое время — выходим");
}
