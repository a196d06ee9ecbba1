#include "overlay/overlay.h"

#include "config/config.h"
#include "overlay/on_top_list.h"
#include "overlay/panels.h"
#include "support/temp_home.h"

using overlay::OnTopList;
using overlay::Outcome;

TEST(OnTopList, LetsPanelsGoWhenTheyAreHiddenClosedOrNeverShow) {
    OnTopList list;
    auto labels = [&] {
        std::vector<std::string> labels;
        for (const auto& entry : list.entries()) labels.push_back(entry.label);
        return labels;
    };
    using Labels = std::vector<std::string>;
    for (const char* label : {"capture", "call", "campreview"}) list.add(label);
    EXPECT_EQ(labels(), (Labels{"campreview", "call", "capture"}));

    auto apply = [&](size_t index, Outcome outcome) {
        list.apply(OnTopList::Entry(list.entries()[index]), outcome);
    };
    apply(0, Outcome::gone);
    apply(0, Outcome::raised);
    apply(0, Outcome::hidden);  // hidden after it was seen
    EXPECT_EQ(labels(), Labels{"capture"});

    for (int i = 0; i < 12; ++i) apply(0, Outcome::hidden);
    auto old = list.entries()[0];
    list.add("capture");
    list.apply(old, Outcome::gone);  // of the time before
    for (int i = 0; i < 12; ++i) apply(0, Outcome::hidden);
    EXPECT_EQ(labels(), Labels{"capture"});
    apply(0, Outcome::hidden);
    EXPECT_TRUE(labels().empty());
}

TEST(Panel, StandsClearOfTheOthersAsNearToItsPlaceAsTheAreaAllows) {
    struct Case {
        platform::Rect panel;
        std::vector<platform::Rect> others;
        double y;
    } cases[] = {
        {{1244, 928, 332, 56}, {{1300, 880, 300, 120}}, 824},  // above
        {{1196, 24, 380, 128}, {{1290, 10, 300, 100}}, 110},   // below
        {{1244, 928, 332, 56},
         {{1300, 880, 300, 120}, {1300, 740, 300, 120}},
         684},                                                // between them is too little room
        {{1244, 928, 332, 56}, {{900, 880, 300, 120}}, 928},  // beside it
        {{1244, 928, 332, 56}, {{1300, 0, 300, 1000}}, 928},  // nowhere to go
    };
    for (const Case& test : cases) {
        const auto place = overlay::kept_clear(test.panel, test.others, {0, 0, 1600, 1000});
        EXPECT_EQ(std::pair(place.x, place.y), std::pair(test.panel.x, test.y));
    }
}

class OverlayPosition : public TempHome {};

TEST_F(OverlayPosition, IsKeptForKnownPanelsOnTheScreen) {
    ASSERT_TRUE(overlay::save_position("call", 10, -20));
    EXPECT_EQ(*config::find(config::load(), "overlay.call_pos"), base::Json::array({10, -20}));
    ASSERT_TRUE(overlay::save_position("call", 5, -32000));
    EXPECT_EQ(*config::find(config::load(), "overlay.call_pos"), base::Json::array({10, -20}));
    EXPECT_FALSE(overlay::save_position("x.y", 1, 1));
}
