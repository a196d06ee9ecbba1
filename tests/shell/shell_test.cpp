#include "shell/shell.h"

#include <gtest/gtest.h>

#include "shell/tray.h"

using platform::Monitor;

TEST(Monitors, AreMeasuredInPoints) {
    auto logical =
        shell::monitors_logical({{.area = {1441, -1441, 2881, 100}, .work_area = {0, 1, 3, 5}, .scale = 2},
                                 {.area = {7, 7, 7, 7}, .scale = 0}});
    EXPECT_EQ(logical[0].x, 721);  // halves go away from zero
    EXPECT_EQ(logical[0].y, -721);
    EXPECT_EQ(logical[0].width, 1441u);
    EXPECT_EQ(logical[0].work_height, 3u);
    EXPECT_EQ(logical[1].x, 7);
    EXPECT_EQ(logical[1].scale, 1);
}

TEST(Monitors, AreFoundByAPoint) {
    std::vector<Monitor> monitors = {
        {.name = "left", .area = {0, 0, 1000, 1000}},
        {.name = "right", .area = {2000, 0, 2000, 2000}, .scale = 2, .main = true}};
    EXPECT_EQ(shell::monitor_at_point(monitors, 999, 0)->name, "left");
    EXPECT_EQ(shell::monitor_at_point(monitors, 1000, 999)->name, "right");
    EXPECT_EQ(shell::monitor_at_point(monitors, -5, 0)->name, "right") << "outside of all: the main one";
    EXPECT_FALSE(shell::monitor_at_point({}, 0, 0));
}

TEST(Tray, SaysWhatIsRecorded) {
    EXPECT_EQ(shell::tray_title(std::nullopt, true, true), "Korvel");
    EXPECT_EQ(shell::tray_title("Zoom", false, false), "Korvel · идёт запись (Zoom)");
    EXPECT_EQ(shell::tray_title("Zoom", true, true), "Korvel · идёт запись видео (Zoom) · пауза");
}

TEST(Media, IsKnownByItsExtension) {
    for (const char* file : {"/a/film.MP4", "a.m2ts", "запись.opus"})
        EXPECT_TRUE(shell::is_supported_media(file)) << file;
    for (const char* file : {"film", ".mp4", "a.mp4.txt", ".."})
        EXPECT_FALSE(shell::is_supported_media(file)) << file;
}
