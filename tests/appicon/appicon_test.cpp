#include "appicon/appicon.h"

#include "base/text.h"
#include "support/file_server.h"
#include "support/temp_home.h"

class AppIcons : public TempHome {
protected:
    AppIcons() { appicon::set_icon_services({server.host + "/first/{}", server.host + "/second/{}"}); }

    static std::string png(size_t size) { return "\x89PNG\r\n" + std::string(size - 6, 'x'); }
    FileServer server;
};

TEST_F(AppIcons, ServicesGiveTheirSiteIconOnce) {
    server.put("/first/zoom.us", png(399));  // a placeholder
    server.put("/second/zoom.us", png(400));
    auto icons = appicon::icons_of({"Zoom.EXE", "no such program", "zoom.exe", "Zoom.EXE"});
    std::string icon = "data:image/png;base64," + base::base64_encode(png(400));
    EXPECT_EQ(icons, (base::Json{{"Zoom.EXE", icon}, {"zoom.exe", icon}}));
    EXPECT_EQ(server.requests(), (std::vector<std::string>{"/first/zoom.us", "/second/zoom.us"}));

    EXPECT_EQ(appicon::icon_data_url("us.zoom.xos"), icon) << "kept in the data folder";
    EXPECT_TRUE(server.requests().empty());
    EXPECT_EQ(read(data / "icons/zoom.us.png"), png(400));
}

TEST_F(AppIcons, WhatIsNoPictureIsRefused) {
    server.put("/first/slack.com", "<html>" + std::string(1000, 'x'));
    server.put("/second/slack.com", png((1 << 20) + 1));
    EXPECT_EQ(appicon::icon_data_url("slack.exe"), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(data / "icons/slack.com.png"));
    server.requests();
    EXPECT_EQ(appicon::icon_data_url("SLACK.exe"), std::nullopt);
    EXPECT_TRUE(server.requests().empty()) << "a failure is remembered too";
}
