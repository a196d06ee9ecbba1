#include <gtest/gtest.h>
#include <unistd.h>

#include "capture/capture.h"

namespace capture {
namespace {

using screenrec::WindowRecord;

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
        EXPECT_EQ(error_view(technical)["text"],
                  "Не удалось начать запись. Подробности — в журнале приложения.");
    EXPECT_EQ(error_view(screenrec::kDisplayGone),
              (Json{{"view", "error"}, {"text", screenrec::kDisplayGone}, {"retry_pick", false}}));
    EXPECT_EQ(error_view("Этого окна уже нет. Выберите окно заново.")["retry_pick"], true);
}

}  // namespace
}  // namespace capture
