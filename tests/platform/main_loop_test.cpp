#include <gdk/gdkx.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "base/files.h"
#include "desktop_session.h"
#include "platform/desktop.h"
#include "platform/linux/library.h"

using namespace platform;

namespace {

// Each case ends the program that it runs in.
class MainLoop : public testing::Test {
protected:
    MainLoop() {
        DesktopSession::get();
        GTEST_FLAG_SET(death_test_style, "threadsafe");
    }

    [[noreturn]] static void run(RunEvents events) {
        if (!prepare_main_loop()) ::_exit(100);
        ::_exit(run_main_loop(std::move(events)));
    }
};

TEST_F(MainLoop, TheEndOfTheSessionWindsTheProgramDown) {
    auto body = [] {
        constexpr const char* kStart = "DESKTOP_AUTOSTART_ID";  // none of what we open may come by it
        ::setenv(kStart, "1", 1);
        run({.ready = [] { ::kill(::getpid(), std::getenv(kStart) ? SIGKILL : SIGTERM); },
             .session_ending = [] { post_after(50, [] { exit_now(7); }); }});
    };
    EXPECT_EXIT(body(), testing::ExitedWithCode(7), "");
}

TEST_F(MainLoop, WorkIsLeftInOrderWhenTheDisplayGoes) {
    auto body = [] {
        run({.ready =
                 [] {
                     const int server = ConnectionNumber(gdk_x11_get_default_xdisplay());
                     ::shutdown(server, SHUT_RDWR);
                 },
             .exit = [] { std::fputs("left", stderr); }});
    };
    EXPECT_EXIT(body(), testing::ExitedWithCode(1), "left");
}

TEST_F(MainLoop, RestartsWithNewArguments) {
    auto body = [] {
        run({.ready =
                 [] {
                     restart(base::own_program(), {"--gtest_filter=Nothing", "--gtest_fail_fast"});
                 },
             .exit = [] { std::fputs("left", stderr); }});
    };
    EXPECT_EXIT(body(), testing::ExitedWithCode(0), "left");
}

TEST_F(MainLoop, TheWebViewLoadsWhileARequestAsksForItsProxy) {
    auto body = [] {
        ::alarm(300);
        std::thread asking([] { proxy_for("https://example.org/"); });
        const bool loaded = native::load_library("libwebkit2gtk-4.1.so.0", {}).has_value();
        asking.join();
        ::_exit(loaded ? 0 : 1);
    };
    EXPECT_EXIT(body(), testing::ExitedWithCode(0), "");
}

TEST_F(MainLoop, LibrariesComeFromTheSystemWhateverLiesInTheCurrentFolder) {
    auto body = [] {
        std::filesystem::current_path(*base::user_temp_dir());
        (void)base::write_atomic("libyuv.so.0.so", "no library");
        ::_exit(native::load_library("libyuv.so.0", {}) ? 0 : 1);
    };
    EXPECT_EXIT(body(), testing::ExitedWithCode(0), "");
}

TEST_F(MainLoop, OtherThreadsWaitForTheMainThreadOnlyForAWhile) {
    auto in_time = base::Worker<bool>::start("patient", [] { return run_on_main_sync([] {}); });
    EXPECT_TRUE(DesktopSession::wait([&] { return in_time->ended(); }));
    EXPECT_EQ(in_time->take(), true);
    std::optional<bool> late;
    auto ran = std::make_shared<bool>(false);
    std::thread([&] {
        late = run_on_main_sync([ran] { *ran = true; });
    }).join();  // we don't run the loop meanwhile
    EXPECT_FALSE(*late);
    EXPECT_TRUE(DesktopSession::wait([&] { return *ran; }));
}

}  // namespace
