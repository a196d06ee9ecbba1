#include "capture/controls.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "support/manual_clock.h"

namespace capture {
namespace {

using screenrec::Area;
using screenrec::WindowRecord;

// Escape at each look, "x" for down; every look takes half a second.
bool counts_down(std::string_view looks) {
    ManualClock clock;
    static calls::Badge badge;  // the main thread has work left for it, which a later test does
    Countdown countdown(badge, clock);
    countdown.cancel();  // meant for an earlier one
    size_t next = 0;
    const bool completed = countdown.run("Экран", false, EscapeKey([&] {
                                             if (next == 2) {
                                                 EXPECT_EQ(countdown.payload()["left_ms"], 2500);
                                             }
                                             clock.advance(std::chrono::milliseconds(500));
                                             return looks[std::min(next++, looks.size() - 1)] == 'x';
                                         }));
    EXPECT_EQ(countdown.payload(), nullptr);
    return completed;
}

TEST(Countdown, OnlyANewPressOfEscapeCancelsIt) {
    EXPECT_TRUE(counts_down("-"));
    EXPECT_TRUE(counts_down("x"));
    EXPECT_TRUE(counts_down("xx-"));
    EXPECT_FALSE(counts_down("-x"));
    EXPECT_FALSE(counts_down("xx-x"));
}

TEST(Picker, TheFrontWindowDecides) {
    const std::vector<screenrec::DisplayEntry> displays{{.area = {0, 0, 1000, 800}}};
    const WindowRecord below{.number = 1, .pid = 1, .area = {0, 0, 1000, 800}};
    auto picked = [&](WindowRecord front) {
        front.number = 2;
        return window_at({front, below}, displays, 10, 10).value_or(WindowRecord()).number;
    };
    EXPECT_EQ(picked({.pid = 1, .area = {0, 0, 120, 80}}), 2u);
    EXPECT_EQ(picked({.pid = 1, .area = {0, 0, 1000, 800}}), 2u);
    EXPECT_EQ(picked({.pid = 1, .area = {-110, 0, 120, 80}}), 1u);
    // Seen through.
    EXPECT_EQ(picked({.pid = 1, .area = {0, 0, 500, 500}, .alpha = 0.01}), 1u);
    EXPECT_EQ(picked({.pid = ::getpid(), .area = {0, 0, 1000, 800}, .layer = 1}), 1u);
    // In the way.
    EXPECT_EQ(picked({.pid = 1, .area = {0, 0, 119, 500}}), 0u);
    EXPECT_EQ(picked({.pid = 1, .area = {0, 0, 1000, 100}, .layer = 1}), 0u);
    EXPECT_EQ(picked({.pid = ::getpid(), .area = {0, 0, 1000, 800}}), 0u);
}

TEST(Picker, EachMonitorDrawsItsPartOfTheTarget) {
    auto rect_on = [](const Area& monitor, const Area& target) {
        return pick_view(PickKind::window, {"", monitor}, PickTarget{target, target})["rect"];
    };
    const Area left{-1440, 0, 1440, 900}, right{0, 0, 1920, 1080};
    EXPECT_EQ(rect_on(left, {-100, 50, 400, 300}), (Json{{"x", 1340}, {"y", 50}, {"w", 400}, {"h", 300}}));
    EXPECT_EQ(rect_on(right, {-100, 50, 400, 300})["x"], -100);
    EXPECT_EQ(rect_on(left, {0, 50, 400, 300}), nullptr);
}

}  // namespace
}  // namespace capture
