#include <gmock/gmock.h>

#include "audio_in/audio_in.h"
#include "audio_in/monitors.h"
#include "base/threads.h"
#include "config/config.h"
#include "support/eventually.h"
#include "support/temp_home.h"

using namespace audio_in;

namespace {

// Stretches of one value: {value, samples}.
using Runs = std::vector<std::pair<float, size_t>>;

void add_to(Runs& runs, std::span<const float> samples) {
    for (float sample : samples) {
        if (runs.empty() || runs.back().first != sample) runs.push_back({sample, 0});
        ++runs.back().second;
    }
}

class Capturing : public TempHome, public platform::SoundIn {
protected:
    struct Stream : platform::SoundStream {
        explicit Stream(std::atomic<int>& count) : open(count) { ++open; }
        ~Stream() override { --open; }
        std::atomic<int>& open;
    };

    Capturing() { platform::replace_sound_in(this); }
    ~Capturing() override { platform::replace_sound_in(nullptr); }

    base::Result<std::vector<platform::Microphone>> microphones() override { return {}; }
    std::vector<platform::SoundUser> users() override { return {}; }
    base::Result<std::unique_ptr<platform::SoundStream>> open(const platform::SoundRequest& request,
                                                              platform::SoundHandler take) override {
        while_opening();
        if (!request.microphone.empty()) return base::fail("выбранного микрофона нет");
        handler = std::move(take);
        return std::unique_ptr<platform::SoundStream>(std::make_unique<Stream>(streams));
    }
    void hear(float value, size_t samples, std::string_view microphone = "") {
        handler({std::vector<float>(samples, value), {}, microphone});
    }

    std::function<void()> while_opening = [] {};
    platform::SoundHandler handler;
    std::atomic<int> streams = 0;
};

TEST_F(Capturing, SoundThatWaitsBehindASlowSinkIsDeliveredAtTheStop) {
    Runs runs;
    auto capture = start_capture({.channels = 2}, [&](std::span<const float> block) {
        EXPECT_TRUE(eventually([&] { return streams == 0; }));
        EXPECT_EQ(block.size(), 2 * kBlockFrames);
        add_to(runs, block);
    });
    ASSERT_TRUE(capture);
    for (int piece = 0; piece < 50; ++piece) hear(0.5f, 320);
    EXPECT_TRUE((*capture)->stop_and_join());
    EXPECT_EQ(runs, (Runs{{0.5f, 16'000}, {0, 384}}));
}

TEST_F(Capturing, APinnedMicrophoneThatIsGoneGivesWayToTheDefaultOne) {
    ASSERT_TRUE(config::set_config_value("audio.mic_device_id", "unplugged"));
    auto capture = start_capture({}, [](auto) {});
    EXPECT_TRUE(capture);
    EXPECT_EQ(streams, 1);
}

TEST_F(Capturing, ItTellsForHowLongThereHasBeenNoMicrophone) {
    auto capture = start_capture({}, [](auto) {});
    ASSERT_TRUE(capture);
    for (int second = 0; second < 3; ++second) hear(0, 16'000);
    EXPECT_EQ((*capture)->seconds_unplugged(), 3);
    hear(0, 16'000, "headset");
    EXPECT_EQ((*capture)->seconds_unplugged(), 0);
}

TEST_F(Capturing, AMonitorReportsPeaksAndNeverOutlivesItsStop) {
    base::Channel<double> levels;
    LevelMonitor monitor({}, "mic:level", [&](auto, base::Json payload) { levels.send(payload["level"]); });
    ASSERT_TRUE(monitor.start());
    ASSERT_TRUE(monitor.start());
    EXPECT_EQ(streams, 1);
    hear(-0.75f, 512);
    hear(0.25f, 4096);
    EXPECT_EQ(levels.receive(), 0.75);
    EXPECT_EQ(levels.receive(), 0.25);

    while_opening = [&] { monitor.stop(); };
    EXPECT_TRUE(monitor.start());
    EXPECT_EQ(streams, 0);
}

}  // namespace
