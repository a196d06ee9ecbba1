#include "calls/detector.h"

#include "calls/commands.h"
#include "calls/rules.h"
#include "calls/scene.h"

using namespace std::chrono_literals;
using calls::CallRule;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

const std::string kZoom = "us.zoom.xos", kTeams = "com.microsoft.teams2", kTelegram = "ru.keepcoder.telegram",
                  kSlack = "com.tinyspeck.slackmacgap", kBrowser = "chromium";
constexpr auto kStep = 250ms;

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
        calls::AudioHolder& holder = use.programs[id];
        holder = {calls::call_app_name(id), id == kBrowser, true, output, "microphone"};
        if (output) holder.playing = holder.heard = {++streams};
    }
    void let_go(const std::string& id) {
        use.programs[id].mic = false;
        use.programs[id].microphone.clear();
    }
    void run(double seconds) {
        for (auto end = clock.millis() + std::lround(seconds * 1000); clock.millis() < end;) {
            hear(0.25, 0);
            detector.check();
        }
    }
    std::string recorded() { return calls.recording() ? calls.recording()->app.id : "nothing"; }

    calls::SoundUse use{{}, {"microphone"}};
    uint32_t streams = 0;
    calls::Detector detector{calls, [this] { return use; }};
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
        use.programs.clear();
        run(16);
        EXPECT_THAT(sent("call:gone"), IsEmpty()) << id;
        run(100);
        EXPECT_THAT(sent("call:detected"), SizeIs(1)) << id;
        EXPECT_THAT(sent("call:gone"), SizeIs(1)) << id;
    }

    events.clear();
    for (const std::string& id : {kZoom, kTeams}) {
        rule(id, "ask");
        hold(id);
        run(8);
    }
    use.programs.erase(kZoom);
    run(100);
    EXPECT_THAT(sent("call:gone"), IsEmpty()) << "the other one is still offered";
}

TEST_F(Detection, ARuleRecordsTheCallAndNothingAfterIt) {
    rule(kZoom, "audio");
    hold(kBrowser);  // has no rule
    hold(kZoom);
    run(8);
    EXPECT_EQ(recorded(), kZoom);
    use.programs.erase(kZoom);
    run(10);
    hold(kZoom);  // the line dropped for a moment
    run(60);
    EXPECT_EQ(recorded(), kZoom);
    use.programs.erase(kZoom);
    bool went_on = false;  // for a page that asks when the recording stops
    calls.listeners.push_back({.stopped = [&] { went_on |= calls.detected().has_value(); }});
    run(18);
    EXPECT_EQ(recorded(), "nothing");
    EXPECT_FALSE(went_on);
    calls.listeners.pop_back();
}

// Unplugged, or let go by a page that mutes itself.
TEST_F(Detection, WithoutItsMicrophoneARecordedCallGoesOnForAsLongAsItIsHeard) {
    rule(kBrowser, "audio");
    hold(kBrowser);
    run(14);
    const uint64_t number = calls.recording()->number;
    use.microphones.clear();
    let_go(kBrowser);
    run(120);
    use.microphones = {"microphone"};
    hold(kBrowser);
    run(20);
    ASSERT_TRUE(calls.recording());
    EXPECT_EQ(calls.recording()->number, number);
    use.programs.clear();
    run(10);
    use.programs[kBrowser] = {"Chromium", true, false, true, "", false, {99}, {99}};  // only music plays
    run(10);
    EXPECT_EQ(recorded(), "nothing");
}

struct Held {
    std::string program;
    double from, to;  // seconds
    // Meanwhile it lets go of its microphone, or only mutes it, and plays on.
    double away_from = 0, away_to = 0;
    bool keeps_microphone = false;
    double hung_up = 1000;  // it plays nothing then, but keeps its microphone
    uint32_t output = 0;    // that it plays on, unless on one of its own
    double quiet = 1000;    // it plays only silence then
};
enum Act { accept, decline, stop, pause_it };
struct Story {
    const char* name;
    std::vector<Held> held;
    std::vector<std::pair<double, Act>> acts;  // of the user
    std::vector<std::string> records;          // and the seconds in which the user is heard there
    size_t offers = 0;
};

void PrintTo(const Story& story, std::ostream* out) {
    *out << story.name;
}

// Zoom, Telegram and the browser are always recorded, Teams and Slack are asked about.
const Story kStories[] = {
    {"InAnotherProgram",
     {{kZoom, 0, 20}, {kTelegram, 22, 40}},
     {},
     {"us.zoom.xos 0-20", "ru.keepcoder.telegram 22-40"}},
    {"InTheSameProgram", {{kZoom, 0, 20}, {kZoom, 22, 40}}, {}, {"us.zoom.xos 0-20", "us.zoom.xos 22-40"}},
    {"AlsoWhenTheProgramClosesItsOutputLate",
     {{kZoom, 0, 26, 20, 26}, {kZoom, 22, 40}},
     {},
     {"us.zoom.xos 0-20", "us.zoom.xos 22-40"}},
    {"AlsoWhenTheBrowserPlaysItOnTheSameOutput",
     {{kBrowser, 0, 20}, {kBrowser, 24, 50, 0, 0, false, 1000, 1}},
     {},
     {"chromium 0-20", "chromium 24-50"}},
    {"AndTheNextIsInAnotherOne",
     {{kZoom, 0, 26, 20, 26}, {kTelegram, 22, 40}},
     {},
     {"us.zoom.xos 0-20", "ru.keepcoder.telegram 22-40"}},
    {"WhenTheLastIsAboutToBeGivenUp",
     {{kZoom, 0, 20}, {kTelegram, 34, 60}},
     {},
     {"us.zoom.xos 0-20", "ru.keepcoder.telegram 34-60"}},
    {"TakenBeforeTheLastIsLeft",
     {{kZoom, 0, 20}, {kTelegram, 14, 40}},
     {},
     {"us.zoom.xos 0-20", "ru.keepcoder.telegram 14-40"}},
    {"TakenLongBefore",
     {{kZoom, 0, 100}, {kTelegram, 14, 120}},
     {},
     {"us.zoom.xos 0-100", "ru.keepcoder.telegram 100-120"}},
    {"EachIsAskedAbout",
     {{kTeams, 0, 12}, {kTeams, 14, 26}, {kZoom, 28, 40}, {kTeams, 42, 60}},
     {{8, accept}, {22, decline}},
     {"com.microsoft.teams2 8-12", "us.zoom.xos 28-40"},
     3},
    {"AnOfferComesAgainAfterACallThatCoveredIt",
     {{kTeams, 0, 60}, {kTelegram, 10, 30}},
     {},
     {"ru.keepcoder.telegram 10-30"},
     2},
    {"AndAfterTheOfferOfANewerCall", {{kTeams, 0, 90}, {kSlack, 10, 40}, {kZoom, 85, 90}}, {}, {}, 3},
    {"ButNotWhenItsCallIsOver",
     {{kTeams, 0, 14}, {kTelegram, 10, 26}},
     {},
     {"ru.keepcoder.telegram 10-26"},
     1},
    {"FiveInARow",
     {{kZoom, 0, 20}, {kTeams, 22, 40}, {kTeams, 42, 54}, {kZoom, 56, 76}, {kTeams, 70, 96}},
     {{30, accept}, {50, decline}, {80, accept}},
     {"us.zoom.xos 0-20", "com.microsoft.teams2 30-40", "us.zoom.xos 56-76", "com.microsoft.teams2 80-96"},
     3},
    {"AStopIsForOneCall",
     {{kZoom, 0, 20}, {kZoom, 22, 40}},
     {{10, stop}},
     {"us.zoom.xos 0-10", "us.zoom.xos 22-40"}},
    {"APauseIsForOneCall",
     {{kZoom, 0, 20}, {kZoom, 22, 40}},
     {{10, pause_it}},
     {"us.zoom.xos 0-10", "us.zoom.xos 22-40"}},
    {"AlsoWhenTheUserIsTheFirstToKnowIt",
     {{kTeams, 0, 20}, {kTeams, 44, 60}},
     {{3, accept}, {47, accept}},
     {"com.microsoft.teams2 3-20", "com.microsoft.teams2 47-60"}},
    {"AlsoWhileTheOfferOfTheLastIsStillThere",
     {{kTeams, 0, 20}, {kSlack, 24, 50}},
     {{26, accept}},
     {"com.tinyspeck.slackmacgap 26-50"},
     1},
    {"AndWhileTheLastIsAboutToBeGivenUp",
     {{kZoom, 0, 20}, {kTeams, 24, 40}, {kTeams, 42, 60}},
     {{26, accept}, {44, accept}},
     {"us.zoom.xos 0-20", "com.microsoft.teams2 26-40", "com.microsoft.teams2 44-60"}},
    {"ButNotBecauseAnotherProgramTriesItsMicrophone",
     {{kSlack, 20, 24}, {kTeams, 0, 60}},
     {{22, accept}},
     {"com.microsoft.teams2 22-60"},
     1},
    // That he is muted, and didn't hang up, is only known once it is a call.
    {"AlsoWhileTheMicrophoneIsLetGo", {{kZoom, 0, 40, 2, 20}}, {{5, accept}}, {"us.zoom.xos 5-6 20-40"}},
    {"WhatIsRecordedAfterACallIsNoneOfIt", {{kTeams, 0, 20}}, {{24, accept}, {38, stop}}, {" 24-38"}, 1},
    {"ButNotWhenHeHadBegunBefore", {{kTeams, 6, 20}}, {{3, accept}, {30, stop}}, {" 3-30"}},
    {"ThatProgramMayOnlyHaveTriedItsMicrophoneOut",
     {{kBrowser, 0, 9}, {kBrowser, 15, 60}},
     {{5, accept}},
     {"chromium 5-60"}},
    {"AStopHoldsWhileTheUserIsMuted", {{kZoom, 0, 60, 14, 38}}, {{10, stop}}, {"us.zoom.xos 0-10"}},
    {"AndBeforeTheCallIsKnownForOne", {{kBrowser, 0, 40}}, {{1, accept}, {10, stop}}, {"chromium 1-10"}},
    {"ButNotForTheNextTry",
     {{kBrowser, 0, 6}, {kBrowser, 14, 50}},
     {{1, accept}, {5, stop}},
     {"chromium 1-5", "chromium 14-50"}},
    {"InABrowserToo", {{kBrowser, 0, 80, 24, 48}}, {{18, stop}}, {"chromium 0-18"}},
    {"ButNotWhenItFellSilentBefore",
     {{kBrowser, 0, 20}, {kBrowser, 26, 30, 26, 30}, {kBrowser, 30, 50}},
     {{22, stop}},
     {"chromium 0-20", "chromium 30-50"}},
    {"AMutedUserIsLeftOut", {{kZoom, 0, 60, 14, 38}}, {}, {"us.zoom.xos 0-14 38-60"}},
    {"AlsoWhenHeIsMutedForAMoment", {{kZoom, 0, 40, 14, 18}}, {}, {"us.zoom.xos 0-14 18-40"}},
    {"AlsoWhenTheMicrophoneIsKept", {{kZoom, 0, 60, 14, 38, true}}, {}, {"us.zoom.xos 0-14 38-60"}},
    {"AlsoBeforeTheCallIsKnownForOne", {{kZoom, 0, 40, 2, 4, true}}, {}, {"us.zoom.xos 0-2 4-40"}},
    {"AndWhileItBecomesKnown", {{kZoom, 0, 40, 4, 12, true}}, {}, {"us.zoom.xos 0-4 12-40"}},
    {"InABrowserForLonger", {{kBrowser, 0, 40, 3, 20, true}}, {}, {"chromium 0-3 20-40"}},
    {"OrTakesAnotherMicrophoneMeanwhile", {{kBrowser, 0, 40, 9, 13}}, {}, {"chromium 0-9 13-40"}},
    {"AlsoWhenTheUserStartedBefore", {{kBrowser, 0, 40, 4, 20, true}}, {{2, accept}}, {"chromium 2-4 20-40"}},
    {"AndWhenItsMicrophoneIsGoneByThen", {{kZoom, 0, 40, 3, 24}}, {}, {"us.zoom.xos 0-3 24-40"}},
    {"AlsoRightAfterAnotherCall",
     {{kZoom, 0, 20}, {kZoom, 24, 60, 27, 40}},
     {},
     {"us.zoom.xos 0-20", "us.zoom.xos 24-27 40-60"}},
    {"WhatIsSaidAfterACallWhoseMicrophoneStaysOpenIsLeftOut",
     {{kZoom, 0, 70, 0, 0, false, 20}},
     {},
     {"us.zoom.xos 0-20"}},
    {"AChangedDeviceIsNoEnd", {{kZoom, 0, 2}, {kZoom, 3, 20}, {kZoom, 21, 40}}, {}, {"us.zoom.xos 0-40"}},
    {"NothingIsHeardFromBeforeItsFirstWord", {{kTelegram, 0, 4}, {kZoom, 3, 30}}, {}, {"us.zoom.xos 3-30"}},
    {"ACallProgramComesBeforeTheBrowser",
     {{kTelegram, 0, 20}, {kBrowser, 5, 60}, {kZoom, 5, 60}},
     {},
     {"ru.keepcoder.telegram 0-20", "us.zoom.xos 5-60"}},
    {"AProgramMayPlayOnlyWhileSomebodySpeaks",
     {{kZoom, 0, 48, 0, 0, false, 1}, {kZoom, 6, 10, 6, 10}, {kZoom, 14, 16, 14, 16}, {kZoom, 30, 48}},
     {},
     {"us.zoom.xos 6-48"}},
    {"WhoIsSpeakingMeanwhileAndStopsTheRecordingIsHeardToItsEnd",
     {{kZoom, 0, 40, 0, 0, false, 16}},
     {{28, stop}},
     {"us.zoom.xos 0-28"}},
    {"ButNotWhoStopsItAfterHangingUp", {{kZoom, 0, 20}}, {{24, stop}}, {"us.zoom.xos 0-20"}},
    // Its sound closes late, and meanwhile a message comes in.
    {"ListeningToAVoiceMessageAndAnsweringWithOneIsNoCall",
     {{kTelegram, 0, 14, 0, 14}, {kTelegram, 20, 21, 20, 21}, {kTelegram, 12, 40, 0, 0, false, 12}},
     {},
     {}},
    {"NorIsThatMessagePartOfTheCallAfterIt",
     {{kTelegram, 0, 14, 0, 14}, {kTelegram, 15, 25, 0, 0, false, 15}, {kTelegram, 28, 50}},
     {},
     {"ru.keepcoder.telegram 28-50"}},
    {"NorIsAMessageAfterACallThatNobodyTook",
     {{kTelegram, 0, 4}, {kTelegram, 12, 30, 0, 0, false, 12}},
     {},
     {}},
    // Its sound closes ten seconds after that.
    {"NorIsASignalDuringOneInABrowser", {{kBrowser, 0, 40, 0, 0, false, 10}}, {}, {}},
    {"MusicInTheBrowserIsNoCall",
     {{kBrowser, 0, 90, 0, 90}, {kBrowser, 10, 40}, {kBrowser, 43, 90, 43, 90}, {kTelegram, 60, 80}},
     {},
     {"chromium 10-40", "ru.keepcoder.telegram 60-80"}},
    {"AlsoWhenTheBrowserMixesItWithTheCall",
     {{kBrowser, 0, 10, 0, 10}, {kBrowser, 10, 41, 40, 41}, {kBrowser, 41, 90, 41, 90}, {kTelegram, 60, 80}},
     {},
     {"chromium 10-40", "ru.keepcoder.telegram 60-80"}},
    // Programs first take their microphone and then begin to listen.
    {"AlsoWhenTheCheckFallsBetweenTakingAndHearingTheMicrophone",
     {{kTeams, 0, 20}, {kTeams, 23, 40, 23, 23.5, true}},
     {{8, accept}},
     {"com.microsoft.teams2 8-20"},
     2},
    {"ACallOnHoldGoesOn",
     {{kZoom, 0, 14}, {kZoom, 14, 30, 14, 30}, {kZoom, 30, 50}},  // between them a tone
     {},
     {"us.zoom.xos 0-14 30-50"}},
    {"ButNotAfterTheToneOfItsEnd",
     {{kTeams, 0, 14}, {kTeams, 14, 15, 14, 15}, {kTeams, 18, 40}},
     {{8, accept}},
     {"com.microsoft.teams2 8-14"},
     2},
    // From outside that looks like a redial.
    {"OneThatTheUserHeldIsAskedAboutAgainAndLosesNothing",
     {{kTeams, 0, 14}, {kTeams, 14, 19, 14, 19}, {kTeams, 24, 50}, {kTeams, 80, 100}},
     {{8, accept}, {40, accept}, {94, accept}},
     {"com.microsoft.teams2 8-14", "com.microsoft.teams2 24-50", "com.microsoft.teams2 80-100"},
     3},
    {"APageThatLetsGoOfTheMicrophoneMayOpenItsOutputAnew",
     {{kBrowser, 0, 20}, {kBrowser, 20, 39.25, 20, 40}, {kBrowser, 40, 60}},
     {},
     {"chromium 0-20 40-60"}},
    {"AlsoAfterAMoment",
     {{kBrowser, 0, 20}, {kBrowser, 20, 23.25, 20, 24}, {kBrowser, 24, 50}},
     {},
     {"chromium 0-20 24-50"}},
    {"MusicThatBeganAfterTheLastCallIsNoPartOfTheNext",
     {{kBrowser, 0, 20}, {kBrowser, 24, 90, 24, 90}, {kBrowser, 30, 50}},
     {},
     {"chromium 0-20", "chromium 30-50"}},
    {"NorIsItSomebodyWhoAnswersAVoiceMessage",
     {{kBrowser, 0, 60, 0, 60}, {.program = kBrowser, .from = 10, .to = 40, .quiet = 0}},
     {},
     {}},
    {"AProgramThatStaysOpenInSilenceHasNothingOfTheCallInAnotherOne",
     {{.program = kZoom, .from = 0, .to = 36, .output = 1, .quiet = 25},
      {kTelegram, 24, 44},
      {.program = kZoom, .from = 36, .to = 60, .output = 1}},
     {},
     {"us.zoom.xos 0-25", "ru.keepcoder.telegram 24-44", "us.zoom.xos 44-60"}},
    {"ASilentCallIsAskedAboutOnce",
     {{.program = kTeams, .from = 0, .to = 40, .output = 1, .quiet = 0},
      {.program = kTeams, .from = 40, .to = 60, .output = 1}},
     {},
     {},
     1},
    {"WhatIsAskedAboutBeginsWithTheAnswerAlsoWhileAnotherProgramIsListenedTo",
     {{.program = kZoom, .from = 0, .to = 50, .quiet = 0}, {kTeams, 24, 50}},
     {{34, accept}},
     {"com.microsoft.teams2 34-50"},
     2},
    {"ASilentCallThatANewerOfferCoversBeginsWithItsFirstWordToo",
     {{.program = kZoom, .from = 0, .to = 40, .output = 1, .quiet = 0},
      {kTeams, 24, 60},
      {.program = kZoom, .from = 40, .to = 60, .output = 1}},
     {},
     {"us.zoom.xos 0-60"},
     2},
    {"AMutedUserMayWaitForLongUntilSomebodySpeaks",
     {{.program = kZoom, .from = 0, .to = 650, .away_from = 20, .away_to = 650, .output = 1, .quiet = 30},
      {.program = kZoom, .from = 650, .to = 670, .output = 1}},
     {},
     {"us.zoom.xos 0-20 650-670"}},
    {"APageMayOpenItsOutputBeforeItsMicrophone",
     {{.program = kBrowser, .from = 0, .to = 10, .away_to = 5, .output = 1, .quiet = 0},
      {.program = kBrowser, .from = 10, .to = 40, .output = 1}},
     {},
     {"chromium 5-40"}},
};

class CallsInARow : public Detection, public testing::WithParamInterface<Story> {
protected:
    void hold_what_is_held_at(double time) {
        use.programs.clear();
        for (uint32_t own = 0; const Held& held : GetParam().held) {
            ++own;
            if (time < held.from || time >= held.to) continue;
            const bool away = time >= held.away_from && time < held.away_to;
            calls::AudioHolder& holder = use.programs[held.program];
            holder.name = held.program;
            holder.browser = held.program == kBrowser;
            if (time < held.hung_up) {
                holder.output = true;
                holder.playing.push_back(held.output ? held.output : own);
                if (time < held.quiet) holder.heard = holder.playing;
            }
            holder.mic = holder.mic || !away;
            holder.muted = away && held.keeps_microphone;
            if (holder.mic || holder.muted) holder.microphone = "microphone";
        }
    }
    void act(Act act) {
        if (act == accept) (void)calls::start_named(calls, {});
        if (act == decline) calls::dismiss(calls, false);
        if (act == stop) calls.stop();
        if (act == pause_it) calls.toggle_pause();
    }
    // The loudness of what is said tells the second.
    static float loudness(double time) { return static_cast<float>(time + 1) / 1000; }
    static std::string seconds_in(const calls::Recording& recording) {
        auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording.audio_path, "mic"));
        std::vector<float> sound(track ? track->samples() : 0);
        EXPECT_TRUE(track && track->read(0, sound));
        std::string seconds;
        double last = -1;
        for (size_t i = 0; i + 4000 <= sound.size(); i += 4000) {
            const double time = audio_in::peak(std::span(sound).subspan(i, 4000)) * 1000 - 1;
            if (time < -0.5) continue;
            if (last < 0 || time > last + 1)
                seconds += fmt::format("{} {:.0f}", last < 0 ? "" : fmt::format("-{:.0f}", last), time);
            last = time;
        }
        return fmt::format("{}-{:.0f}", seconds, last);
    }
};

TEST_P(CallsInARow, GiveTheRecordsThatTheUserWants) {
    for (const std::string& id : {kZoom, kTelegram, kBrowser}) rule(id, "audio");
    for (const std::string& id : {kTeams, kSlack}) rule(id, "ask");
    std::vector<std::shared_ptr<calls::Recording>> recordings;
    for (double time = 0; time < GetParam().held.back().to + 20; time += 0.25) {
        hold_what_is_held_at(time);
        for (auto [when, what] : GetParam().acts)
            if (when == time) act(what);
        hear(0.25, loudness(time), 0.1f);
        detector.check();
        auto running = calls.recording();
        if (running && (recordings.empty() || running != recordings.back())) recordings.push_back(running);
    }
    ASSERT_TRUE(eventually([&] { return !calls.is_active(); }));
    std::vector<std::string> records;
    for (const auto& recording : recordings) records.push_back(recording->app.id + seconds_in(*recording));
    EXPECT_EQ(records, GetParam().records);
    EXPECT_THAT(sent("call:detected"), SizeIs(GetParam().offers));
}

INSTANTIATE_TEST_SUITE_P(Detection, CallsInARow, testing::ValuesIn(kStories),
                         [](const auto& story) { return story.param.name; });

// It may be one that is recorded unasked: then it begins with its first word.
TEST_F(Detection, OnlyWhatMayBecomeACallIsHeardBeforeItIsKnownForOne) {
    rule(kZoom, "audio");
    rule(kTeams, "ask");
    hold(kTeams);
    run(4);
    EXPECT_THAT(captures, IsEmpty());
    hold(kZoom);
    run(4);
    EXPECT_THAT(captures, SizeIs(2));
    use.programs.clear();
    run(30);
    EXPECT_THAT(captures, IsEmpty());
    hold(kZoom);
    run(4);
    set("calls.enabled", false);
    run(1);
    EXPECT_THAT(captures, IsEmpty());
    EXPECT_THAT(sent("call:started"), IsEmpty());

    // The call in a browser that the user wants no more of may go on.
    set("calls.enabled", true);
    rule(kBrowser, "audio");
    use.programs.clear();
    hold(kBrowser);
    run(14);
    EXPECT_EQ(recorded(), kBrowser);
    finish();
    let_go(kBrowser);
    run(30);
    hold(kBrowser);
    run(4);
    EXPECT_THAT(captures, IsEmpty());
}

// It plays silence meanwhile.
TEST_F(Detection, AVoiceMessageRecordedInABrowserIsNoCallUntilSomebodyAnswers) {
    auto go_on = [&](double seconds, float theirs) {
        for (double time = 0; time < seconds; time += 0.25) {
            for (auto& [id, holder] : use.programs)
                holder.heard = theirs > 0 ? holder.playing : std::vector<uint32_t>();
            hear(0.25, 0.2f, theirs);
            detector.check();
        }
    };
    for (double silence : {30, 50, 90}) {
        events.clear();
        rule(kBrowser, "ask");
        hold(kBrowser);
        go_on(0.25, 0);
        rule(kBrowser, "audio");  // it is listened to from now on
        go_on(silence, 0);
        EXPECT_EQ(recorded(), "nothing");
        EXPECT_THAT(sent("call:detected"), SizeIs(silence > 40 ? 1 : 0)) << "it may be a call";
        if (silence > 60)  // the user knows it
            EXPECT_TRUE(calls::start_named(calls, {}));
        else
            go_on(0.5, 0.1f);  // "yes"
        go_on(1, 0);
        ASSERT_EQ(recorded(), kBrowser);
        EXPECT_NEAR((calls.services.now() - calls.recording()->origin) / 1s, std::min(silence, 60.0), 2)
            << "as far as it is remembered";
        use.programs.clear();
        go_on(30, 0);
        EXPECT_EQ(recorded(), "nothing");
    }
}

TEST_F(Detection, AProgramThatIsOpenAllDayIsInACallWhileOthersAreHeardThere) {
    auto talk = [&](bool begins) {
        calls::AudioHolder& holder = use.programs[kZoom];
        holder.heard = begins ? holder.playing : std::vector<uint32_t>();
    };
    for (const char* action : {"audio", "ask"}) {
        const bool records = action == std::string("audio");
        events.clear();
        rule(kZoom, action);
        rule(kTelegram, "audio");
        hold(kZoom);
        talk(false);
        run(40 * 60);
        EXPECT_EQ(recorded(), "nothing");
        EXPECT_THAT(sent("call:detected"), SizeIs(1)) << "it may be a call";
        EXPECT_THAT(sent("call:gone"), SizeIs(1));
        talk(true);
        run(2);  // somebody joins
        talk(false);
        run(60);
        EXPECT_EQ(recorded(), "nothing");
        EXPECT_THAT(sent("call:detected"), SizeIs(1));
        uint64_t last = 0;
        for (size_t offers : {2, 3}) {  // two talks on one day
            talk(true);
            run(8);
            EXPECT_THAT(sent("call:detected"), SizeIs(records ? 1 : offers));
            if (!records) (void)calls::start_named(calls, {});
            ASSERT_EQ(recorded(), kZoom);
            EXPECT_NE(std::exchange(last, calls.recording()->number), calls.recording()->number);
            talk(false);
            run(8 * 60);
            EXPECT_EQ(recorded(), kZoom) << "a break";
            run(4 * 60);
            EXPECT_EQ(recorded(), "nothing");
            ASSERT_TRUE(eventually([&] { return !calls.is_active(); }));
            run(5 * 60);
            EXPECT_EQ(captures.empty(), !records) << "what is asked about isn't listened to all day";
        }
        talk(true);
        run(8);
        if (!records) (void)calls::start_named(calls, {});
        talk(false);
        run(4);
        hold(kTelegram);
        run(8);
        EXPECT_EQ(recorded(), kTelegram) << "another call meanwhile has a record of its own";
        use.programs.erase(kTelegram);
        const calls::Instant end = calls.services.now();
        run(2);
        talk(true);
        run(8);
        if (!records) (void)calls::start_named(calls, {});
        ASSERT_EQ(recorded(), kZoom);
        EXPECT_GE(calls.recording()->origin, end) << "and the next one nothing of that";
        use.programs.clear();
        run(60);
    }
}

TEST_F(Detection, WhatTheUserDoesNotWantIsAskedAboutForAsLongAsTheProgramStaysOpen) {
    auto silence = [&](double seconds) {
        use.programs[kZoom].heard.clear();
        run(seconds);
    };
    rule(kZoom, "audio");
    hold(kZoom);
    silence(30);
    calls::dismiss(calls, false);
    size_t offers = 1;
    for (const char* last : {"declined", "not answered", "stopped"}) {
        silence(11 * 60);
        EXPECT_THAT(captures, IsEmpty());
        use.programs[kZoom].heard = use.programs[kZoom].playing;
        run(8);
        EXPECT_EQ(recorded(), "nothing") << "the last one was " << last;
        EXPECT_THAT(sent("call:detected"), SizeIs(++offers));
        if (offers < 3) continue;
        ASSERT_TRUE(calls::start_named(calls, {}));
        run(2);
        finish();
    }
    silence(11 * 60);
    let_go(kZoom);
    run(2);
    hold(kZoom);
    run(8);
    EXPECT_EQ(recorded(), kZoom) << "certainly another one";
}

TEST_F(Detection, ATalkToSilentListenersGoesOnWhateverElseIsOpen) {
    auto silence = [&](const std::string& id) { use.programs[id].heard.clear(); };
    auto talk_on = [&](double seconds) {
        for (double time = 0; time < seconds; time += 0.25) {
            hear(0.25, std::fmod(time, 20) < 18 ? 0.25f : 0);
            detector.check();
        }
    };
    rule(kTelegram, "ask");
    rule(kZoom, "audio");
    hold(kZoom);
    talk_on(8);
    const auto talk = calls.recording();
    ASSERT_TRUE(talk);
    silence(kZoom);
    talk_on(10);
    hold(kTelegram);
    for (double quiet : {90, 11 * 60}) {  // by then it counts as open all day
        silence(kTelegram);
        talk_on(quiet);
        EXPECT_EQ(calls.recording(), talk);
        EXPECT_FALSE(talk->doubted_since()) << "its text comes at once";
        use.programs[kTelegram].heard = use.programs[kTelegram].playing;
        talk_on(20);
        EXPECT_EQ(calls.recording(), talk);
    }
}

TEST_F(Detection, ASilentCallGoesOnForWhoSaidYesOrPausedItOrFilmsIt) {
    rule(kZoom, "ask");
    hold(kZoom);
    use.programs[kZoom].heard.clear();
    run(9 * 60 + 50);
    ASSERT_TRUE(calls::start_named(calls, {}));
    run(60);
    ASSERT_EQ(recorded(), kZoom);
    calls.toggle_pause();
    const auto recording = calls.recording();
    for (int i = 0; i < 5; ++i) {
        run(4 * 60);
        ASSERT_TRUE(eventually([&] { return recording->user_spoke.load() == calls.services.now(); }));
    }
    calls.toggle_pause();
    run(60);
    EXPECT_EQ(calls.recording(), recording);

    finish();
    start({"Zoom", kZoom}, true,
          calls::VideoOptions{.target = {calls::CaptureTarget::window, 7},
                              .folder = home,
                              .start = [](calls::Recording&) { return nullptr; }});
    run(15 * 60);
    EXPECT_EQ(recorded(), kZoom) << "there is something to see";
}

// He was muted at first, and his page took the microphone later.
TEST_F(Detection, WhoOnlyListensInABrowserIsInACall) {
    rule(kBrowser, "ask");
    hold(kBrowser);
    let_go(kBrowser);
    run(60);
    use.programs[kBrowser].mic = true;
    use.programs[kBrowser].microphone = "microphone";
    run(60);
    ASSERT_TRUE(calls::start_named(calls, {}));
    run(15 * 60);
    EXPECT_EQ(recorded(), kBrowser);
}

TEST_F(Detection, WhoTakesTheMicrophoneIsHeardBeforeTheNextCheckIsDue) {
    rule(kZoom, "audio");
    detector.turn();
    hold(kZoom);
    for (bool changed : {false, true}) {
        devices.changed = changed;
        clock.advance(kStep);
        detector.turn();
        EXPECT_THAT(captures, SizeIs(changed ? 2 : 0));
    }
    devices.changed = false;  // what a call comes to is looked at all the same
    for (int i = 0; i < 40; ++i) {
        clock.advance(kStep);
        detector.turn();
    }
    EXPECT_EQ(recorded(), kZoom);
}

// Its window's program is heard only from then on.
TEST_F(Detection, ACallWithVideoBeginsWithItsFirstWordToo) {
    calls.hooks.start_call_with_video = [&](const calls::CallApp& app, const auto& noticed) {
        calls::VideoOptions video{.target = {calls::CaptureTarget::window, 7}, .folder = home};
        video.start = [](calls::Recording&) { return nullptr; };
        EXPECT_TRUE(calls.start(app, true, std::move(video), noticed));
    };
    rule(kZoom, "video");
    for (bool by_hand : {false, false, true, false}) {
        hold(kZoom);
        if (by_hand) {
            calls.stop();
            calls.start_with_video({"Zoom", kZoom});
        }
        for (int i = 0; i < 32; ++i) {
            hear(0.25, 0.2f, 0.1f);
            detector.check();
        }
        ASSERT_EQ(recorded(), kZoom);
        const auto recording = calls.recording();
        EXPECT_NEAR((calls.services.now() - recording->origin) / 1ms, 8000, 250);
        music.assign(64'000, 0.9f);
        hear(4, 0.2f, 0.1f);
        music.clear();
        use.programs.clear();
        for (int i = 0; i < 8; ++i) {
            hear(0.25, 0);
            detector.check();
        }
        for (const char* side : {"mic", "sys"}) {
            auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording->audio_path, side));
            std::vector<float> second(16'000);
            ASSERT_TRUE(track && track->read(0, second));
            EXPECT_GT(audio_in::peak(second), 0.05f) << side;
            ASSERT_TRUE(track->read(9 * 16'000, second));
            EXPECT_LT(audio_in::peak(second), 0.5f) << "only its program is heard now";
        }
    }
}

TEST_F(Detection, ARestartOfTheSoundServerAndAnotherHeadsetEndNoCall) {
    rule(kZoom, "audio");
    hold(kZoom);
    run(8);
    const uint64_t number = calls.recording()->number;
    use.programs.clear();
    use.restarts = 1;
    run(8);
    hold(kZoom);
    run(20);
    ASSERT_TRUE(calls.recording());
    EXPECT_EQ(calls.recording()->number, number);
    use.programs.clear();
    run(4);
    hold(kZoom);
    use.programs[kZoom].microphone = "headset";
    use.microphones.push_back("headset");
    run(20);
    EXPECT_EQ(calls.recording()->number, number);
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
    use.programs.erase(kZoom);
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
    use.programs.clear();
    hold(kTeams);
    run(8);
    EXPECT_THAT(sent("call:detected"), SizeIs(1));
    EXPECT_EQ(calls::settings_reply(calls)["saving"], false);
    recogniser_free.set();
    finish();
    EXPECT_THAT(sent("call:text_saved"), SizeIs(1));
    EXPECT_THAT(sent("call:saved"), IsEmpty());
}

TEST_F(Detection, ASummaryThatGoesIsNoAnswerToTheNextCall) {
    rule(kZoom, "audio");
    start();
    hear(12, 0.25f);
    finish();
    ASSERT_THAT(sent("call:saved"), SizeIs(1));
    hold(kZoom);
    run(3);
    let_go(kZoom);  // muted: it may have hung up as well
    run(5);
    calls::dismiss(calls, true);
    run(5);
    EXPECT_EQ(recorded(), kZoom);

    finish();
    use.programs.clear();
    rule(kTeams, "ask");
    hold(kTeams);
    run(8);
    ASSERT_THAT(sent("call:detected"), SizeIs(1));
    calls::dismiss(calls, true);  // its page hasn't heard of the offer yet
    EXPECT_EQ(calls.take_declined(), std::nullopt);
}

TEST_F(Detection, TheEndOfACallLeavesOtherRecordingsAlone) {
    rule(kZoom, "audio");
    for (const bool is_call : {true, false}) {
        start(is_call ? calls::CallApp{"Лекция"} : calls::CallApp{"Zoom", kZoom}, is_call);  // its window
        const auto recording = calls.recording();
        hold(kZoom);
        run(20);
        use.programs.clear();
        run(60);
        EXPECT_EQ(calls.recording(), recording);
        EXPECT_THAT(sent("call:gone"), IsEmpty()) << "its badge stays";
        finish();
    }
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
    finish();
    ASSERT_TRUE(calls::set_calls_enabled(calls, true));
    run(8);
    EXPECT_THAT(sent("call:detected"), SizeIs(2)) << "switched on in the middle of the next";
}

TEST_F(Detection, ACallThatWasGoingOnAlreadyIsNotRecordedUnasked) {
    rule(kZoom, "audio");
    hold(kZoom);
    calls::Detector fresh(calls, [this] { return use; });
    for (int i = 0; i < 30; ++i, clock.advance(2s)) fresh.check();
    EXPECT_EQ(opened[Source::microphone], 0);
    EXPECT_THAT(sent("call:detected"), SizeIs(1));
    EXPECT_EQ(recorded(), "nothing");
}

TEST_F(Detection, ANoHoldsForTheCallAndASnoozeForItsTime) {
    hold(kTeams);
    run(30);
    hold(kZoom);
    run(30);
    for (const std::string& id : {kTeams, kZoom}) {  // in the middle of a call: asks first
        events.clear();
        rule(id, "audio");
        run(2);
        EXPECT_THAT(sent("call:detected"), SizeIs(1));
        EXPECT_EQ(recorded(), "nothing");
        if (id == kTeams) calls::dismiss(calls, false);
    }
    run(8);
    EXPECT_EQ(recorded(), kZoom) << "without an answer it is recorded as the rule says";
    use.programs.erase(kZoom);
    run(2);
    run(60);
    EXPECT_EQ(recorded(), "nothing");
    ASSERT_TRUE(eventually([&] { return !calls.is_active(); })) << "it listens until its end";

    for (const char* period : {"today", "hour"}) {
        ASSERT_TRUE(calls::snooze(calls, period));
        EXPECT_TRUE(calls::snoozed_until(config::load(), "com.microsoft.teams")) << period;
    }
    for (const std::string& expected : {std::string("nothing"), kTeams}) {
        use.programs.clear();
        run(30);
        hold(kTeams);
        run(4);
        EXPECT_THAT(captures, SizeIs(expected == kTeams ? 2 : 0)) << "nobody listens to what is snoozed";
        run(4);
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
