#include "overlay/overlay.h"

#include "config/config.h"
#include "overlay/on_top_list.h"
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

class OverlayPosition : public TempHome {};

TEST_F(OverlayPosition, IsKeptForKnownPanelsOnTheScreen) {
    ASSERT_TRUE(overlay::save_position("call", 10, -20));
    EXPECT_EQ(*config::find(config::load(), "overlay.call_pos"), base::Json::array({10, -20}));
    ASSERT_TRUE(overlay::save_position("call", 5, -32000));
    EXPECT_EQ(*config::find(config::load(), "overlay.call_pos"), base::Json::array({10, -20}));
    EXPECT_FALSE(overlay::save_position("x.y", 1, 1));
}
