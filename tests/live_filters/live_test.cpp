#include <signal.h>

#include <atomic>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "live_filters/live_filters.h"
#include "support/eventually.h"
#include "support/manual_clock.h"
#include "support/plugins.h"

namespace {

using namespace std::chrono_literals;
using namespace live_filters;

constexpr size_t kSecond = 48'000;  // frames

class Live : public PluginHome {
protected:
    SampleWriter writer(const fs::path& path, std::atomic<size_t>* count = nullptr) {
        return [file = std::ofstream(path, std::ios::binary), count](std::span<const float> samples) mutable {
            std::vector<int16_t> whole;
            for (float sample : samples) whole.push_back(static_cast<int16_t>(std::lround(sample * 32768)));
            file << bytes_of(whole);
            if (count) *count += samples.size();
        };
    }

    void start(FilterChain chain, unsigned track_channels = 1) {
        channels = track_channels;
        fed = delivered = 0;
        run = LiveFilterRun::start(
                  {std::move(chain), "as stored"},
                  {track, channels, writer(track, &delivered), writer(clean_copy_path(track))}, clock)
                  .value();
    }

    // Even values that never are 0, so that halving is exact and shows.
    void feed(size_t frames) {
        for (size_t done = 0; done < frames; done += 480) {
            std::vector<float> block(480 * channels);
            for (float& sample : block) sample = static_cast<float>(2 + fed++ % 9973 * 2) / 32768;
            run->feed(block);
        }
    }

    void feed_and_wait(size_t frames) {
        feed(frames);
        ASSERT_TRUE(eventually([&] { return delivered + kSecond / 4 * channels >= fed; }));
    }

    // The track is the clean copy times the gain up to the fall-back, and the clean copy from there on.
    LiveTrackResult finish_with_gain(double gain) {
        const LiveTrackResult result = run->finish();
        const auto filtered = values_of<int16_t>(read(track));
        auto expected = values_of<int16_t>(read(clean_copy_path(track)));
        EXPECT_EQ(expected.size(), fed);
        for (int16_t& sample : std::span(expected).first(delivered))
            sample = static_cast<int16_t>(sample * gain);
        EXPECT_TRUE(filtered == expected);
        EXPECT_EQ(result.fallback_ms.value_or(fed / channels / 48), delivered / channels / 48);
        EXPECT_EQ(base::running_children(), 0u);
        return result;
    }

    AudioFilter plugin(Own effect) const { return {"p", true, Plugin{own, cid_of(effect), "Свой"}}; }

    const AudioFilter invert{"i", true, Invert{}}, invert_again{"j", true, Invert{}};
    const fs::path track = home / "call.mic48.pcm";
    ManualClock clock;
    unsigned channels = 1;
    size_t fed = 0;
    std::atomic<size_t> delivered = 0;
    std::unique_ptr<LiveFilterRun> run;
};

}  // namespace

TEST_F(Live, AllSoundGoesThroughTheChain) {
    for (unsigned track_channels : {1, 2}) {
        start({invert, plugin(Own::late)}, track_channels);
        clock.advance(10s);
        feed_and_wait(kSecond);
        feed(10 * kSecond);  // what a busy sound server held back has three seconds to catch up
        clock.advance(3s);
        feed(kSecond);
        const auto result = finish_with_gain(-0.5);
        EXPECT_EQ(delivered, fed);
        EXPECT_FALSE(result.fallback_ms);
        EXPECT_EQ(result.chain, "as stored");
    }
}

TEST_F(Live, TheDenoisersPaddingIsCutOff) {
    start({{"n", true, Noise{}}});
    feed_and_wait(kSecond);
    run->feed(std::vector<float>(100));
    EXPECT_FALSE(run->finish().fallback_ms);
    EXPECT_EQ(fs::file_size(track), 2 * (kSecond + 100));
}

TEST_F(Live, EachBuiltInFilterWorksBehindEachOther) {
    const Effect effects[] = {Gain{1},    Invert{},     Noise{},   Noise{.speex = true}, Gate{},
                              Expander{}, Compressor{}, Limiter{}, Limiter{-30},         Equaliser{1, 1, 1}};
    FilterChain chain;
    for (const Effect& first : effects)
        for (const Effect& second : effects) {
            chain.push_back({"a", true, first});
            chain.push_back({"b", true, second});
        }
    start(std::move(chain));
    feed(kSecond);
    EXPECT_FALSE(run->finish().fallback_ms);
    EXPECT_EQ(delivered, fed);
}

TEST_F(Live, ACrashedPluginIsBlamedNotItsNeighbours) {
    start({invert, plugin(Own::crashing), invert_again});
    feed_and_wait(kSecond / 2);
    feed(2 * kSecond);
    ASSERT_TRUE(eventually([] { return base::running_children() == 0; }));
    feed(kSecond);
    const auto result = finish_with_gain(0.5);
    EXPECT_EQ(result.reason, "Плагин «Свой» упал");
    EXPECT_EQ(result.filter_id, "p");
    EXPECT_THAT(result.fallback_ms, testing::Optional(testing::Le(1000)));
}

TEST_F(Live, ACrashDuringTheTailIsNoSuccess) {
    start({plugin(Own::crashing)});
    feed(2 * kSecond);
    EXPECT_EQ(finish_with_gain(0.5).reason, "Плагин «Свой» упал");
}

TEST_F(Live, AKilledConverterLeavesNoGap) {
    start({invert});
    feed_and_wait(kSecond);
    const auto found =
        base::run_process({.program = "pgrep", .arguments = {"-P", std::to_string(::getpid()), "ffmpeg"}});
    ::kill(base::parse_int<int>(base::trim(found.value().output)).value(), SIGKILL);
    feed(kSecond);
    EXPECT_EQ(finish_with_gain(-1).reason, "Фильтры звука упал");
}

TEST_F(Live, AChainThatFallsBehindIsGivenUp) {
    start({plugin(Own::hanging)});
    feed_and_wait(kSecond / 2);
    feed(5 * kSecond);
    EXPECT_EQ(base::running_children(), 1u) << "sound that was late comes at once";
    clock.advance(4s);
    feed(kSecond);
    EXPECT_EQ(finish_with_gain(0.5).reason, "фильтры микрофона не успевают за записью");
}

TEST_F(Live, AChainHasTwentySecondsToStart) {
    start({{"p", true, Plugin{install(".vst/hang.so"), cid_of(Own::plain), "Свой"}}});
    clock.advance(20s);
    feed(10 * kSecond);
    EXPECT_EQ(base::running_children(), 1u);
    clock.advance(1ms);
    feed(kSecond);
    EXPECT_EQ(finish_with_gain(1).reason, "цепочка фильтров не запустилась");
}

TEST_F(Live, AChildThatStopsReadingDoesNotHoldTheEnd) {
    start({plugin(Own::hanging)});
    feed_and_wait(kSecond / 2);
    feed(2 * kSecond);
    auto time = base::spawn("time", [&](const base::CancelFlag& stop) {
        while (!stop.wait_for(20ms)) clock.advance(1s);
    });
    EXPECT_EQ(finish_with_gain(0.5).reason, "цепочка не дописала хвост");
}
