#include "appicon/appicon.h"

#include "base/http.h"
#include "base/text.h"
#include "support/file_server.h"
#include "support/temp_home.h"

class AppIcons : public TempHome {
protected:
    AppIcons() {
        write(home / "endpoints.json",
              base::json_text(base::Json{{"icons", server.host}, {"other_icons", server.host}}));
        write(data / "config.json", R"({"onboarding": {"completed": true}})");
        base::set_user_agent("Korvel");
        ::setenv("KORVEL_ENDPOINTS", (home / "endpoints.json").c_str(), 1);
    }
    ~AppIcons() override { ::unsetenv("KORVEL_ENDPOINTS"); }

    static std::string png(size_t size) { return "\x89PNG\r\n" + std::string(size - 6, 'x'); }
    FileServer server;
};

TEST_F(AppIcons, ServicesGiveTheirSiteIconOnceAndAfterTheWizard) {
    write(data / "config.json", "{}");
    EXPECT_EQ(appicon::icon_data_url("zoom.exe"), std::nullopt);
    write(data / "config.json", R"({"onboarding": {"completed": true}, "telemetry": {"enabled": false}})");
    EXPECT_EQ(appicon::icon_data_url("discord.exe"), std::nullopt);
    EXPECT_TRUE(server.requests().empty());
    write(data / "config.json", R"({"onboarding": {"completed": true}})");
    server.put("/s2/favicons?domain=zoom.us&sz=128", png(399));  // a placeholder
    server.put("/ip3/zoom.us.ico", png(400));
    auto icons = appicon::icons_of({"Zoom.EXE", "no such program", "zoom.exe", "Zoom.EXE"});
    std::string icon = "data:image/png;base64," + base::base64_encode(png(400));
    EXPECT_EQ(icons, (base::Json{{"Zoom.EXE", icon}, {"zoom.exe", icon}}));
    const auto requests = server.whole_requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_THAT(requests, testing::Each(testing::Not(testing::HasSubstr("User-Agent"))));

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
    EXPECT_EQ(appicon::icon_data_url("com.tinyspeck.slackmacgap"), std::nullopt);
    EXPECT_TRUE(server.requests().empty()) << "a failure is remembered too";
}
