#include <gio/gio.h>

#include "base/process.h"
#include "calls/recorder.h"
#include "calls/scene.h"

using namespace std::chrono_literals;
using audio_in::wav_seconds;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// The rules about time, turn by turn.
class Turns : public CallScene {
protected:
    void SetUp() override {
        recording.app = {"Zoom", "us.zoom.xos"};
        recording.audio_path = home / "call.wav";
        recording.origin = calls.services.now();
        recording.on_warning = [this](const calls::Warning& warning) { warnings.push_back(warning.kind); };
        recorder.emplace(recording, calls.services);
        ASSERT_TRUE(recorder->open());
    }
    void say_twice() {
        for (float loudness : {0.2f, 0.0f, 0.2f, 0.0f}) hear(1, loudness);
        ASSERT_TRUE(eventually([&] { return sent("call:line").size() == 2; }));
    }

    calls::Recording recording;
    std::vector<std::string> warnings;
    std::optional<calls::Recorder> recorder;
};

TEST_F(Turns, ASilentFarSideIsReopenedTwiceAndThenReportedOnce) {
    say_twice();
    for (int minute = 1; minute <= 4; ++minute) {
        hear(60, 0);
        ASSERT_TRUE(recorder->turn());
        EXPECT_EQ(opened[Source::system], std::min(1 + minute, 3));
        EXPECT_THAT(warnings, SizeIs(minute < 3 ? 0 : 1));
    }
    recorder->close();
    EXPECT_EQ(wav_seconds(home / "call.sys.wav"), 244.0f);
}

TEST_F(Turns, ANarratedScreenAndARoomHaveNoFarSideToMiss) {
    say_twice();
    for (const bool is_call : {false, true}) {
        recording.is_call = is_call;
        if (is_call) recording.app = {};  // sound alone was asked for, and no program is in a call
        for (int minute = 1; minute <= 4; ++minute) {
            hear(60, 0);
            ASSERT_TRUE(recorder->turn());
        }
    }
    EXPECT_THAT(warnings, SizeIs(0));
}

TEST_F(Turns, AMicrophoneThatHasGoneIsToldAboutAndSoIsItsReturn) {
    hear(4, 0);
    ASSERT_TRUE(recorder->turn());
    EXPECT_THAT(warnings, IsEmpty());  // it is only muted
    devices.unplugged = true;
    for (float loudness : {0.0f, 0.0f, 0.1f, 0.1f}) {
        hear(4, loudness);
        ASSERT_TRUE(recorder->turn());
    }
    EXPECT_THAT(warnings, ElementsAre("mic_lost", "mic_back"));
}

TEST_F(Turns, OneSoundOfTheFarSideIsProofEnough) {
    hear(0.001, 0, 0.00001f);
    say_twice();
    clock.advance(10min);
    ASSERT_TRUE(recorder->turn());
    EXPECT_EQ(opened[Source::system], 1);
}

TEST_F(Turns, HalfAnHourWithoutAPhraseEndsACallButAPauseDoesNot) {
    g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);  // stays open
    auto bus = base::Process::start(
        {.program = "dbus-monitor", .arguments = {"member=Notify"}, .output = base::Stream::pipe});
    ASSERT_TRUE(bus);
    base::LineReader lines(bus->output_fd(), 1000);
    auto sees = [&](std::string_view text) {
        base::LineReader::Line line;
        do line = lines.next({.time = 1min});
        while (line.kind == line.Kind::text && !line.text.contains(text));
        return line.kind == line.Kind::text;
    };
    ASSERT_TRUE(sees("NameLost"));  // from here on it listens
    clock.advance(29min);
    recording.pauses.set_paused(true, calls.services.now());
    EXPECT_TRUE(recorder->turn());
    clock.advance(2h);
    recording.pauses.set_paused(false, calls.services.now());
    EXPECT_TRUE(recorder->turn());
    clock.advance(29min);
    EXPECT_TRUE(recorder->turn());
    clock.advance(1min);
    EXPECT_FALSE(recorder->turn());
    EXPECT_TRUE(sees("Запись остановлена")) << "who comes back believes that it records";
    recording.target.kind = calls::CaptureTarget::screen;
    clock.advance(1min);
    EXPECT_TRUE(recorder->turn());
}

}  // namespace
