#include "calls/badge.h"

#include <gtest/gtest.h>

namespace {

TEST(Badge, SitsAtTheRegionWithoutLeavingTheScreen) {
    struct Case {
        platform::Rect region;
        double x, y;
    } cases[] = {
        {{100, 100, 400, 300}, 180, 403},  // below
        {{100, 600, 400, 380}, 180, 541},  // above
        {{0, 30, 100, 970}, 0, 944},       // over the lower edge
        {{1500, 100, 100, 100}, 1360, 203},
    };
    for (const Case& test : cases) {
        auto place = calls::place_by_region(test.region, {240, 56}, {0, 30, 1600, 970});
        EXPECT_EQ(std::pair(place.x, place.y), std::pair(test.x, test.y));
    }
}

TEST(Badge, GrowsUpwardsAndKeepsOffTheEdgeUnlessItWasPutThere) {
    struct Case {
        double from_x, from_y, x, y;
    } cases[] = {{1244, 928, 1196, 664}, {500, 600, 500, 336}, {1268, 944, 1220, 680}, {500, 60, 500, 54}};
    for (const Case& test : cases) {
        auto place = calls::place_grown({test.from_x, test.from_y, 332, 56}, {380, 320}, {0, 30, 1600, 970});
        EXPECT_EQ(std::pair(place.x, place.y), std::pair(test.x, test.y));
    }
}

}  // namespace
