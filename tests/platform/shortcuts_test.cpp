#include "platform/shortcuts.h"

#include <gmock/gmock.h>

#include "base/threads.h"
#include "desktop_session.h"
#include "platform/web_view.h"
#include "platform/windows.h"

// After the test library, whose names its macros would break.
#include <X11/Xlib.h>

using namespace platform;
using testing::ElementsAre;

namespace {

const Shortcut kRecord{kControl | kShift, "KeyR"}, kPlain{0, "F9"};

class Shortcuts : public testing::Test {
protected:
    Shortcuts() {
        DesktopSession::get();
        set_shortcut_handler([this](const Shortcut& shortcut, bool pressed, int ago) {
            seen.push_back(shortcut.key + (pressed ? "+" : "-"));
            late = ago;
        });
    }
    ~Shortcuts() override {
        unregister_all_shortcuts();
        set_shortcut_handler(nullptr);
        DesktopSession::run("setxkbmap", "us");
    }
    // Keys by their numbers, as fingers know them: 37 Ctrl, 50 Shift, 27 R, 77 NumLock, 75 F9.
    std::vector<std::string> press(const std::string& actions) {
        seen.clear();
        DesktopSession::act(actions);
        DesktopSession::wait([] { return !g_main_context_pending(nullptr); });
        DesktopSession::wait([&] { return seen.size() % 2 == 0; });  // a release is noticed a little later
        return seen;
    }

    std::vector<std::string> seen;
    int late = 0;
};

TEST_F(Shortcuts, AReleaseThatIsNoticedLateTellsHowLate) {
    ASSERT_TRUE(register_shortcut(kPlain));
    DesktopSession::act("keydown 75");
    ASSERT_TRUE(DesktopSession::wait([&] { return !seen.empty(); }));
    ASSERT_TRUE(base::run_process({.program = "xdotool", .arguments = {"keyup", "75"}}));
    base::sleep_ms(500);  // the main loop is busy
    ASSERT_TRUE(DesktopSession::wait([&] { return seen.size() == 2; }));
    EXPECT_GE(late, 400);
}

TEST_F(Shortcuts, EscapeIsSeenWhileItIsDown) {
    DesktopSession::act("keydown a");
    EXPECT_FALSE(escape_is_down());
    DesktopSession::act("keyup a keydown Escape");
    EXPECT_TRUE(DesktopSession::wait(escape_is_down));
    DesktopSession::act("keyup Escape");
    EXPECT_TRUE(DesktopSession::wait([] { return !escape_is_down(); }));
}

TEST_F(Shortcuts, SendOnePressAndOneReleaseInEveryKeyboardState) {
    ASSERT_TRUE(register_shortcut(kRecord));
    const std::string combination = "keydown 37 keydown 50 keydown 27 keyup 27 keyup 50 keyup 37";
    EXPECT_THAT(press(combination), ElementsAre("KeyR+", "KeyR-"));
    press("key 77");
    EXPECT_THAT(press(combination), ElementsAre("KeyR+", "KeyR-")) << "with NumLock on";
    press("key 77");
    DesktopSession::run("setxkbmap", "-layout us,ru -option grp:caps_toggle");
    press("key 66");
    EXPECT_THAT(press(combination), ElementsAre("KeyR+", "KeyR-")) << "with the Russian layout on";
    press("key 66");
    EXPECT_THAT(press("keydown 37 keydown 50 keydown 27 sleep 1.2 keyup 27 keyup 50 keyup 37"),
                ElementsAre("KeyR+", "KeyR-"))
        << "held until it repeats";
    EXPECT_THAT(press("keydown 37 keydown 27 keyup 27 keyup 37"), ElementsAre()) << "without Shift";
    unregister_all_shortcuts();
    EXPECT_THAT(press(combination), ElementsAre());
}

TEST_F(Shortcuts, WorkWhereTheirModifiersSwitchTheLayout) {
    DesktopSession::run("setxkbmap", "-layout us,ru -option -option grp:ctrl_shift_toggle");
    ASSERT_TRUE(register_shortcut(kRecord));
    for (std::string modifiers : {"37 50", "50 37", "62 37"}) {  // the latter is the right Shift
        SCOPED_TRACE(modifiers);
        auto [first, second] = std::pair(modifiers.substr(0, 2), modifiers.substr(3));
        press(fmt::format("keydown {} keydown {}", first, second));
        EXPECT_THAT(press("keydown 27 keyup 27"), ElementsAre("KeyR+", "KeyR-"));
        press(fmt::format("keyup {}", second));
        EXPECT_THAT(press("key 27"), ElementsAre()) << "one modifier only";
        press(fmt::format("keyup {}", first));
    }
    DesktopSession::run("setxkbmap", "-option");
}

TEST_F(Shortcuts, OtherKeysStillReachTheProgramsWhileOneIsHeld) {
    set_page_service({[](std::string_view) {
                          return PageFile{
                              "<body><script>keys = []; onkeydown = (e) => keys.push(e.key)</script>",
                              "text/html"};
                      },
                      [](PageCall call) { run_page_api(call); }});
    DesktopSession::open({.label = "editor", .page = "index.html"});
    DesktopSession::focus("editor");
    ASSERT_TRUE(register_shortcut(kPlain));
    DesktopSession::act("keydown 75");
    EXPECT_TRUE(DesktopSession::wait([&] { return !seen.empty(); }));
    DesktopSession::act("key x key y keyup 75");
    EXPECT_TRUE(DesktopSession::wait([&] { return seen.size() > 1; }));
    EXPECT_THAT(seen, ElementsAre("F9+", "F9-"));
    EXPECT_TRUE(DesktopSession::eval_until("editor", "keys", R"(["x","y"])"))
        << DesktopSession::eval("editor", "keys");
    destroy_window("editor");
}

TEST_F(Shortcuts, TellWhenAnotherProgramHoldsTheKeys) {
    Display* other = XOpenDisplay(nullptr);
    XGrabKey(other, 75, Mod2Mask, DefaultRootWindow(other), False, GrabModeAsync,
             GrabModeAsync);  // with NumLock only
    XSync(other, False);
    EXPECT_FALSE(register_shortcut(kPlain));
    EXPECT_THAT(press("key 75"), ElementsAre()) << "half taken";
    XUngrabKey(other, 75, Mod2Mask, DefaultRootWindow(other));
    XCloseDisplay(other);
    EXPECT_TRUE(register_shortcut(kPlain));
    EXPECT_FALSE(register_shortcut({kControl, "Кнопка"}));
}

}  // namespace
