#include <cmath>

#include "live_filters/live_filters.h"
#include "support/plugins.h"

namespace {

using namespace live_filters;

class Offline : public PluginHome {
protected:
    Offline() { fs::create_directory(job.folder); }

    // Three seconds of the converter's source, mono.
    void record(const std::string& source) {
        const base::ProcessOptions command{.program = job.converter,
                                           .arguments = {"-y", "-f", "lavfi", "-i", source, "-t", "3", "-c:a",
                                                         "pcm_f32le", job.source.file}};
        ASSERT_TRUE(base::run_process(command).value().status.ok());
    }

    std::expected<std::string, RenderFailure> render(FilterChain chain) {
        job.chain = std::move(chain);
        return render_offline(job, control);
    }
    std::vector<float> sound(FilterChain chain) {
        const auto name = render(std::move(chain));
        EXPECT_TRUE(name) << name.error().error.text;
        return values_of(read(job.folder / name.value_or("")));
    }
    // Of the last second, in decibels.
    double level(Effect effect) {
        const auto samples = sound({{"a", true, std::move(effect)}});
        double sum = 0;
        for (float sample : std::span(samples).last(96'000)) sum += sample * sample;
        return 10 * std::log10(sum / 96'000 + 1e-20);
    }
    Plugin plugin(Own effect) const { return {own, cid_of(effect), "Свой"}; }

    OfflineRender job{.converter = ffmpeg::ffmpeg_path().value(),
                      .folder = home / "work",
                      .source = {.file = home / "в: 100%.wav", .mono = true, .length_ms = 3000},
                      .anchor = home / "call.wav",
                      .track = "mic"};
    ffmpeg::FfmpegControl control;
};

}  // namespace

TEST_F(Offline, BuiltInFiltersDoWhatTheySay) {
    record("aevalsrc=0.1*sin(2*PI*200*t):s=48000");  // peaks at −20 dB
    const double plain = level(Invert{});
    const struct {
        Effect effect;
        double least, most;
    } cases[] = {
        {Gain{6}, 5.9, 6.1},
        {Equaliser{.low = -12, .high = 12}, -12.5, -11.5},
        {Limiter{.threshold = -23}, -3.5, -2.5},
        {Limiter{.threshold = -40}, -20.5, -19.5},
        {Compressor{.ratio = 32, .threshold = -40}, -20, -15},
        {Expander{.ratio = 2, .threshold = -10, .rms = false}, -15, -8},
        {Gate{}, -0.1, 0.1},
        {Gate{-5, -10, 10000, 10000, 10000}, -1000, -60},
        {Gate{0, -96, 0, 0, 0}, -3, 0.1},
    };
    for (const auto& c : cases)
        EXPECT_THAT(level(c.effect) - plain, testing::AllOf(testing::Ge(c.least), testing::Le(c.most)))
            << &c - cases;
}

TEST_F(Offline, NoiseIsSuppressed) {
    record("anoisesrc=color=pink:amplitude=0.01:seed=1");
    EXPECT_LT(level(Noise{}), level(Invert{}) - 10);
    record("anoisesrc=color=white:amplitude=0.002:seed=1");
    EXPECT_LT(level(Noise{.speex = true}), level(Invert{}) - 10);
}

TEST_F(Offline, StepsFollowEachOtherOverAWindowOfTheSource) {
    record("aevalsrc=t/4:s=48000");
    write(home / "call.video-vst-c.state", state_with({0.25}));
    job.source.start_ms = 1000;
    job.source.length_ms = 500;
    std::vector<double> progress;
    job.on_progress = [&](double fraction) { progress.push_back(fraction); };

    const auto samples =
        sound({{"a", true, plugin(Own::late)}, {"b", true, Invert{}}, {"c", true, plugin(Own::plain)}});
    ASSERT_EQ(samples.size(), 48'000u);
    EXPECT_FLOAT_EQ(samples[0], -0.25f * 0.5f * 0.25f);
    EXPECT_FLOAT_EQ(samples[24'001], -1.25f / 4 * 0.5f * 0.25f);
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    EXPECT_EQ(progress.back(), 1);
    EXPECT_FALSE(fs::exists(job.folder / "trk-mic-1.f32"));
}

TEST_F(Offline, AWindowOfAFilmOfSlidesHasItsSound) {
    // The encoder holds the slides back to the end: their sound lies before them.
    job.source.file = home / "slides.mkv";
    job.source.start_ms = 11'000;
    job.source.length_ms = 1000;
    const base::ProcessOptions command{
        .program = job.converter,
        .arguments = {"-f", "lavfi", "-i", "testsrc2=s=64x48:d=30", "-f", "lavfi", "-i", "sine=d=30", "-vf",
                      "select='not(mod(n,125))'", "-fps_mode", "passthrough", "-c:v", "libx264",
                      job.source.file}};
    ASSERT_TRUE(base::run_process(command).value().status.ok());
    EXPECT_TRUE(
        std::ranges::any_of(sound({{"a", true, Invert{}}}), [](float sample) { return sample > 0.05f; }));
}

TEST_F(Offline, AWindowNearTheBeginningMayChangeItsForm) {
    std::string broadcast;
    for (const char* channels : {"2", "6"}) {
        const fs::path part = home / "part.ac3";
        const base::ProcessOptions command{
            .program = job.converter,
            .arguments = {"-y", "-f", "lavfi", "-i", "sine=r=48000:d=2", "-ac", channels, part}};
        ASSERT_TRUE(base::run_process(command).value().status.ok());
        broadcast += read(part);
    }
    write(job.source.file = home / "film.ac3", broadcast);
    job.source.start_ms = 1500;
    job.source.length_ms = 1000;
    job.source.mono = false;
    EXPECT_NEAR(sound({{"a", true, Invert{}}}).size(), 96'000, 5000);
}

TEST_F(Offline, AFailureNamesItsFilter) {
    record("sine=r=48000");
    auto blame = [&](FilterChain chain) {
        const RenderFailure failure = render(std::move(chain)).error();
        return fmt::format("{} {} {}", failure.filter_id, failure.plugin_crashed, failure.error.text);
    };
    EXPECT_EQ(blame({{"a", true, Invert{}}, {"b", true, plugin(Own::crashing)}}),
              "b true Плагин «Свой» упал при обработке звука.");
    write(home / "call.video-vst-c.state", "?");
    EXPECT_EQ(blame({{"c", true, plugin(Own::plain)}}),
              "c false Плагин «Свой» не сработал: Файл настроек плагина повреждён.");
    job.source.stream = 1;
    EXPECT_EQ(blame({{"d", true, Invert{}}}), "d false Фильтры звука не сработали. Подробности — в журнале.");

    job.source.stream = 0;
    job.on_progress = [&](double fraction) {
        if (fraction >= 0.5) control.cancel.set();
    };
    EXPECT_TRUE(render({{"a", true, Invert{}}, {"b", true, plugin(Own::hanging)}}).error().error.cancelled());
}
