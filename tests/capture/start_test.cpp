#include <gmock/gmock.h>
#include <unistd.h>

#include "capture/capture.h"
#include "capture/targets.h"
#include "pipeline/pipeline.h"
#include "platform/screen.h"
#include "recwin/recwin.h"
#include "support/eventually.h"
#include "support/temp_home.h"

namespace capture {
namespace {

using screenrec::WindowRecord;

// A desktop whose dialog stays open until it is asked anew, or cancelled.
struct AskingScreen : platform::Screen {
    std::vector<platform::Display> displays() override { return {{1, {0, 0, 1000, 800}, true}}; }
    std::vector<platform::ScreenWindow> windows() override { return {}; }
    std::optional<platform::ScreenWindow> window(uint64_t) override { return std::nullopt; }
    std::optional<platform::Pointer> pointer() override { return std::nullopt; }
    bool asks_user() override { return true; }
    Result<platform::Permit> permit(const platform::ScreenRequest&) override {
        const int question = ++questions;
        eventually([&] { return questions != question || cancelled; });
        return base::fail_cancelled();
    }
    Result<std::unique_ptr<platform::PictureStream>> record(const platform::ScreenRequest&,
                                                            platform::PictureHandler) override {
        return base::fail("нельзя");
    }
    std::atomic<int> questions = 0;
    std::atomic<bool> cancelled = false;
};

struct Start : TempHome {};

TEST_F(Start, AsksTheDesktopAnewWhileItsDialogStandsOpen) {
    AskingScreen screen;
    platform::replace_screen(&screen);
    pipeline::AppState jobs{[](std::string, Json) {}};
    calls::Calls calls(jobs, {});
    Capture capture(calls);
    auto press = [&] {
        return *base::Worker<Result<>>::start(
            "press", [&] { return capture.start_recording(screenrec::DisplaySource{1}); });
    };
    auto first = press();
    ASSERT_TRUE(eventually([&] { return screen.questions == 1 && capture.can_start(); }));
    auto second = press();
    EXPECT_FALSE(first.take()->error().cancelled()) << "the panel would come back over the new dialog";
    screen.cancelled = true;
    EXPECT_TRUE(second.take()->error().cancelled());
    EXPECT_EQ(recwin::current_view(), (Json{{"view", "pick"}})) << "nobody need hear of it";
    platform::replace_screen(nullptr);
}

TEST(CallWindow, IsTheFrontOneUnlessThatIsAMereBar) {
    auto window = [](uint64_t number, int width, int height) {
        return WindowRecord{.number = number, .pid = 1, .area = {0, 0, width, height}};
    };
    auto picked = [](std::vector<WindowRecord> windows) {
        return pick_call_window(std::move(windows)).value_or(WindowRecord()).number;
    };
    EXPECT_EQ(picked({window(1, 200, 100), window(2, 400, 200)}), 1u);
    EXPECT_EQ(picked({window(1, 200, 100), window(2, 401, 200), window(3, 401, 200)}), 3u);

    std::vector<WindowRecord> unfit = {window(1, 119, 500), window(2, 500, 79), window(3, 500, 500),
                                       window(4, 500, 500), window(5, 500, 500)};
    unfit[2].layer = 1;
    unfit[3].alpha = 0.01;
    unfit[4].pid = ::getpid();
    EXPECT_EQ(picked(unfit), 0u);
}

TEST(ErrorView, ShowsOnlySentencesForTheUser) {
    for (auto technical : {"не найден подключённый экран", "no such device", "Видео не пошло (код 1)"})
        EXPECT_EQ(error_view({technical})["text"],
                  "Не удалось начать запись. Подробности — в журнале приложения.");
    EXPECT_EQ(error_view({screenrec::kDisplayGone}),
              (Json{{"view", "error"}, {"text", screenrec::kDisplayGone}, {"retry_pick", false}}));
    EXPECT_EQ(error_view({kWindowGone})["retry_pick"], true);
    EXPECT_THAT(error_view({"что угодно", base::ErrorKind::busy})["text"].get<std::string>(),
                testing::StartsWith("Уже идёт другая запись."));
}

}  // namespace
}  // namespace capture
