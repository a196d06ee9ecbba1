#include <unistd.h>

#include <cmath>

#include "base/text.h"
#include "support/plugins.h"
#include "vst_host/classes.h"

// The child, through its command line: with Debian's plug-ins, and with our own for what those don't do.
namespace {

using namespace std::chrono_literals;
using namespace vst_host;
using testing::HasSubstr;
using Samples = std::vector<float>;

const fs::path kMaximiser2 = "/usr/lib/vst/ZaMaximX2-vst.so", kMaximiser3 = "/usr/lib/vst3/ZaMaximX2.vst3";

// Quiet, and never the same twice, so that a shift shows.
Samples noise(size_t frames) {
    Samples samples(2 * frames);
    uint32_t seed = 1;
    for (float& sample : samples)
        sample = (static_cast<float>((seed = seed * 1664525 + 1013904223) >> 16) - 32768) / 655360;
    return samples;
}

Samples times(Samples samples, float gain) {
    for (float& sample : samples) sample *= gain;
    return samples;
}

// Over the second half, when a plug-in has settled.
float difference(const Samples& a, const Samples& b) {
    float most = a.size() == b.size() ? 0 : INFINITY;
    for (size_t i = a.size() / 2; i < std::min(a.size(), b.size()); ++i)
        most = std::max(most, std::abs(a[i] - b[i]));
    return most;
}

std::string first_cid(const fs::path& plugin) {
    return read_classes(plugin).value().at(0).cid;
}

class Host : public PluginHome {
protected:
    Host() { ::unsetenv("KORVEL_PLUGIN_LIBRARY"); }  // so that the child loads Debian's, too

    base::Result<HostJobResult> render(const fs::path& plugin, const std::string& cid, std::string_view input,
                                       HostJob job = {.time_limit = 120s}) {
        write(home / "in", input);
        job.arguments = {"render", plugin, cid, state, home / "in", home / "out"};
        return run_host_job(job);
    }
    Samples rendered(const fs::path& plugin, const std::string& cid, const Samples& input) {
        auto result = render(plugin, cid, bytes_of(input)).value();
        EXPECT_TRUE(result.done && result.status.ok())
            << plugin << result.error.value_or(result.status.text());
        return values_of(read(home / "out"));
    }
    std::string streamed(const fs::path& plugin, const std::string& cid, std::string_view input) {
        auto result = base::run_process(host_command({"stream", plugin, cid, state}), input).value();
        EXPECT_TRUE(result.status.ok()) << result.errors;
        return result.output;
    }

    const fs::path state = home / "filter.state";
};

}  // namespace

TEST_F(Host, RealPluginsComeOutInStepWithWhatWentIn) {
    const Samples input = noise(30'000);
    for (const fs::path& plugin : {kMaximiser2, kMaximiser3, lsp_library("limiter-stereo.so")}) {
        const std::string cid = first_cid(plugin);
        const Samples output = rendered(plugin, cid, input);
        EXPECT_LT(difference(output, input), 1e-3) << plugin;
        EXPECT_LT(difference(values_of(streamed(plugin, cid, bytes_of(input))), input), 1e-3) << plugin;
    }
}

TEST_F(Host, MonoPluginsGetTheMixAndSideChainsSilence) {
    const Samples input = noise(10'000);
    Samples mix = input;
    for (size_t i = 0; i < mix.size(); i += 2) mix[i] = mix[i + 1] = (input[i] + input[i + 1]) / 2;
    for (const char* pattern : {"/usr/lib/vst/{}-vst.so", "/usr/lib/vst3/{}.vst3"}) {
        const fs::path mono = fmt::format(fmt::runtime(pattern), "ZamGEQ31"),
                       keyed = fmt::format(fmt::runtime(pattern), "ZamCompX2");
        EXPECT_LT(difference(rendered(mono, first_cid(mono), input), mix), 1e-3) << mono;
        EXPECT_LT(difference(rendered(keyed, first_cid(keyed), input), input), 1e-3) << keyed;
    }
}

TEST_F(Host, OutputIsExactlyAsLongAsTheInput) {
    const Samples input = noise(1'000'000);
    for (Own effect : {Own::plain, Own::late}) {
        EXPECT_TRUE(render(own, cid_of(effect), bytes_of(input) + "odd").value().done);
        EXPECT_TRUE(read(home / "out") == bytes_of(times(input, 0.5)));
        // Shorter than the delay, and with a broken frame.
        EXPECT_EQ(streamed(own, cid_of(effect), bytes_of<float>({0.5, 1, 1})), bytes_of<float>({0.25, 0.5}));
        EXPECT_EQ(rendered(own, cid_of(effect), {}), Samples{});
    }
}

TEST_F(Host, WhatAPluginPrintsReadsOrMiscalculatesStaysOutOfTheSound) {
    const Samples input = noise(5000);
    EXPECT_EQ(streamed(own, cid_of(Own::chatty), bytes_of(input)), bytes_of(times(input, 0.5)));
    EXPECT_FALSE(render(own, cid_of(Own::chatty), bytes_of(input)).value().classes);
    EXPECT_EQ(rendered(own, cid_of(Own::nan), {1, -1}), (Samples{0.5, 0}));
    EXPECT_EQ(rendered(own, cid_of(Own::wide), input), times(input, 0.5));
}

TEST_F(Host, AStreamWhoseReaderLeavesEndsQuietly) {
    auto command = host_command({"stream", own, cid_of(Own::plain), "-"});
    command.input = command.output = base::Stream::pipe;
    auto host = base::Process::start(command).value();
    base::Process::start({.program = "true", .input_from = &host}).value().wait();
    (void)host.write(bytes_of(noise(100'000)));
    EXPECT_EQ(host.wait().text(), "exit status: 0");
}

TEST_F(Host, SettingsAreApplied) {
    write(state, state_with({7}));  // held in range
    EXPECT_EQ(rendered(own, cid_of(Own::plain), {0.25, 0.5}), (Samples{0.25, 0.5}));
}

TEST_F(Host, AFullDiskEndsARendering) {
    fs::remove(home / "out");
    fs::create_symlink("/dev/full", home / "out");
    const auto result = render(own, cid_of(Own::plain), bytes_of(noise(1'000'000))).value();
    fs::remove(home / "out");
    EXPECT_TRUE(result.error.value_or("").starts_with("Звук после плагина не пишется: "));
    EXPECT_FALSE(result.done);
}

TEST_F(Host, RefusalsAreSentences) {
    const std::string plain = cid_of(Own::plain), maximiser = first_cid(kMaximiser3);
    for (const char* name : {".vst/text.so", ".vst3/text.vst3"}) write(home / name, "no code");
    const struct {
        fs::path plugin;
        std::string cid, state, error;
    } cases[] = {
        {own, plain, state_with({1, 1}) + "x", "Файл настроек плагина повреждён."},
        {own, plain, "KVV2\2" + bytes_of<uint32_t>({0, 0x40000000}), "Файл настроек плагина повреждён."},
        {own, plain, "KVV3" + bytes_of<uint32_t>({0, 0}), "Файл настроек плагина повреждён."},
        {kMaximiser3, maximiser, "KVV3" + bytes_of<uint32_t>({0xFFFFFFFF, 1}),
         "Сохранённые настройки плагина повреждены."},
        {own, maximiser, "", "Плагин не найден — выберите его заново."},
        {own, cid_of(Own{99}), "", "Набор плагинов не отдал выбранный плагин — выберите его заново."},
        {kMaximiser2, plain, "", "Плагин не создал выбранный класс — выберите его заново."},
        {kMaximiser3, "12", "", "Неверный номер класса плагина."},
        {kMaximiser3, plain, "",
         "Плагин не создал свой класс — возможно, нет лицензии или он требует другую программу."},
        {home / ".vst/text.so", plain, "",
         "Плагин не загрузился: нет версии для этого компьютера или он повреждён."},
        {home / ".vst3/text.vst3", plain, "", "Это не бандл плагина VST3."},
        {install("Downloads/own.so"), plain, "", "Плагин не найден в папке плагинов — выберите его заново."},
    };
    for (const auto& c : cases) {
        write(state, c.state);
        const auto result = render(c.plugin, c.cid, "").value();
        EXPECT_EQ(result.error, c.error);
        EXPECT_EQ(result.status.code, 2);
        EXPECT_FALSE(result.done);
    }
}

TEST_F(Host, ACrashAFloodAndAHangEndTheJob) {
    const std::string input = bytes_of(noise(100'000));
    const auto crashed = render(own, cid_of(Own::crashing), input).value();
    EXPECT_FALSE(crashed.done || crashed.error);
    EXPECT_EQ(crash_text(crashed.status), "Плагин упал.");

    for (Own effect : {Own::flooding, Own::hanging}) {
        const auto late = render(own, cid_of(effect), input, {.time_limit = 1s}).value();
        EXPECT_EQ(late.error, "Плагин не ответил вовремя.");
        EXPECT_FALSE(late.done);
    }
    EXPECT_EQ(read_classes(install(".vst/hang.so"), 1s).error().text, "Плагин не ответил вовремя.");

    EXPECT_TRUE(render(install(".vst/cling.so"), cid_of(Own::plain), input, {.time_limit = 1h}).value().done);

    fs::remove(home / "out");
    const base::CancelFlag cancel;
    auto canceller = base::spawn("canceller", [&](const base::CancelFlag& stop) {
        while (!fs::exists(home / "out") && !stop.wait_for(10ms)) {
        }
        cancel.set();
    });
    EXPECT_TRUE(
        render(own, cid_of(Own::flooding), input, {.time_limit = 1h, .cancel = cancel}).error().cancelled());
}
