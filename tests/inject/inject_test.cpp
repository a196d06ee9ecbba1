#include "inject/inject.h"

#include <signal.h>

#include "base/files.h"
#include "base/hash.h"
#include "platform/desktop_session.h"
#include "platform/shortcuts.h"
#include "platform/typing.h"

// After the test library, whose names its macros would break.
#include <X11/XKBlib.h>

namespace {

using Desktop = DesktopSession;
constexpr int kLong = 120'000;

// More different letters than a keyboard has spare keys, in both alphabets.
const std::string kText =
    "Съешь же ещё этих мягких французских булок, да выпей чаю! «Ёжик» — это №1: \"Анна\", класс, 100 %.\n"
    "ШИРОКАЯ ЭЛЕКТРИФИКАЦИЯ ЮЖНЫХ ГУБЕРНИЙ даст толчок… The quick brown fox JUMPS over a lazy dog's "
    "WIZARD.\n";

// As the program does it: beside the running main loop.
template <class F>
auto off_main(F work) {
    auto worker = base::Worker<decltype(work())>::start("inject", work);
    EXPECT_TRUE(Desktop::wait([&] { return worker->ended(); }, kLong));
    return *worker->take();
}

// Another program with the focus whose text we can read.
class Field {
public:
    explicit Field(const std::string& kind)
        : kind_(kind), folder_(*base::user_temp_dir() / base::random_hex(4)) {
        Desktop::get();
        std::filesystem::create_directory(folder_);
        program_.push_back(base::Process::start(options()).value());
        bool ready = Desktop::wait(
            [&] {
                auto front = off_main(inject::front_target);
                if (!read() || !front) return false;
                target = *front;
                // A busy manager still names the last field's window, whose number this program may have.
                return target.pid == program_[0].id() && platform::native::XServer().is_shown(target.window);
            },
            kLong);
        EXPECT_TRUE(ready) << kind;
    }
    ~Field() {
        program_.clear();
        std::error_code busy;
        std::filesystem::remove_all(folder_, busy);
    }

    void activate() const { Desktop::act("windowactivate --sync " + std::to_string(target.window)); }

    std::string insert(const std::string& text) {
        auto inserted = off_main([&] { return inject::insert_text(text, target); });
        return inserted ? "" : inserted.error().text;
    }
    void dictate(const std::string& text) {
        EXPECT_TRUE(off_main([&] { return inject::insert_dictation(text, target); }));
    }
    void expect_whole(const std::string& text) {
        seen_ = 0;
        expect(text);
    }
    // All that has come since the last look.
    void expect(const std::string& text) {
        auto news = [&] { return read().value_or("").erase(0, seen_); };
        Desktop::wait([&] { return news() == text; }, kLong);
        std::string got = news();
        EXPECT_EQ(got, text);
        seen_ += got.size();
    }

    void go_on() { EXPECT_TRUE(base::write_atomic(file() += ".go", "")); }

    inject::Target target;

private:
    static constexpr const char* kPage =
        R"(data:text/html,<textarea id=field autofocus style="position:fixed;width:95%;height:90%"></textarea><script>
        let told;
        setInterval(() => {
          if (!document.hasFocus() || document.activeElement !== field || told === field.value) return;
          console.log('FIELD' + '=' + encodeURIComponent(told = field.value) + ';');
        }, 50)</script>)";

    base::ProcessOptions options() const {
        if (kind_ != "xterm" && kind_ != "shell" && kind_ != "chromium")
            return {.program = "/usr/bin/python3",
                    .arguments = {KORVEL_SOURCE "/tests/support/text_field.py", file(), kind_},
                    .variables = {{"NO_AT_BRIDGE", "0"}}};
        base::ProcessOptions made{.program = "xterm",
                                  .arguments = {"-e", "sh", "-c", "stty -icanon; cat >" + file().native()}};
        made.variables = {{"LC_ALL", "C.UTF-8"}};
        if (kind_ == "shell")  // tells a pasted text from a typed one, as shells do
            made.arguments = {"-e", "sh", "-c",
                              "printf '\\033[?2004h'; stty -icanon; cat >" + file().native()};
        if (kind_ != "chromium") return made;
        made.program = "chromium";
        made.arguments = {"--no-sandbox",
                          "--disable-gpu",
                          "--no-first-run",
                          "--password-store=basic",
                          "--enable-logging=stderr",
                          "--user-data-dir=" + (folder_ / "profile").native(),
                          std::string("--app=") + kPage};
        made.errors_file = file();
        return made;
    }

    std::optional<std::string> read() const {
        auto text = base::read_file(file());
        if (!text) return std::nullopt;
        if (kind_ != "chromium") return *text;
        size_t start = text->rfind("\"FIELD="), end = text->find(';', start);
        if (end == std::string::npos) return std::nullopt;
        return base::percent_decode(text->substr(start + 7, end - start - 7));
    }
    std::filesystem::path file() const { return folder_ / "text"; }

    std::string kind_;
    std::filesystem::path folder_;
    std::vector<base::Process> program_;
    size_t seen_ = 0;
};

// The user copies something in another program.
base::Process copy(const std::string& content, const std::string& type = "UTF8_STRING") {
    Desktop::get();
    EXPECT_TRUE(off_main([] { return platform::write_clipboard(""); }));
    auto owner = base::Process::start({.program = "xclip",
                                       .arguments = {"-quiet", "-selection", "clipboard", "-t", type},
                                       .input = base::Stream::pipe});
    EXPECT_TRUE(owner->write(content));
    owner->close_input();
    EXPECT_TRUE(Desktop::wait([] { return !platform::clipboard_is_ours(); }, kLong));
    return std::move(*owner);
}

std::string clipboard(const std::string& type = "UTF8_STRING") {
    return Desktop::run("xclip", "-o -selection clipboard -t " + type);
}

class Inject : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, Inject, testing::Values("xterm", "gtk", "chromium"),
                         [](const auto& one) { return one.param; });

TEST_P(Inject, TheTextArrivesExactlyInEveryLayout) {
    Field field(GetParam());
    EXPECT_EQ(field.target.terminal, GetParam() == std::string("xterm"));
    for (std::string layout : {"us", "ru", "us,ru"}) {
        Desktop::run("setxkbmap", "-layout " + layout);
        for (std::string type : {"UTF8_STRING", "image/png"}) {  // pasted, typed
            SCOPED_TRACE(layout + " " + type);
            auto owner = copy("прежнее", type);
            Desktop::act("key 66");  // Caps Lock
            const std::string text = type == "image/png" ? base::replace_all(kText, "\n", " ") : kText;
            EXPECT_EQ(field.insert(text), "");
            Desktop::act("key 66");
            field.expect(text);
            EXPECT_EQ(clipboard(type), "прежнее");
        }
    }
    Desktop::run("setxkbmap", "us");
}

TEST_P(Inject, TheDictationKeyStaysDownAndItsModifiersMakeNoCommands) {
    Field field(GetParam());
    std::vector<bool> reports;
    platform::set_shortcut_handler([&](const auto&, bool pressed, int) { reports.push_back(pressed); });
    struct Case {
        const char *key, *code, *type;
    };
    for (auto [key, code, type] :
         {Case{"Space", "65", "image/png"}, {"Enter", "36", "image/png"}, {"KeyV", "55", "STRING"}}) {
        SCOPED_TRACE(key);
        auto owner = copy("прежнее", type);
        reports.clear();
        ASSERT_TRUE(platform::register_shortcut({platform::kControl | platform::kShift, key}));
        Desktop::act(std::string("keydown 37 keydown 50 keydown ") + code);
        EXPECT_TRUE(Desktop::wait([&] { return !reports.empty(); }, kLong));
        EXPECT_EQ(field.insert("раз два three v"), "");
        field.expect("раз два three v");
        Desktop::pause(800);  // a key that repeats would have begun by now
        EXPECT_EQ(reports, std::vector{true});
        Desktop::act(std::string("keyup 37 keyup 50 keyup ") + code);
        EXPECT_TRUE(Desktop::wait([&] { return reports.size() == 2; }, kLong));
        field.expect("");
        platform::unregister_all_shortcuts();
    }
    platform::set_shortcut_handler({});
}

TEST(InjectOurs, NothingIsTypedIntoOurOwnWindow) {
    Desktop::get();
    GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL), *entry = gtk_entry_new();
    gtk_container_add(GTK_CONTAINER(window), entry);
    gtk_widget_show_all(window);
    int pastes = 0;
    g_signal_connect(entry, "paste-clipboard", G_CALLBACK(+[](GtkEntry*, int* count) { ++*count; }), &pastes);
    auto owner = copy("прежнее", "image/png");
    inject::Target ours;
    ASSERT_TRUE(Desktop::wait(
        [&] {
            auto front = off_main(inject::front_target);
            if (front) ours = *front;
            return ours.pid == getpid();
        },
        kLong));
    EXPECT_TRUE(off_main([&] { return inject::insert_text("раз два", ours); }));
    EXPECT_EQ(std::string(gtk_entry_get_text(GTK_ENTRY(entry))), "раз два");
    EXPECT_EQ(pastes, 1);
    EXPECT_EQ(clipboard("image/png"), "прежнее");
    gtk_widget_destroy(window);
}

TEST(InjectDictation, EachIsInsertedAsItIsAndSetOffByASpace) {
    for (const char* kind : {"shy", "chromium"}) {  // only the first one tells what stands before its cursor
        Field field(kind);
        for (const char* text : {"Встреча с", "Анной.", "5 тыс.", ", потом", "?\n", "Да."})
            field.dictate(text);
        Desktop::act("key Return");
        field.dictate("Раз.");
        Desktop::act("key space");
        field.dictate("Два.");
        Desktop::act("key 3");
        field.dictate("Три");
        field.expect("Встреча с Анной. 5 тыс., потом?\nДа.\nРаз. Два.3 Три");
    }
}

TEST(InjectDictation, OneThatIsStillBeingTypedIsWaitedFor) {
    Field field("slow");
    auto owner = copy("прежнее", "image/png");  // or it would be pasted
    for (const char* text : {"Раз.", "Два", ", три."}) field.dictate(text);
    field.expect("Раз. Два, три.");
}

TEST(InjectDictation, AnotherWindowInBetweenOrAnotherLayoutTakesNoSpaceAway) {
    Desktop::run("setxkbmap", "-layout us,ru -option grp:caps_toggle");
    Field letter("gtk"), notes("gtk");
    auto dictate = [](Field& field, const std::string& text) {
        field.activate();
        field.dictate(text);
    };
    dictate(letter, "Раз.");
    dictate(notes, "Заметка.");
    Desktop::act("key Return");
    dictate(letter, "Два.");
    for (const char* key : {"ctrl+s", "Escape"}) Desktop::act(std::string("key ") + key);
    Desktop::act("key Caps_Lock");
    dictate(letter, "Три.");
    letter.expect("Раз. Два. Три.");
    dictate(notes, "Другая.");
    notes.expect("Заметка.\nДругая.");
    Desktop::run("setxkbmap", "-layout us -option");
}

TEST(InjectDictation, AClickTakesNoSpaceAwayWhereTheCursorIsKnown) {
    auto click = [](const Field& field, const char* place = " 300 150") {
        Desktop::act("mousemove --window " + std::to_string(field.target.window) + place + " click 1");
    };
    Field letter("gtk");
    letter.dictate("\"Раз\"");
    click(letter);  // behind the text
    letter.dictate("Два три.");
    Desktop::act("key ctrl+Left key shift+End");  // the next text takes this word's place
    letter.dictate("Четыре.");
    letter.expect("\"Раз\" Два Четыре.");

    // A page tells nothing: who comes back to it by a click goes on, who clicks again is somewhere else.
    Field page("chromium");
    page.dictate("Раз.");
    letter.activate();
    click(page);
    page.dictate("Два.");
    click(page, " 300 250");  // elsewhere, or two quick ones would select a word
    page.dictate("Три.");
    click(page, " 300 200");
    page.dictate(" Четыре.");  // live text goes on
    page.expect("Раз. Два.Три. Четыре.");

    Field terminal("xterm");
    terminal.dictate("Раз.");
    click(terminal, " 8 8 click 1");  // selects the word, which stays
    terminal.dictate("Два.");
    terminal.expect("Раз. Два.");
}

TEST(InjectDictation, AWordProcessorBeginsTheLastLineToo) {
    Field letter("writer");
    for (const char* text : {"Раз.\n", "\n", "Два."}) letter.dictate(text);
    letter.expect("Раз.\n\nДва.");
}

TEST(InjectDictation, LiveTextGoesOnWhereTheUserHasBegunALine) {
    for (const char* kind : {"gtk", "chromium"}) {  // only the first one tells what stands before its cursor
        Field letter(kind);
        letter.dictate("C++");
        letter.dictate(" и C.");
        Desktop::act("key Return");
        letter.dictate(" Два.");
        Desktop::act("key space");
        letter.dictate(" Три.");
        letter.expect("C++ и C.\nДва. Три.");
    }
}

TEST(InjectDictation, StickyKeysStayOnAndTakeNoSpaceAway) {
    Field letter("gtk"), terminal("xterm");
    Display* display = XOpenDisplay(nullptr);
    auto turn = [&](unsigned controls) {
        XkbChangeEnabledControls(display, XkbUseCoreKbd, XkbStickyKeysMask, controls);
        XSync(display, False);
    };
    turn(XkbStickyKeysMask);
    ASSERT_TRUE(platform::register_shortcut({platform::kControl | platform::kShift, "Space"}));
    for (Field* field : {&terminal, &letter}) {  // typed, pasted
        field->activate();
        field->dictate("The First.");
        for (const char* key : {"37", "50", "65", "50"}) Desktop::act(std::string("key ") + key);
        field->dictate("Two.");
        for (const char* key : {"50", "10"}) Desktop::act(std::string("key ") + key);
        field->expect("The First. Two.!");
    }
    platform::unregister_all_shortcuts();
    turn(0);
    XCloseDisplay(display);
}

TEST(InjectDictation, ArrivesWhereTheKeyboardPassesOverShortAndRepeatedPresses) {
    Field letter("gtk"), terminal("xterm");
    constexpr unsigned kFilters = XkbSlowKeysMask | XkbBounceKeysMask;
    Display* display = XOpenDisplay(nullptr);
    XkbChangeEnabledControls(display, XkbUseCoreKbd, kFilters, kFilters);
    XSync(display, False);
    for (Field* field : {&terminal, &letter}) {  // typed, pasted
        field->activate();
        field->dictate("Class, касса.");
        field->expect("Class, касса.");
    }
    XkbDescPtr keyboard = XkbGetMap(display, XkbAllClientInfoMask, XkbUseCoreKbd);
    XkbGetControls(display, XkbControlsEnabledMask, keyboard);
    EXPECT_EQ(keyboard->ctrls->enabled_ctrls & kFilters, kFilters);
    XkbFreeKeyboard(keyboard, XkbAllComponentsMask, True);
    XkbChangeEnabledControls(display, XkbUseCoreKbd, kFilters, 0);
    XCloseDisplay(display);
}

TEST(InjectDictation, CorrectionsTakeNoSpaceAway) {
    for (const char* kind : {"gtk", "chromium"}) {
        Field letter(kind);
        letter.dictate("Раз.");
        Desktop::act("key BackSpace");
        letter.dictate("Два.");
        Desktop::act("key Return key BackSpace");
        letter.dictate("Ещё.");
        letter.expect_whole("Раз Два. Ещё.");
        Desktop::act("key ctrl+a");
        letter.dictate("Три.");
        letter.expect_whole("Три.");
    }
}

TEST(InjectTrouble, ASlowProgramStillGetsTheTextAndNotWhatWasCopiedBefore) {
    Field field("gtk");
    auto owner = copy("прежнее");
    ASSERT_GT(field.target.pid, 0);  // 0 would stop the tests themselves
    ::kill(field.target.pid, SIGSTOP);
    platform::post_after(1500, [pid = field.target.pid] { ::kill(pid, SIGCONT); });
    EXPECT_EQ(field.insert("новое"), "");
    field.expect("новое");
    EXPECT_EQ(clipboard(), "прежнее");
}

TEST(InjectTrouble, AProgramThatAsksAgainAfterAWhileStillGetsTheText) {
    Field field("busy");
    auto owner = copy("прежнее");
    auto inserting = base::Worker<bool>::start(
        "inject", [&] { return inject::insert_text("новое", field.target).has_value(); });
    EXPECT_TRUE(Desktop::wait([] { return !platform::clipboard_readers().empty(); }, kLong));
    // So managers of the clipboard keep neither the dictated text nor a password that was copied before.
    EXPECT_EQ(clipboard("x-kde-passwordManagerHint"), "secret");
    Desktop::pause(1500);  // too early for what was copied before
    field.go_on();
    field.expect("новое");
    EXPECT_TRUE(Desktop::wait([&] { return inserting->ended(); }, kLong));
    EXPECT_EQ(clipboard(), "прежнее");
    EXPECT_EQ(clipboard("x-kde-passwordManagerHint"), "secret");
}

TEST(InjectTrouble, AnEditorWithAnotherMeaningForThePastingKeysGetsTheTextTyped) {
    Field field("emacs");
    EXPECT_EQ(field.insert("новое\nслово"), "");
    field.expect("новое\nслово");
}

TEST(InjectTrouble, ALineBreakNeitherRunsACommandNorSendsHalfAMessage) {
    auto owner = copy("прежнее", "image/png");
    Field shell("shell");
    gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_PRIMARY), "выделенное", -1);
    EXPECT_EQ(shell.insert("раз\nдва"), "");
    shell.expect("\033[200~раз\nдва\033[201~");
    EXPECT_EQ(Desktop::run("xclip", "-o -selection primary"), "выделенное");
    Field chat("chat");
    EXPECT_EQ(chat.insert("раз\nдва"), "");
    chat.expect("раз\nдва");
    EXPECT_EQ(clipboard("image/png"), "прежнее");
}

TEST(InjectTrouble, ACopiedTextKeepsItsFormats) {
    Field field("gtk");
    auto owner = copy("<b>прежнее</b>", "text/html");
    EXPECT_EQ(field.insert("новое"), "");
    field.expect("новое");
    EXPECT_EQ(clipboard("text/html"), "<b>прежнее</b>");
}

// As a big table that its program would have to draw first.
TEST(InjectTrouble, ACopiedTextStaysWhereItsOtherFormatNeverComes) {
    Field chat("chat");
    EXPECT_TRUE(off_main([] { return platform::write_clipboard(""); }));
    constexpr const char* kOwner = R"(
import time, gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk, Gdk
owner = Gtk.Invisible()
owner.realize()
for number, kind in enumerate(['UTF8_STRING', 'text/html']):
    Gtk.selection_add_target(owner, Gdk.SELECTION_CLIPBOARD, Gdk.Atom.intern(kind, False), number)
owner.connect('selection-get', lambda _, data, number, time_: time.sleep(1000) if number else data.set_text('прежнее', -1))
Gtk.selection_owner_set(owner, Gdk.SELECTION_CLIPBOARD, 0)
Gtk.main())";
    auto owner = base::Process::start({.program = "/usr/bin/python3", .arguments = {"-c", kOwner}});
    EXPECT_TRUE(Desktop::wait([] { return !platform::clipboard_is_ours(); }, kLong));
    EXPECT_EQ(chat.insert("раз\nдва"), "");
    chat.expect("раз\nдва");
    EXPECT_EQ(clipboard(), "прежнее");
}

TEST(InjectTrouble, AClipboardManagerIsNotTheProgramThatWasMeant) {
    Field field("deaf");
    auto owner = copy("прежнее");
    auto manager = base::Process::start(
        {.program = "sh",
         .arguments = {"-c", "while :; do xclip -o -selection clipboard >/dev/null; sleep .1; done"}});
    EXPECT_EQ(field.insert("новое"), "программа не приняла текст");
    EXPECT_EQ(clipboard(), "прежнее");
}

TEST(InjectTrouble, WhatTheUserCopiesMeanwhileStays) {
    Field field("gtk");
    auto owner = copy("прежнее");
    auto inserting = base::Worker<bool>::start(
        "inject", [&] { return inject::insert_text("новое", field.target).has_value(); });
    field.expect("новое");
    gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), "моё", -1);
    EXPECT_TRUE(Desktop::wait([&] { return inserting->ended(); }, kLong));
    EXPECT_EQ(clipboard(), "моё");
}

TEST(InjectTrouble, NothingGoesToWhoeverHasGrabbedTheKeyboard) {
    for (const char* kind : {"gtk", "xterm"}) {  // pasted, typed
        SCOPED_TRACE(kind);
        Field field(kind);
        auto owner = copy("прежнее");
        platform::native::XServer lock_screen;
        xcb_connection_t* x = lock_screen.get();
        auto grab = [&] {
            platform::native::Answer<xcb_grab_keyboard_reply_t> answer(
                xcb_grab_keyboard_reply(x,
                                        xcb_grab_keyboard(x, false, lock_screen.root(), XCB_CURRENT_TIME,
                                                          XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC),
                                        nullptr));
            return answer && answer->status == XCB_GRAB_STATUS_SUCCESS;
        };
        ASSERT_TRUE(grab());
        EXPECT_TRUE(platform::must_wait_for_keys());
        EXPECT_EQ(field.insert("тайна\n"), "экран заблокирован или открыто меню");
        EXPECT_FALSE(off_main([&] { return inject::insert_dictation("тайна.", field.target); }));
        auto expect_none = [&](int type) {
            lock_screen.is_shown(lock_screen.root());  // all events have come
            while (platform::native::Answer<xcb_generic_event_t> event{xcb_poll_for_event(x)})
                EXPECT_NE(event->response_type, type);
        };
        expect_none(XCB_KEY_PRESS);
        EXPECT_EQ(clipboard(), "прежнее");

        xcb_ungrab_keyboard(x, XCB_CURRENT_TIME);
        lock_screen.is_shown(lock_screen.root());
        EXPECT_FALSE(platform::must_wait_for_keys());
        // Looking for a grab isn't one: KWin would take the window for left, and the text would have no place
        // to go.
        platform::native::Answer<xcb_get_input_focus_reply_t> focus(
            xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
        const uint32_t mask = XCB_EVENT_MASK_FOCUS_CHANGE;
        xcb_change_window_attributes(x, focus->focus, XCB_CW_EVENT_MASK, &mask);
        lock_screen.is_shown(lock_screen.root());
        field.dictate("открыто");  // there is nothing to be set off from
        field.expect("открыто");
        expect_none(XCB_FOCUS_OUT);
    }
}

TEST(InjectTrouble, NothingGoesIntoAnotherWindow) {
    Field first("gtk"), second("gtk");
    auto owner = copy("прежнее");
    EXPECT_EQ(first.insert("чужое"), "фокус ушёл в другое окно");
    EXPECT_EQ(clipboard(), "прежнее");

    int pieces = 0;
    auto typed = off_main([&] {
        return platform::type_text("one\ntwo\nthree",
                                   [&] { return ++pieces <= 3 ? base::Result<>() : base::fail("gone"); });
    });
    EXPECT_FALSE(typed);
    EXPECT_EQ(second.insert("."), "");
    second.expect("one\ntwo.");

    Field two("two");
    two.go_on();
    EXPECT_TRUE(Desktop::wait(
        [&] {
            auto front = off_main(inject::front_target);
            return front && front->pid == two.target.pid && front->window != two.target.window;
        },
        kLong));
    EXPECT_EQ(two.insert("чужое"), "фокус ушёл в другое окно");
}

}  // namespace
