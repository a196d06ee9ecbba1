#include "hotkeys/hotkeys.h"

#include "base/process.h"
#include "config/config.h"
#include "support/temp_home.h"

using hotkeys::Action;

TEST(ShortcutParser, ReadsBrowserNamesAndOlderSettings) {
    using namespace platform;
    struct Case {
        const char* text;
        uint32_t modifiers;
        const char* key;  // "" when it isn't understood
    };
    for (const Case& c : std::initializer_list<Case>{
             {"ctrl+shift+space", kControl | kShift, "Space"},
             {" Super + KeyD ", kSuper, "KeyD"},
             {"cmd+alt+f24", kSuper | kAlt, "F24"},
             {"Digit1", 0, "Digit1"},
             {"numpad5", 0, "Numpad5"},
             {"ctrl+pageup", kControl, "PageUp"},
             {"ctrl+[", kControl, "BracketLeft"},
             {"F25", 0, ""},
             {"ctrl", 0, ""},
             {"ctrl++a", 0, ""},
             {"a+ctrl", 0, ""},
             {"ctrl+ы", 0, ""},
             {"", 0, ""},
         }) {
        auto shortcut = hotkeys::parse_shortcut(c.text);
        if (!*c.key)
            EXPECT_FALSE(shortcut) << c.text;
        else
            EXPECT_TRUE(shortcut && *shortcut == (Shortcut{c.modifiers, c.key})) << c.text;
    }
}

class HotkeysTest : public TempHome {
protected:
    HotkeysTest()
        : state({.release_all = [this] { held.clear(); },
                 .hold = [this](const platform::Shortcut& shortcut, const std::string&) -> base::Result<> {
                     if (shortcut.key == "F9") return base::fail_as(base::ErrorKind::busy, "занято");
                     if (shortcut.key == "F21") return base::fail("нет клавиши F21");
                     held.push_back(shortcut.key);
                     return {};
                 }}) {}

    void settings(const char* json) { write(data / "config.json", json); }

    std::vector<std::string> held;
    hotkeys::HotkeyState state;
};

TEST_F(HotkeysTest, HoldsWhatTheSettingsAskAndTellsWhatFailed) {
    struct Case {
        const char* settings;  // beside a finished wizard
        std::vector<std::string> held;
        hotkeys::ActionTexts failures;
    };
    for (const Case& c : std::initializer_list<Case>{
             {R"("dictation": {"enabled": true})", {"Space"}, {}},
             {R"("dictation": {"enabled": true, "hotkey": "NONE"})", {}, {}},
             {R"("dictation": {"enabled": false}, "hotkeys": {"capture": "F13", "rec_stop": "F21"})",
              {"F13"},
              {{"rec_stop", "«F21» не сработает: нет клавиши F21"}}},
             {R"("hotkeys": {"capture": "shift+KeyA", "rec_stop": "Shift+F5"})",
              {"F5"},
              {{"capture", "«shift+KeyA» не годится: нужен Ctrl, Alt или Super либо клавиша F-ряда"}}},
             {R"("hotkeys": {"capture": "ctrl+F2", "rec_stop": "control+f2+", "rec_pause": "Ctrl+f2"})",
              {"F2"},
              {{"rec_pause", "«Ctrl+f2» уже стоит на «Захват видео»"},
               {"rec_stop", "«control+f2+» не годится: нужен Ctrl, Alt или Super либо клавиша F-ряда"}}},
             {R"("hotkeys": {"rec_pause": "Fn", "rec_stop": "ctrl+F9", "capture": "ctrl+ё"})",
              {},
              {{"rec_pause", "Fn назначается только диктовке"},
               {"rec_stop", "«ctrl+F9» занята другой программой (занято)"},
               {"capture", "непонятная комбинация «ctrl+ё» (нет клавиши ё)"}}},
         }) {
        settings(fmt::format(R"({{"onboarding": {{"completed": true}}, {}}})", c.settings).c_str());
        EXPECT_EQ(state.register_all(), c.failures) << c.settings;
        EXPECT_EQ(state.failures(), c.failures) << c.settings;
        EXPECT_EQ(held, c.held) << c.settings;
    }
    settings(R"({"onboarding": {"completed": false}, "hotkeys": {"capture": "F13"}})");
    state.register_all();
    EXPECT_TRUE(held.empty()) << "keys wait for the wizard";
}

TEST_F(HotkeysTest, KeysReachTheirActions) {
    settings(
        R"({"onboarding": {"completed": true}, "dictation": {"enabled": true}, "hotkeys": {"rec_stop": "F13"}})");
    std::vector<std::pair<Action, bool>> done;
    state.set_handler([&](Action action, bool pressed, int) { done.emplace_back(action, pressed); });
    state.register_all();
    platform::Shortcut dictate{platform::kControl | platform::kShift, "Space"}, stop{0, "F13"};
    for (const auto& key : {dictate, stop, platform::Shortcut{0, "F14"}})
        for (bool pressed : {true, false}) state.on_shortcut(key, pressed);
    state.release_all();
    EXPECT_TRUE(held.empty());
    state.on_shortcut(stop, true);
    EXPECT_EQ(done, (std::vector<std::pair<Action, bool>>{
                        {Action::dictate, true}, {Action::dictate, false}, {Action::rec_stop, true}}));
}

TEST_F(HotkeysTest, TheDefaultAvoidsKeysThatSwitchTheLayoutOfAWaylandSession) {
    using namespace platform;
    ::setenv("WAYLAND_DISPLAY", "none", 1);
    const base::ScopeGuard back_to_x11([] { ::unsetenv("WAYLAND_DISPLAY"); });
    auto switch_by = [](const std::string& option) {
        ASSERT_TRUE(base::run_process(
            {.program = "setxkbmap", .arguments = {"us,ru", "-option", "", "-option", option}}));
    };
    switch_by("grp:ctrl_shift_toggle");
    EXPECT_EQ(hotkeys::default_map()["dictate"], "ctrl+alt+space");
    EXPECT_FALSE(switch_the_layout(kControl | kAlt));
    switch_by("grp:alt_shift_toggle");
    EXPECT_EQ(hotkeys::default_map()["dictate"], "ctrl+shift+space");
    EXPECT_TRUE(switch_the_layout(kAlt | kShift));
}

TEST_F(HotkeysTest, StoresCombinations) {
    EXPECT_EQ(hotkeys::store("Dictate", "F5").error().text, "неизвестная горячая клавиша: Dictate");
    ASSERT_TRUE(hotkeys::store("dictate", " none "));
    ASSERT_TRUE(hotkeys::store("rec_stop", "ctrl+F4"));
    auto map = hotkeys::current_map(config::load());
    EXPECT_EQ(map["dictate"], "");
    EXPECT_EQ(map["rec_stop"], "ctrl+F4");
    ASSERT_TRUE(hotkeys::store("dictate", ""));
    EXPECT_EQ(hotkeys::current_map(config::load())["dictate"], hotkeys::default_map()["dictate"]);
}
