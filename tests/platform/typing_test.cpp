#include "platform/typing.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "base/hash.h"
#include "desktop_session.h"
#include "platform/linux/accessibility.h"
#include "platform/screen.h"
#include "support/manual_clock.h"

// After the test library, whose names its macros would break.
#include <X11/XKBlib.h>

using namespace platform;

namespace {

constexpr const char* kText = "Привет, Мир! «Ёжик» — это №1: 100 % {щи} & Zürich…";

// Another program with the focus whose text we can read.
class Target {
public:
    explicit Target(const std::string& kind)
        : file_(*base::user_temp_dir() / (base::random_hex(4) + ".txt")) {
        DesktopSession::get();
        base::ProcessOptions options{
            .program = "xterm",
            .arguments = {"-e", "sh", "-c", "read key; grep --line-buffered . >" + file_.native()}};
        options.variables = {{"LC_ALL", "C.UTF-8"}};
        if (kind != "terminal")
            options = {.program = "/usr/bin/python3",
                       .arguments = {"-c", kind == "entry" ? kEntry : kList, file_.native()},
                       .variables = {{"NO_AT_BRIDGE", "0"}}};
        auto started = base::Process::start(options);
        EXPECT_TRUE(started);
        program_.push_back(std::move(*started));
        bool ready = DesktopSession::wait([&] {
            if (front_window().value_or(FrontWindow()).pid != process()) return false;
            if (kind == "terminal") DesktopSession::act("key Return");  // its first keys may get lost
            return base::is_regular_file(file_);
        });
        EXPECT_TRUE(ready) << kind;
    }
    ~Target() { std::filesystem::remove(file_); }
    int process() const { return program_[0].id(); }
    bool gets(const std::string& text) {
        bool got = DesktopSession::wait([&] { return read() == text; });
        EXPECT_EQ(read(), text);
        return got;
    }
    std::string read() const { return base::read_file(file_).value_or(""); }

private:
    static constexpr const char* kEntry = R"(import sys, gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk
entry = Gtk.Entry()
write = lambda e, *rest: open(sys.argv[1], 'w').write(e.get_text()) and None
entry.connect('changed', write)
entry.connect('focus-in-event', write)
window = Gtk.Window()
window.add(entry)
window.show_all()
Gtk.main())";

    // The first line has the focus within the list's; a key makes it a long one.
    static constexpr const char* kList = R"(import sys, gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk
lines = Gtk.ListStore(str)
lines.append(['абзац'])
view = Gtk.TreeView(model=lines, headers_visible=False)
view.append_column(Gtk.TreeViewColumn('', Gtk.CellRendererText(), text=0))
view.connect('focus-in-event', lambda *_: open(sys.argv[1], 'w') and None)
view.connect('key-press-event', lambda *_: [lines.append(['']) for _ in range(300)] and None)
window = Gtk.Window()
window.add(view)
window.show_all()
view.set_cursor(0)
Gtk.main())";

    std::filesystem::path file_;
    std::vector<base::Process> program_;
};

// As the program does it: beside the running main loop.
template <class F>
auto off_main(F work) {
    auto worker = base::Worker<decltype(work())>::start("typing", work);
    EXPECT_TRUE(DesktopSession::wait([&] { return worker->ended(); }));
    return *worker->take();
}
void type(const std::string& text) {
    auto typed = off_main([=] { return type_text(text); });
    EXPECT_TRUE(typed) << typed.error().text;
}

TEST(Typing, AnotherProgramsWindowIsGivenTheKeyboard) {
    Target behind("terminal"), in_front("terminal");
    for (const ScreenWindow& window : screen().windows())
        if (window.process == behind.process()) activate_window(window.number);
    EXPECT_TRUE(
        DesktopSession::wait([&] { return front_window().value_or(FrontWindow()).pid == behind.process(); }));
}

TEST(Typing, TellsWhetherTheUserHasGoneOnInAnotherProgram) {
    Target entry("entry");
    const auto then = std::chrono::steady_clock::now();
    EXPECT_FALSE(works_elsewhere_since(then));
    DesktopSession::act("key a");
    EXPECT_TRUE(DesktopSession::wait([&] { return works_elsewhere_since(then); }));
    EXPECT_FALSE(works_elsewhere_since(std::chrono::steady_clock::now()));

    GtkWidget* ours = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_widget_show(ours);
    gtk_window_present(GTK_WINDOW(ours));
    ASSERT_TRUE(DesktopSession::wait([&] { return gtk_window_is_active(GTK_WINDOW(ours)); }));
    bool is_typed = false;
    g_signal_connect_swapped(ours, "key-press-event", G_CALLBACK(+[](bool* seen) { return *seen = true; }),
                             &is_typed);
    DesktopSession::act("key a");
    ASSERT_TRUE(DesktopSession::wait([&] { return is_typed; }));
    EXPECT_FALSE(works_elsewhere_since(then));
    gtk_widget_destroy(ours);
}

TEST(Typing, ReachesAnEntryInEveryKeyboardState) {
    Target entry("entry");
    DesktopSession::run("setxkbmap", "us");
    type(kText);
    EXPECT_TRUE(entry.gets(kText)) << "no Russian layout";

    DesktopSession::run("setxkbmap", "-layout us,ru");
    DesktopSession::act("key ctrl+a key Caps_Lock keydown shift");
    type(kText);
    DesktopSession::act("keyup shift key Caps_Lock");
    EXPECT_TRUE(entry.gets(kText)) << "CapsLock on, Shift held";

    // More different letters than a keyboard has free keys.
    std::string many;
    for (char32_t letter = U'ѐ'; letter < U'ҁ'; ++letter) base::append_utf8(many, letter);
    DesktopSession::act("key ctrl+a");
    type(many);
    EXPECT_TRUE(entry.gets(many));
    DesktopSession::run("setxkbmap", "us");
}

TEST(Typing, FindsWhatStandsBeforeTheCursorOfAGtk3Program) {
    Target entry("entry");
    type("Первая фраза.");
    EXPECT_TRUE(DesktopSession::wait(
        [] { return off_main([] { return native::text_before_cursor(6).value_or(""); }) == "фраза."; }));
}

TEST(Typing, KnowsTheLastSignWhereAProgramTellsNothing) {
    Target notes("terminal");
    const uint64_t elsewhere = front_window().value().id;
    Target target("terminal");
    FrontWindow window = front_window().value();
    window.terminal = false;
    const std::string click = fmt::format("mousemove --window {} 20 10 click 1", window.id);
    ManualClock clock;
    auto sign = [&](const FrontWindow& front) {
        return off_main([&] { return sign_before_cursor(front, clock); });
    };
    struct Case {
        const char* text;
        std::string then;
        char32_t sign;  // 0: nobody knows
    };
    for (const Case& one : {
             Case{"Раз.", "", U'.'},
             Case{"\"Раз\"", "", U'з'},
             Case{"Раз.\n", "", U'\n'},
             Case{"Раз.\n", "key 1", U'1'},
             Case{"Раз", "key space", U' '},
             Case{"Раз", "key space key BackSpace", U'a'},
             Case{"Раз", "key space key ctrl+BackSpace", U' '},
             Case{"Раз", "key Return key ctrl+BackSpace", U'a'},
             Case{"Раз", "key parenleft", U'('},
             Case{"Раз", "key Return", U'\r'},
             Case{"Раз", "key shift+Tab", U'\t'},
             Case{"Раз.", "key BackSpace key Delete key ctrl+s key F11 key Escape key super+Tab", U'.'},
             Case{"Раз.", "key Home", 0},
             Case{"Раз.", "key Home key End", U'a'},
             Case{"Раз.", "key Home key shift+End", 0},
             Case{"Раз.\n", "key End", U'\n'},
             Case{"Раз.\n", "key Up key ctrl+End", U'\n'},
             Case{"Раз.", "key ctrl+a key ctrl+End", U'a'},
             Case{"Раз.\n", "key Up key End", U'a'},
             Case{"Раз.\n", "key ctrl+v", U'a'},
             Case{"Раз.\n", "key ctrl+shift+v", U'a'},
             Case{"Раз.", "key ctrl+a key BackSpace", 0},
             Case{"Раз.", click, 0},
             Case{"Раз.", fmt::format("windowactivate --sync {} {}", elsewhere, click), U'.'},
         }) {
        remember_end(window, one.text, clock);
        if (!one.then.empty()) DesktopSession::act(one.then);
        EXPECT_EQ(sign(window), one.sign) << one.text << ", " << one.then;
    }
    EXPECT_EQ(sign({.id = window.id, .pid = notes.process()}), U'\0') << "the number is used again";

    const FrontWindow unseen{.takes_keys = false};
    remember_end(unseen, "Раз.", clock);
    EXPECT_EQ(sign(unseen), U'.');
    clock.advance(std::chrono::minutes(10));
    EXPECT_EQ(sign(unseen), U'\0') << "who knows what was typed there";
    EXPECT_EQ(sign(window), U'.');
}

// As word processors show their paragraphs. The cells of a table would be too many to be asked.
TEST(Typing, FindsTheCursorInAPartOfWhatHasTheFocus) {
    Target list("list");
    auto tells = [] { return off_main([] { return native::text_before_cursor(1).has_value(); }); };
    EXPECT_TRUE(DesktopSession::wait(tells));
    DesktopSession::act("key F12");
    EXPECT_TRUE(DesktopSession::wait([&] { return !tells(); }));
}

// The program in front is asked for its name before each dictation.
TEST(Typing, AProgramThatTellsNoTextForItsNameHasNone) {
    DesktopSession::get();
    const auto bus = native::accessibility_bus();
    const char* us = g_dbus_connection_get_unique_name(bus.get());
    static const GDBusInterfaceVTable answers{
        [](GDBusConnection* to, const char*, const char*, const char*, const char* method, GVariant*,
           GDBusMethodInvocation* call, gpointer) {
            const bool is_state = method == std::string("GetState");  // active
            g_dbus_method_invocation_return_value(
                call, is_state ? g_variant_new_parsed("([@u 2, 0],)")
                               : g_variant_new_parsed("([(%s, @o '/program')],)",
                                                      g_dbus_connection_get_unique_name(to)));
        },
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GError**, gpointer) {
            return g_variant_new_uint32(7);
        },
        nullptr,
        {}};
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(
        "<node><interface name='org.a11y.atspi.Accessible'><property name='Name' type='u' access='read'/>"
        "<method name='GetChildren'><arg type='a(so)' direction='out'/></method>"
        "<method name='GetState'><arg type='au' direction='out'/></method></interface></node>",
        nullptr);
    g_dbus_connection_register_object(bus.get(), "/program", node->interfaces[0], &answers, nullptr, nullptr,
                                      nullptr);
    g_dbus_node_info_unref(node);
    g_variant_unref(g_dbus_connection_call_sync(bus.get(), "org.a11y.atspi.Registry",
                                                "/org/a11y/atspi/accessible/root", "org.a11y.atspi.Socket",
                                                "Embed", g_variant_new("((so))", us, "/program"), nullptr,
                                                G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    FrontWindow front;
    EXPECT_TRUE(DesktopSession::wait([&] {
        front = off_main(native::front_wayland_window);
        return front.pid == getpid();
    }));
    EXPECT_EQ(front.kind, "");
    g_dbus_connection_close_sync(bus.get(), nullptr, nullptr);
}

TEST(Typing, ThePictureThatTheClipboardHeldComesBack) {
    DesktopSession::get();
    const std::string picture("\x89PNG\0\xff bytes", 12);
    auto owner = base::Process::start({.program = "xclip",
                                       .arguments = {"-quiet", "-selection", "clipboard", "-t", "image/png"},
                                       .input = base::Stream::pipe});
    ASSERT_TRUE(owner && owner->write(picture));
    owner->close_input();
    ClipboardContents held;
    ASSERT_TRUE(DesktopSession::wait([&] {
        held = off_main([] { return read_clipboard(); }).value_or(ClipboardContents());
        return held.contains("image/png");
    }));
    EXPECT_TRUE(off_main([] { return write_clipboard("текст"); }));
    off_main([&] {
        restore_clipboard(held);
        return true;
    });
    EXPECT_EQ(DesktopSession::run("xclip", "-o -selection clipboard -t image/png"), picture);
}

TEST(Typing, ReachesATerminal) {
    Target terminal("terminal");
    type(fmt::format("{}\r\nвторая строка\n", kText));
    EXPECT_TRUE(terminal.gets(fmt::format("{}\nвторая строка\n", kText)));
}

TEST(Typing, ManagesWithoutALayoutThatTheDesktopTakesBack) {
    Target entry("entry");
    DesktopSession::run("setxkbmap", "-layout us,ru");
    std::atomic<bool> typing = true;
    auto desktop = base::Worker<bool>::start("desktop", [&] {
        ::Display* display = XOpenDisplay(nullptr);
        for (XkbStateRec state; typing; base::sleep_ms(1)) {
            XkbGetState(display, XkbUseCoreKbd, &state);
            if (state.group != 0) XkbLockGroup(display, XkbUseCoreKbd, 0);
        }
        XCloseDisplay(display);
        return true;
    });
    const std::string text = "Съешь же ещё этих мягких французских булок, да выпей чаю (100 %) с James!";
    type(text);
    typing = false;
    EXPECT_TRUE(entry.gets(text));
    EXPECT_TRUE(DesktopSession::wait([&] { return desktop->ended(); }));
    DesktopSession::run("setxkbmap", "us");
}

// Qt sends its answer to the window manager's question under a mask that no rule names.
TEST(Typing, DoesNotWaitForAProgramThatAnswersAsQtDoes) {
    DesktopSession::get();
    native::XServer program;
    xcb_connection_t* x = program.get();
    const xcb_window_t window = xcb_generate_id(x);
    xcb_create_window(x, 0, window, program.root(), 0, 0, 300, 100, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0, 0,
                      nullptr);
    const xcb_atom_t ping = program.atom("_NET_WM_PING");
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, program.atom("WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1,
                        &ping);
    xcb_map_window(x, window);
    xcb_flush(x);
    EXPECT_TRUE(DesktopSession::wait([&] { return front_window().value_or(FrontWindow()).id == window; }));
    int pings = 0;
    auto typed = base::Worker<bool>::start("typing", [] { return type_text("ж").has_value(); });
    EXPECT_TRUE(DesktopSession::wait([&] {
        while (auto event = native::Answer<xcb_generic_event_t>(xcb_poll_for_event(x))) {
            auto& message = *reinterpret_cast<xcb_client_message_event_t*>(event.get());
            if ((message.response_type & 0x7f) != XCB_CLIENT_MESSAGE || message.data.data32[0] != ping)
                continue;
            message.window = program.root();
            xcb_send_event(x, false, program.root(),
                           XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                           reinterpret_cast<const char*>(&message));
            xcb_flush(x);
            ++pings;
        }
        return typed->ended();
    }));
    EXPECT_TRUE(typed->take().value_or(false));
    EXPECT_GT(pings, 0);
}

TEST(Typing, PastesAndKnowsWhoseTheClipboardIs) {
    Target entry("entry");
    EXPECT_TRUE(off_main([] { return write_clipboard("Надиктовано"); }));
    EXPECT_TRUE(clipboard_is_ours());
    EXPECT_TRUE(off_main([] { return press_paste(); }));
    EXPECT_TRUE(entry.gets("Надиктовано"));

    auto other = base::Process::start({.program = "xclip",
                                       .arguments = {"-quiet", "-selection", "clipboard"},
                                       .input = base::Stream::pipe});
    ASSERT_TRUE(other && other->write("чужое"));
    other->close_input();
    EXPECT_TRUE(DesktopSession::wait([] { return !clipboard_is_ours(); }));
    EXPECT_TRUE(off_main(clipboard_has_only_text));
}

}  // namespace
