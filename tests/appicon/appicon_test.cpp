#include "appicon/appicon.h"

#include "base/text.h"
#include "support/file_server.h"
#include "support/temp_home.h"

class AppIcons : public TempHome {
protected:
    AppIcons() {
        write(home / "endpoints.json",
              base::json_text(base::Json{{"icons", server.host}, {"other_icons", server.host}}));
        ::setenv("KORVEL_ENDPOINTS", (home / "endpoints.json").c_str(), 1);
    }
    ~AppIcons() override { ::unsetenv("KORVEL_ENDPOINTS"); }

    static std::string png(size_t size) { return "\x89PNG\r\n" + std::string(size - 6, 'x'); }
    FileServer server;
};

TEST_F(AppIcons, ServicesGiveTheirSiteIconOnce) {
    server.put("/s2/favicons?domain=zoom.us&sz=128", png(399));  // a placeholder
    server.put("/ip3/zoom.us.ico", png(400));
    auto icons = appicon::icons_of({"Zoom.EXE", "no such program", "zoom.exe", "Zoom.EXE"});
    std::string icon = "data:image/png;base64," + base::base64_encode(png(400));
    EXPECT_EQ(icons, (base::Json{{"Zoom.EXE", icon}, {"zoom.exe", icon}}));
    EXPECT_EQ(server.requests(),
              (std::vector<std::string>{"/s2/favicons?domain=zoom.us&sz=128", "/ip3/zoom.us.ico"}));

    EXPECT_EQ(appicon::icon_data_url("us.zoom.xos"), icon) << "kept in the data folder";
    EXPECT_TRUE(server.requests().empty());
    EXPECT_EQ(read(data / "icons/zoom.us.png"), png(400));
}

TEST_F(AppIcons, WhatIsNoPictureIsRefused) {
    server.put("/s2/favicons?domain=slack.com&sz=128", "<html>" + std::string(1000, 'x'));
    server.put("/ip3/slack.com.ico", png((1 << 20) + 1));
    EXPECT_EQ(appicon::icon_data_url("slack.exe"), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(data / "icons/slack.com.png"));
    server.requests();
    EXPECT_EQ(appicon::icon_data_url("SLACK.exe"), std::nullopt);
    EXPECT_TRUE(server.requests().empty()) << "a failure is remembered too";
}
