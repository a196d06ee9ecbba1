#include "campreview/campreview.h"

#include <gtest/gtest.h>

#include <array>

namespace campreview {
namespace {

TEST(PreviewPlace, IsWhereItWasLeftAsFarAsAMonitorShowsThat) {
    const std::vector<shell::LogicalMonitor> monitors = {{0, 0, 1000, 800, 0, 30, 1000, 770},
                                                         {1000, 0, 600, 400, 1000, 0, 600, 400}};
    const std::pair<const char*, std::array<double, 4>> cases[] = {
        {"{}", {1024, 214, 288, 162}},
        {R"({"camera_preview_x": 5000, "camera_preview_y": 100, "camera_preview_w": 50})",
         {1024, 214, 120, 162}},
        {R"({"camera_preview_x": 900.4, "camera_preview_y": 100})", {712, 100, 288, 162}},
        {R"({"camera_preview_x": 10, "camera_preview_y": 500, "camera_preview_h": 2000})",
         {10, 30, 288, 770}}};
    for (const auto& [saved, expected] : cases) {
        const platform::Rect place =
            window_place({{"recording", base::Json::parse(saved)}}, monitors, monitors[1]);
        EXPECT_EQ((std::array{place.x, place.y, place.width, place.height}), expected) << saved;
    }
}

}  // namespace
}  // namespace campreview
