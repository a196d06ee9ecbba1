#include "base/json.h"
#include "record_files/side_files.h"
#include "support/plugins.h"

namespace {

using namespace vst_host;
using base::Json;
using testing::ElementsAre;

std::vector<std::string> column(const Json& entries, const char* key) {
    std::vector<std::string> values;
    for (const Json& entry : entries) values.push_back(entry.at(key));
    return values;
}

class Plugins : public PluginHome {
protected:
    fs::path copy_real(const fs::path& from, const fs::path& name) {
        fs::create_directories((home / name).parent_path());
        fs::copy(from, home / name, fs::copy_options::recursive);
        return home / name;
    }
};

}  // namespace

TEST_F(Plugins, OnlyPathsInsideTheFoldersAreLoaded) {
    const fs::path outside = install("elsewhere/x.so");
    fs::create_symlink(outside, home / ".vst/out.so");
    fs::create_symlink(own, home / "in.so");
    fs::create_directories(home / ".vst3/A.VST3");
    fs::create_directories(home / ".vst3/B.vst");
    write(home / ".vst/file.vst", "");

    for (const char* name : {".vst/own.so", ".vst/out.so", ".vst3/A.VST3", ".vst3/B.vst"})
        EXPECT_EQ(resolve_plugin_path(home / name).value_or(""), home / name);
    EXPECT_EQ(resolve_plugin_path(home / "in.so").value_or(""), own);
    for (const fs::path& path :
         {outside, home / ".vst/../elsewhere/x.so", home / ".vst/file.vst", home / ".vst/gone.so",
          home / ".vst", install(".vst3/bare.so"), install(".vstx/x.so")})
        EXPECT_FALSE(resolve_plugin_path(path)) << path;
}

TEST_F(Plugins, TheListHoldsEachEffectOnceAndNamesWhatFailed) {
    fs::remove(own);
    copy_real("/usr/lib/vst3/ZamEQ2.vst3", ".vst3/a/b/c/d/Renamed.vst3");
    copy_real("/usr/lib/vst/ZamComp-vst.so", "lib/lxvst/Comp.vst/Comp.so");
    copy_real(lsp_library("lsp-plugins-vst2"), ".vst/support.so");
    fs::create_directory_symlink(home / "lib/lxvst", home / ".vst/again");
    install(".vst/crash.so");
    install(".vst/a/b/c/d/e/too-deep.so");
    // Described, so never loaded: it has no code.
    write(home / "lib/vst3/Told.vst3/Contents/Resources/moduleinfo.json", R"({
        "Factory Info": {"Vendor": "Maker",}, "Classes": [
        {"CID": "0123456789abcdef0123456789abcdef", "Category": "Audio Module Class", "Name": "a\",}", "Sub Categories": ["Fx", "Delay",],},
        {"CID": "1123456789abcdef0123456789abcdef", "Category": "Audio Module Class", "Sub Categories": "Fx| instrument "},
        {"CID": "2123456789abcdef0123456789abcdef", "Category": "Component Controller Class"},
        ],})");

    const Json list = vst_list(false);
    EXPECT_THAT(column(list["plugins"], "name"), ElementsAre("a\",}", "ZamEQ2", "ZamComp"));
    EXPECT_THAT(column(list["plugins"], "format"), ElementsAre("VST3", "VST3", "VST2"));
    EXPECT_EQ(list["plugins"][0], (Json{{"path", home / "lib/vst3/Told.vst3"},
                                        {"cid", "0123456789ABCDEF0123456789ABCDEF"},
                                        {"name", "a\",}"},
                                        {"vendor", "Maker"},
                                        {"sub", "Fx|Delay"},
                                        {"format", "VST3"}}));
    EXPECT_EQ(list["failed"], Json::array({{{"path", home / ".vst/crash.so"},
                                            {"name", "crash"},
                                            {"error", "Плагин упал."},
                                            {"format", "VST2"}}}));
    EXPECT_EQ(list["user_dir"], (home / ".vst3").native());
    EXPECT_EQ(list["dirs"].size(), 5u);
}

TEST_F(Plugins, AShellOffersItsEffects) {
    const Json plugins = vst_list(false)["plugins"];
    ASSERT_EQ(plugins.size(), 9u);
    EXPECT_EQ(plugins[1], (Json{{"path", own},
                                {"cid", cid_of(Own::late)},
                                {"name", "late"},
                                {"vendor", "Tests \uFFFD"},
                                {"sub", "Fx"},
                                {"format", "VST2"}}));
}

TEST_F(Plugins, NothingIsLoadedTwiceUnlessItChangedOrTheScanIsForced) {
    const fs::path cache = data / "vst3-plugins.json";
    const Json first = vst_list(false);
    // A loaded plug-in would answer with its classes again.
    auto plant_error = [&] {
        Json stored = Json::parse(read(cache));
        stored["items"][own.native()].update(
            {{"classes", Json::array()}, {"error", "Плагин не ответил вовремя."}});
        write(cache, stored.dump());
    };
    plant_error();
    const auto stamp = base::file_stamp(cache);
    EXPECT_THAT(column(vst_list(false)["failed"], "error"), ElementsAre("Плагин не ответил вовремя."));
    EXPECT_EQ(base::file_stamp(cache), stamp);
    EXPECT_EQ(vst_list(true), first);

    plant_error();
    fs::last_write_time(own, fs::last_write_time(own) - std::chrono::hours(1));
    EXPECT_EQ(vst_list(false), first);

    for (const char* broken :
         {R"({"v":1,"items":{"x":{"classes":[]}}})", R"({"v":1,"items":7})", "[", R"({"v":2})"}) {
        write(cache, broken);
        EXPECT_EQ(vst_list(false), first);
    }
    fs::remove(own);
    vst_list(false);
    EXPECT_EQ(read(cache), R"({"items":{},"v":1})");
}

TEST_F(Plugins, AScanThatTheProgramsEndCutsShortCondemnsNobody) {
    auto scan_while_ending = [] {
        base::kill_all_children();
        std::_Exit(static_cast<int>(vst_list(false)["failed"].size()));
    };
    EXPECT_EXIT(scan_while_ending(), testing::ExitedWithCode(1), "");
    EXPECT_EQ(vst_list(false)["failed"], Json::array());
}

TEST_F(Plugins, SettingsAreCopiedFromFilterToFilter) {
    const fs::path from = data / "video-defaults/defaults.video-vst-a1.state";
    EXPECT_EQ(vst_state_copy(":defaults", "a1", ":defaults", "b2"), false);
    write(from, "settings");
    EXPECT_EQ(vst_state_copy(":defaults", "a1", ":defaults", "a1"), false);
    EXPECT_EQ(vst_state_copy(":defaults", "a1", ":defaults", "b2"), true);
    EXPECT_EQ(read(data / "video-defaults/defaults.video-vst-b2.state"), "settings");
    EXPECT_EQ(vst_state_copy(":defaults", "a1", ":defaults", "../x").error().text, kFilterNotFound);
    EXPECT_FALSE(vst_state_copy(":defaults", "a1", "/no/such/record.wav", "a1"));
}
