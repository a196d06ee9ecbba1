#include <gmock/gmock.h>
#include <unistd.h>

#include "campreview/campreview.h"
#include "capture/capture.h"
#include "capture/targets.h"
#include "config/config.h"
#include "pipeline/pipeline.h"
#include "platform/desktop_session.h"
#include "platform/screen.h"
#include "recwin/recwin.h"
#include "screenrec/studio.h"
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
    capture.start_screen_soon(std::nullopt);
    EXPECT_FALSE(first.take()->error().cancelled()) << "the panel would come back over the new dialog";
    ASSERT_TRUE(eventually([&] { return screen.questions == 2 && capture.can_start(); }));
    auto second = press();
    ASSERT_TRUE(eventually([&] { return screen.questions == 3; }));
    screen.cancelled = true;
    EXPECT_TRUE(second.take()->error().cancelled());
    EXPECT_EQ(recwin::current_view(), (Json{{"view", "pick"}})) << "nobody need hear of it";
    platform::replace_screen(nullptr);
}

// Casts a whole monitor with all that is on it, or a window alone.
struct CastingScreen : studio::Screen {
    bool asks_user() override { return true; }
    std::optional<platform::ScreenWindow> window(uint64_t number) override {
        return platform::ScreenWindow{.number = number, .filmed = {0, 0, 160, 80}};
    }
};

TEST_F(Start, TheCamerasPreviewIsInNoPictureOfAWholeMonitor) {
    DesktopSession::get();
    CastingScreen screen;
    static studio::Camera camera;  // its preview looks for it a little longer than the test takes
    studio::Sound sound;
    screen.refuses = camera.busy = true;
    platform::replace_screen(&screen);
    platform::replace_cameras(&camera);
    platform::replace_sound_in(&sound);
    ASSERT_TRUE(config::change([](Json& settings) {
        settings["recording"] = {{"camera", true}, {"countdown", false}};
    }));
    auto preview_shows = [] { return platform::window_visible(campreview::kWindow); };
    bool in_picture = false;
    pipeline::AppState jobs{[](std::string, Json) {}};
    calls::Calls calls(jobs, {.emit = jobs.emit, .open_sound = [&](const auto& config, auto sink) {
                                  platform::run_on_main_sync([&] { in_picture = preview_shows(); });
                                  return audio_in::start_capture(config, std::move(sink));
                              }});
    Capture capture(calls);
    for (const auto& [source, shows] :
         {std::pair<screenrec::ScreenSource, bool>(screenrec::DisplaySource{1}, false),
          {screenrec::kPickedWindow, true}}) {
        campreview::open_standby("", [] { return true; });
        ASSERT_TRUE(DesktopSession::wait(preview_shows));
        auto start = base::Worker<Result<>>::start("start", [&] { return capture.start_recording(source); });
        ASSERT_TRUE(DesktopSession::wait([&] { return start->ended(); }));
        const auto started = *start->take();
        ASSERT_TRUE(started) << started.error().text;
        bool all_is_done = false;  // that was asked of the main thread so far
        platform::post([&] { all_is_done = true; });
        ASSERT_TRUE(DesktopSession::wait([&] { return all_is_done; }));
        EXPECT_EQ(in_picture, shows);
        EXPECT_EQ(preview_shows(), shows) << "while it is recorded";
        calls.stop();
        ASSERT_TRUE(DesktopSession::wait([&] { return !calls.is_active() && !preview_shows(); }));
    }
    platform::replace_screen(nullptr);
    platform::replace_cameras(nullptr);
    platform::replace_sound_in(nullptr);
}

TEST_F(Start, IsCalledOffByWhateverStopsARecording) {
    DesktopSession::get();
    studio::Screen screen;
    studio::Sound sound;
    screen.refuses = true;
    platform::replace_screen(&screen);
    platform::replace_sound_in(&sound);
    std::function<void()> as_sound_opens = [] {};
    pipeline::AppState jobs{[](std::string, Json) {}};
    calls::Calls calls(jobs, {.emit = jobs.emit, .open_sound = [&](const auto& config, auto sink) {
                                  as_sound_opens();
                                  return audio_in::start_capture(config, std::move(sink));
                              }});
    Capture capture(calls);
    auto begin = [&] {
        return base::Worker<Result<>>::start(
            "start", [&] { return capture.start_recording(screenrec::DisplaySource{1}); });
    };
    auto start = begin();
    ASSERT_TRUE(DesktopSession::wait([&] { return !capture.countdown.payload().is_null(); }));
    calls.stop();
    ASSERT_TRUE(DesktopSession::wait([&] { return start->ended(); }));
    EXPECT_FALSE(*start->take());
    EXPECT_FALSE(calls.is_active());

    as_sound_opens = [&] { capture.countdown.cancel(); };  // «Отмена» still shows
    start = begin();
    ASSERT_TRUE(DesktopSession::wait([&] { return start->ended(); }));
    EXPECT_TRUE(*start->take());
    EXPECT_FALSE(calls.is_recording());
    ASSERT_TRUE(DesktopSession::wait([&] { return !calls.is_active(); }));
    platform::replace_screen(nullptr);
    platform::replace_sound_in(nullptr);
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
    EXPECT_EQ(error_view({"что угодно", base::ErrorKind::busy})["text"],
              "Уже идёт другая запись. Остановите её в окне Korvel и начните снова.")
        << "there is no tray here";
}

}  // namespace
}  // namespace capture
