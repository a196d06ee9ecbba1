#include "vst_host/editors.h"

#include <signal.h>

#include <cmath>

#include "base/channel.h"
#include "base/numbers.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/plugins.h"
#include "vst_host/classes.h"

// Real windows on the tests' display, worked with the real mouse.
namespace {

using namespace std::chrono_literals;
using namespace vst_host;
using base::Json;

std::string xdotool(std::vector<std::string> arguments) {
    const auto ran =
        base::run_process({.program = "xdotool", .arguments = std::move(arguments)}, {}, {.time = 60s});
    return std::string(base::trim(ran.value().output));
}

// The plug-in maps its own window over a connection of its own, in its own time.
bool shows_child(const std::string& window) {
    const char* script =
        R"(xwininfo -id $(xwininfo -children -id $0 | grep -oP '^ +\K0x\w+') | grep -q IsViewable)";
    return base::run_process({.program = "sh", .arguments = {"-c", script, window}}).value().status.ok();
}

class EditorWindows : public PluginHome {
protected:
    EditedFilter filter(const fs::path& plugin, std::string cid) {
        return {":defaults", "mic", "f1", plugin, std::move(cid), "Проба"};
    }

    // The next event's state, with its error.
    std::string next(std::chrono::milliseconds limit = 60s) {
        const Json event = events->receive_for(limit).value_or(Json{{"state", "nothing"}});
        return base::json_string(event, "state") + base::json_string(event, "error");
    }
    std::string last() {
        std::string state;
        while ((state = next()) == "saved") {
        }
        return state;
    }
    std::string window() {
        return xdotool({"search", "--sync", "--onlyvisible", "--classname", "korvel-plugin"});
    }

    // Of a loud tone, in decibels.
    double level_through(const EditedFilter& filter) {
        std::vector<float> tone(96'000);
        for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.1f * std::sin(static_cast<float>(i / 2) / 8);
        const auto ran =
            base::run_process(host_command({"stream", filter.path, filter.cid, state}), bytes_of(tone));
        const auto output = values_of(ran.value().output);
        return 20 * std::log10(*std::max_element(output.begin() + 48'000, output.end()) / 0.1);
    }

    const fs::path state = data / "video-defaults/defaults.video-vst-f1.state";
    std::shared_ptr<base::Channel<Json>> events = std::make_shared<base::Channel<Json>>();
    Editors editors{[events = events](std::string, Json event) { events->send(std::move(event)); }};
};

}  // namespace

TEST_F(EditorWindows, AKnobTurnedInARealEditorChangesTheSound) {
    ::unsetenv("KORVEL_PLUGIN_LIBRARY");
    for (const fs::path plugin : {"/usr/lib/vst/ZaMaximX2-vst.so", "/usr/lib/vst3/ZaMaximX2.vst3"}) {
        SCOPED_TRACE(plugin);
        const EditedFilter maximiser = filter(plugin, read_classes(plugin).value().at(0).cid);
        fs::remove(state);
        ASSERT_TRUE(editors.open(maximiser));
        ASSERT_EQ(next(), "open");
        const std::string id = window();
        EXPECT_EQ(xdotool({"getwindowname", id}), "Проба — Микрофон");
        EXPECT_THAT(xdotool({"getwindowgeometry", id}), testing::HasSubstr("561x107"));
        ASSERT_TRUE(eventually([&] { return shows_child(id); }));

        xdotool({"mousemove", "--window", id, "213", "68", "mousedown", "1", "mousemove_relative", "0", "100",
                 "mouseup", "1"});
        EXPECT_TRUE(eventually([&] { return level_through(maximiser) < -14; })) << "saved while it is open";
        xdotool({"windowactivate", "--sync", id, "key", "alt+F4"});
        EXPECT_EQ(last(), "closed");
        EXPECT_NEAR(level_through(maximiser), -15, 0.1);
    }
}

TEST_F(EditorWindows, SettingsKeptAsAChunkComeBack) {
    ::unsetenv("KORVEL_PLUGIN_LIBRARY");
    const fs::path plugin = lsp_library("limiter-stereo.so");
    const EditedFilter limiter = filter(plugin, read_classes(plugin).value().at(0).cid);
    write(state, state_with({0, 0.5}));  // its input gain
    const double level = level_through(limiter);
    ASSERT_GT(std::abs(level), 1);

    ASSERT_TRUE(editors.open(limiter));
    ASSERT_EQ(next(), "open");
    EXPECT_THAT(read(fmt::format("/proc/{}/cmdline", xdotool({"getwindowpid", window()}))),
                testing::AllOf(testing::HasSubstr("edit"), testing::Not(testing::HasSubstr("defaults"))))
        << "every account can read it, and the file is called like its recording";
    fs::remove(state);
    editors.close_all();
    EXPECT_EQ(last(), "closed");
    EXPECT_THAT(read(state), testing::StartsWith("KVV2\1"));
    EXPECT_NEAR(level_through(limiter), level, 0.1);
}

TEST_F(EditorWindows, OneFilterNeverHasTwo) {
    const EditedFilter plain = filter(own, cid_of(Own::plain));
    std::vector<base::Thread> users;
    for (int i = 0; i < 4; ++i)
        users.push_back(base::spawn("user", [&] { EXPECT_TRUE(editors.open(plain)); }).value());
    users.clear();
    EXPECT_EQ(base::running_children(), 1u);

    editors.close_all();
    ASSERT_TRUE(editors.open(plain));
    editors.close_all();
    for (const char* state : {"open", "saved", "closed", "open", "closed"}) EXPECT_EQ(next(), state);
}

TEST_F(EditorWindows, FailuresReachThePages) {
    ASSERT_TRUE(editors.open(filter(own, cid_of(Own::plain))));
    ASSERT_EQ(next(), "open");
    ::kill(base::parse_int<int>(xdotool({"getwindowpid", window()})).value(), SIGKILL);
    EXPECT_EQ(next(), "errorПлагин упал.");

    ASSERT_TRUE(editors.open(filter(own, cid_of(Own::late))));
    EXPECT_EQ(next(), "errorУ плагина нет своего окна.");

    EXPECT_EQ(editors.open(filter(own, "123")).error().text, kFilterNotFound);
    EXPECT_FALSE(editors.open(filter(install("elsewhere/x.so"), cid_of(Own::plain))));
}

TEST_F(EditorWindows, SettingsTooLargeToBeLoadedAreNotSaved) {
    ASSERT_TRUE(editors.open(filter(own, cid_of(Own::huge))));
    editors.close_all();
    ASSERT_EQ(next(), "open");
    // A sanitizer keeps gigabytes of books on these settings.
    EXPECT_EQ(next(300s), "errorНастройки плагина не сохранились: Файл настроек плагина слишком большой.");
    EXPECT_FALSE(fs::exists(state));
}
