#include "calls/detector.h"

#include "calls/commands.h"
#include "calls/rules.h"
#include "calls/scene.h"

using namespace std::chrono_literals;
using calls::CallRule;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

const std::string kZoom = "us.zoom.xos", kTeams = "com.microsoft.teams2", kBrowser = "chromium";

class Detection : public CallScene {
protected:
    Detection() {
        set("calls.enabled", true);
        run(30);  // a call from now on didn't begin before the program
    }
    void rule(const std::string& id, const char* name) {
        ASSERT_TRUE(calls::set_call_rule(calls, {id}, name));
    }
    void hold(const std::string& id, bool output = true) {
        holders[id] = {calls::call_app_name(id), id == kBrowser, true, output};
    }
    void run(int seconds) {
        for (int i = 0; i < seconds; i += 2) {
            clock.advance(2s);
            detector.check();
        }
    }
    std::string recorded() { return calls.recording() ? calls.recording()->app.id : "nothing"; }

    calls::AudioHolders holders;
    calls::Detector detector{calls, [this] { return holders; }};
};

TEST_F(Detection, ACallIsOfferedOnceAndGoesOnce) {
    for (auto [id, wait] : {std::pair(kZoom, 6), std::pair(kBrowser, 12)}) {
        events.clear();
        rule(id, "ask");
        hold(id, false);
        run(100);
        hold(id);
        run(wait);
        EXPECT_THAT(sent("call:detected"), IsEmpty()) << id;
        run(2);
        EXPECT_THAT(sent("call:detected"), SizeIs(1)) << id;
        run(100);
        holders.clear();
        run(16);
        EXPECT_THAT(sent("call:gone"), IsEmpty()) << id;
        run(100);
        EXPECT_THAT(sent("call:detected"), SizeIs(1)) << id;
        EXPECT_THAT(sent("call:gone"), SizeIs(1)) << id;
    }
}

TEST_F(Detection, ARuleRecordsTheCallAndNothingAfterIt) {
    rule(kZoom, "audio");
    hold(kBrowser);  // has no rule
    hold(kZoom);
    run(8);
    EXPECT_EQ(recorded(), kZoom);
    holders.erase(kZoom);
    run(10);
    hold(kZoom);  // the line dropped for a moment
    run(60);
    EXPECT_EQ(recorded(), kZoom);
    holders.erase(kZoom);
    run(18);
    EXPECT_EQ(recorded(), "nothing");
}

// Unplugged, or let go by a page that mutes itself.
TEST_F(Detection, WithoutItsMicrophoneARecordedCallGoesOnForAsLongAsItIsHeard) {
    rule(kBrowser, "audio");
    hold(kBrowser);
    run(14);
    const uint64_t number = calls.recording()->number;
    holders[kBrowser].mic = false;
    run(120);
    hold(kBrowser);
    run(20);
    holders[kBrowser].mic = false;
    run(30);
    ASSERT_TRUE(calls.recording());
    EXPECT_EQ(calls.recording()->number, number);
    holders.clear();
    run(10);
    holders[kBrowser] = {"Chromium", true, false, true};  // the call is over, and music plays
    run(10);
    EXPECT_EQ(recorded(), "nothing");
}

TEST_F(Detection, ARecordingEndsWithItsCallAlsoWhenAnotherCallCameFirst) {
    rule(kZoom, "audio");
    rule(kTeams, "ask");
    hold(kZoom);
    run(8);
    hold(kTeams);
    run(60);
    EXPECT_EQ(calls.detected()->id, kTeams);
    EXPECT_EQ(recorded(), kZoom);
    holders.erase(kZoom);
    run(6);
    EXPECT_EQ(recorded(), "nothing");
}

// A summary that goes away by itself would say no to the next call in the user's name.
TEST_F(Detection, TheOfferOfTheNextCallIsNotCoveredByTheSummaryOfTheLast) {
    rule(kZoom, "audio");
    rule(kTeams, "ask");
    hold(kZoom);
    run(8);
    recogniser_free = {};
    hear(4, 0.25f);
    holders.clear();
    hold(kTeams);
    run(8);
    EXPECT_THAT(sent("call:detected"), SizeIs(1));
    EXPECT_EQ(calls::settings_reply(calls)["saving"], false);
    recogniser_free.set();
    finish();
    EXPECT_THAT(sent("call:text_saved"), SizeIs(1));
    EXPECT_THAT(sent("call:saved"), IsEmpty());
}

TEST_F(Detection, TheEndOfACallLeavesOtherRecordingsAlone) {
    rule(kZoom, "audio");
    start({"Лекция"});
    hold(kZoom);
    run(20);
    holders.clear();
    run(60);
    EXPECT_EQ(recorded(), "");
}

TEST_F(Detection, SwitchedOffItForgetsTheCallThatItSaw) {
    rule(kZoom, "ask");
    hold(kZoom);
    run(8);
    EXPECT_EQ(calls.detected()->id, kZoom);
    EXPECT_EQ((*calls::set_calls_enabled(calls, false))["detected"], false);
    run(8);
    start(calls.detected().value_or(calls::CallApp{}));
    EXPECT_EQ(recorded(), "");
}

TEST_F(Detection, ACallThatWasGoingOnAlreadyIsNotRecordedUnasked) {
    rule(kZoom, "audio");
    hold(kZoom);
    calls::Detector fresh(calls, [this] { return holders; });
    for (int i = 0; i < 30; ++i, clock.advance(2s)) fresh.check();
    EXPECT_THAT(sent("call:detected"), SizeIs(1));
    EXPECT_EQ(recorded(), "nothing");
}

TEST_F(Detection, ANoHoldsForTheCallAndASnoozeForItsTime) {
    hold(kTeams);
    run(30);
    rule(kTeams, "audio");  // in the middle of a call: asks first, and would record six seconds later
    run(2);
    EXPECT_THAT(sent("call:detected"), SizeIs(1));
    calls::dismiss(calls);
    run(60);
    EXPECT_EQ(recorded(), "nothing");

    ASSERT_TRUE(calls::snooze(calls, "hour"));
    EXPECT_TRUE(calls::snoozed_until(config::load(), "com.microsoft.teams"));
    for (const std::string& expected : {std::string("nothing"), kTeams}) {
        holders.clear();
        run(30);
        hold(kTeams);
        run(8);
        EXPECT_EQ(recorded(), expected);
        rule(kTeams, "audio");  // ends the snooze
    }
}

TEST(Rules, TheRuleOfAProgram) {
    const std::pair<const char*, CallRule> cases[] = {
        {R"({})", CallRule::off},
        {R"({"apps": {" US.Zoom.XOS": true}})", CallRule::ask},
        {R"({"apps": {"us.zoom.xos": 1}})", CallRule::off},
        {R"({"apps": {"us.zoom.xos": true}, "trigger": "auto"})", CallRule::audio},
        {R"({"apps": {"us.zoom.xos": true}, "trigger": "manual"})", CallRule::off},
        {R"({"apps": {"us.zoom.xos": true}, "trigger": "allowlist", "allowlist": [5, "US.ZOOM.XOS"]})",
         CallRule::audio},
        {R"({"apps": {"us.zoom.xos": true}, "trigger": "allowlist"})", CallRule::ask},
        {R"({"apps": {"us.zoom.xos": true}, "rules": {"us.zoom.xos": "off"}})", CallRule::off},
        {R"({"rules": {"us.zoom.xos": "Video"}})", CallRule::ask},
        {R"({"rules": {"us.zoom.xos": "video"}, "removed": [" us.zoom.xos"]})", CallRule::off},
        {R"({"rules": 5, "apps": [], "removed": "x"})", CallRule::off},
    };
    for (auto [settings, rule] : cases)
        EXPECT_EQ(calls::rule_for_app({{"calls", base::Json::parse(settings)}}, kZoom), rule) << settings;
}

using RuleCommands = CallScene;

TEST_F(RuleCommands, IdsAreOneKeyAndARemovedProgramComesBackWithARule) {
    auto titles = [](const base::Result<Json>& reply) {
        std::string all;
        for (const Json& app : (*reply)["known_apps"]) all += app["title"].get<std::string>() + ",";
        return all;
    };
    EXPECT_EQ(titles(calls::remove_call_app(calls, {kZoom, kZoom})),
              "Discord,SberJazz,Skype,Slack,Teams,Teams,Telegram,Webex,Контур.Толк,Яндекс Телемост,");
    EXPECT_THAT(titles(calls::set_call_rule(calls, {"  US.Zoom.XOS ", "org.example.voice"}, "audio")),
                testing::HasSubstr("Telegram,Voice,Webex,Zoom,"));
    EXPECT_EQ(config::load()["calls"]["rules"], Json({{kZoom, "audio"}, {"org.example.voice", "audio"}}));
    EXPECT_EQ(config::load()["calls"]["removed"], Json::array());

    EXPECT_EQ(calls::set_call_rule(calls, {kZoom}, "Audio").error().text, "неизвестное правило: Audio");
    EXPECT_EQ(calls::set_call_rule(calls, {" "}, "ask").error().text, "не указана программа");
    EXPECT_EQ(calls::remove_call_app(calls, calls::AppIds(65)).error().text, "слишком много программ");
    EXPECT_EQ(calls::snooze(calls, "week").error().text, "неизвестный срок паузы");
}

}  // namespace
