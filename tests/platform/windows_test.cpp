#include "platform/windows.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <array>
#include <map>
#include <set>

#include "base/files.h"
#include "desktop_session.h"
#include "platform/desktop.h"
#include "platform/media.h"
#include "platform/web_view.h"
#include "support/file_server.h"
#include "support/silent_folder.h"

// After the test library, whose names its macros would break.
#include <X11/extensions/shape.h>
#include <gdk/gdkx.h>

using namespace platform;
using testing::ElementsAre;

namespace {

constexpr const char* kPage =
    R"(<!doctype html><style>body { margin: 0; background: #020a0d; color: #fff }</style>
<body>page<script>
  const log = window.log = [];
  for (const type of ['mousedown', 'mouseup', 'dblclick', 'keydown'])
    addEventListener(type, (e) => log.push(type + (e.key || '')));
</script>)";

class Windows : public testing::Test {
protected:
    Windows() {
        DesktopSession::get();
        set_page_service({[](std::string_view) {
                              return PageFile{kPage, "text/html"};
                          },
                          [this](PageCall call) {
                              std::string name = call.name;
                              calls.push_back(call.label + " " + name);
                              if (auto handler = commands.find(name); handler != commands.end())
                                  handler->second(call);
                              else if (!run_page_api(call))
                                  call.reply.error("Command " + name + " not found");
                          }});
        set_window_events({});
    }
    ~Windows() override {
        set_window_events({});
        for (const auto& label : window_labels()) destroy_window(label);
    }

    static WindowOptions options(std::string label) {
        return {.label = std::move(label),
                .page = "index.html",
                .title = "Окно",
                .size = {600, 400},
                .position = Point{100, 100}};
    }

    static std::string eval(const std::string& label, const std::string& script) {
        return DesktopSession::eval(label, script);
    }
    static bool eval_until(const std::string& label, const std::string& script, const std::string& wanted) {
        return DesktopSession::eval_until(label, script, wanted);
    }
    static void open(const WindowOptions& options) { DesktopSession::open(options); }

    // With the mouse, by 50 to the right and 40 down. Each step waits until the one before it has arrived.
    static void drag(const std::string& label, int x, int y) {
        const native::Window& window = *native::find_window(label);
        DesktopSession::act(fmt::format("mousemove {} {} mousedown 1", x, y));
        ASSERT_TRUE(DesktopSession::wait([&] { return window.drag.has_value(); }));
        DesktopSession::act(fmt::format("mousemove {} {}", x + 10, y + 10));
        DesktopSession::act(fmt::format("mousemove {} {}", x + 50, y + 40));
        DesktopSession::act("mouseup 1");
    }
    static testing::AssertionResult comes_to(const std::string& label, const std::string& wanted) {
        auto place = [&] {
            Rect now = *window_place(label);
            return fmt::format("{} {} {} {}", now.x, now.y, now.width, now.height);
        };
        return testing::AssertionResult(DesktopSession::wait([&] { return place() == wanted; })) << place();
    }

    std::vector<std::string> calls;
    std::map<std::string, std::function<void(PageCall&)>> commands;
};

TEST_F(Windows, PagesCallTheProgramAndGetOneReply) {
    commands = {{"echo", [](PageCall& call) { call.reply.value(call.arguments); }},
                {"bytes", [](PageCall& call) { call.reply.bytes(std::string("\0\xff\x80", 3)); }},
                {"fail", [](PageCall& call) { call.reply.error("не вышло"); }},
                {"forget", [](PageCall&) {}},
                {"later", [](PageCall& call) {
                     base::run_on_pool([reply = call.reply]() mutable {
                         reply.value(base::Json("first"));
                         reply.error("second");
                     });
                 }}};
    open(options("main"));
    const std::vector<std::pair<std::string, std::string>> cases{
        {"korvel.invoke('echo', {text: '«да» \\u0000', n: 1.5, list: [null]})",
         R"({"list":[null],"n":1.5,"text":"«да» \u0000"})"},
        // Long calls go in slices, which end at both halves of a character here; a short one doesn't overtake
        // them.
        {"Promise.all(['', 'a'].map((start) => start + '😀'.repeat(600000)).concat('short').map("
         "(text) => korvel.invoke('echo', {text}).then((back) => back.text === text && (window.came = "
         "(window.came | 0) + 1))))",
         "[1,2,3]"},
        {"((long) => korvel.invoke('echo', long).then((back) => JSON.stringify(back) === "
         "JSON.stringify(long)))("
         "{a: undefined, b: [{c: '\"\\n'.repeat(3e5)}], d: Array.from({length: 1e5}, (_, i) => [i, i + 0.5, "
         "null])})",
         "true"},
        // One that can't be written to its end does no harm to the next.
        {"korvel.invoke('echo', {a: 'x'.repeat(2e6), b: 1n}).catch(() => korvel.invoke('echo', {c: 1}))",
         R"({"c":1})"},
        {"korvel.invoke('bytes').then((b) => [...new Uint8Array(b)])", "[0,255,128]"},
        {"korvel.invoke('fail').catch((e) => ['error', e])", R"(["error","не вышло"])"},
        {"korvel.invoke('forget').catch((e) => typeof e)", "\"string\""},
        {"korvel.invoke('later')", "\"first\""},
        {"korvel.invoke('plugin:menu|popup').catch((e) => e)", "\"Command plugin:menu|popup not found\""},
        {"korvel.window.outerPosition()", R"({"x":100,"y":100})"},
        {"korvel.label", "\"main\""},
        {"isSecureContext", "true"}};
    for (const auto& [script, wanted] : cases) EXPECT_EQ(eval("main", script), wanted) << script;
    EXPECT_EQ(calls.front(), "main echo");
}

// Until nobody has called for ten seconds, the web view keeps what it reads answers with.
TEST_F(Windows, AnAnswerThatTakesLongLeavesNothingBroken) {
    ::mallopt(M_MMAP_THRESHOLD, 1 << 17);  // who touches the long answer after its end dies of it
    std::optional<Reply> late;
    commands = {{"late", [&](PageCall& call) { late = std::move(call.reply); }},
                {"echo", [&](PageCall& call) { call.reply.value(call.arguments); }}};
    open(options("main"));
    eval("main", "void korvel.invoke('late').then(({ length }) => { window.came = length; })");
    ASSERT_TRUE(DesktopSession::wait([&] { return late.has_value(); }));
    DesktopSession::pause(11'000);
    late->value(base::Json(std::string(1 << 23, 'x')));
    EXPECT_TRUE(eval_until("main", "came", "8388608"));
    // It looks through all that it has read as that becomes more.
    EXPECT_EQ(eval("main",
                   "Promise.all(Array.from({ length: 5000 }, (_, n) => korvel.invoke('echo', { n })))"
                   ".then((all) => all.every(({ n }, i) => n === i))"),
              "true");
}

TEST_F(Windows, EventsArriveInOrderAlsoWhileThePageLoadsOrIsHidden) {
    WindowOptions hidden = options("main");
    hidden.visible = false;
    hidden.start_script = "window.seen = []; korvel.listen('count', ({ payload }) => seen.push(payload));";
    ASSERT_TRUE(create_window(hidden));
    ASSERT_TRUE(create_window(options("other")));
    for (int i = 0; i < 50; ++i) emit("count", i);
    emit("count", "not for main", "other");
    ASSERT_TRUE(eval_until("main", "seen.length", "50"));
    for (int i = 50; i < 100; ++i) emit("count", i);
    emit("count", "`${quotes}` \"'\\ \u2028");
    ASSERT_TRUE(eval_until("main", "seen.length", "101"));
    EXPECT_EQ(eval("main", "seen.slice(0, 100).every((value, index) => value === index)"), "true");
    EXPECT_EQ(eval("main", "seen[100] === '`${quotes}` \"\\'\\\\ \\u2028'"), "true");
}

TEST_F(Windows, AnAnswerDoesNotOvertakeTheEventsBeforeIt) {
    commands = {{"last", [](PageCall& call) {
                     emit("count", 1);
                     post([reply = call.reply]() mutable {
                         emit("count", 2);  // right after the first was delivered: it waits for others
                         reply.value(base::Json("answer"));
                     });
                 }}};
    open(options("main"));
    EXPECT_EQ(eval("main",
                   "(window.seen = [], korvel.listen('count', ({ payload }) => seen.push(payload)))"
                   ".then(() => korvel.invoke('last')).then((answer) => [...seen, answer])"),
              R"([1,2,"answer"])");
}

TEST_F(Windows, APageThatMayNotListenHearsNothing) {
    commands = {{"plugin:event|listen", [](PageCall& call) { call.reply.error("not allowed"); }}};
    open(options("main"));
    eval("main",
         "void (window.heard = [], korvel.listen('count', () => heard.push('event')).catch((e) => "
         "heard.push(e)))");
    emit("count", 1);
    EXPECT_TRUE(eval_until("main", "heard.length", "1"));
    DesktopSession::pause(100);
    EXPECT_EQ(eval("main", "heard"), R"(["not allowed"])");
}

TEST_F(Windows, PagesCannotLeadElsewhere) {
    open(options("main"));
    for (const char* address :
         {"https://127.0.0.1:1/", "data:text/html,x", "file:///etc/passwd", "about:blank"}) {
        eval("main", "void (location.href = '" + std::string(address) + "')");
        DesktopSession::pause(100);
    }
    EXPECT_EQ(eval("main", "location.href"), "\"korvel://localhost/index.html\"");
    EXPECT_EQ(eval("main", "window.open('https://127.0.0.1:1/') === null"), "true");
}

TEST_F(Windows, AForeignPageHasNoWayIn) {
    WindowOptions foreign = options("sign-in");
    foreign.foreign_address = "http://127.0.0.1:1/";  // an error page is foreign too
    ASSERT_TRUE(create_window(foreign));
    EXPECT_EQ(eval("sign-in", "typeof window.korvel + typeof window.webkit?.messageHandlers?.korvel"),
              "\"undefinedundefined\"");
}

TEST_F(Windows, AForeignPageSavesNoFile) {
    FileServer server;
    server.put("/", "");
    server.once("/",
                FileServer::answer(200, "theirs", "Content-Disposition: attachment; filename=theirs\r\n"));
    WindowOptions foreign = options("sign-in");
    foreign.foreign_address = server.host + "/";
    ASSERT_TRUE(create_window(foreign));
    ASSERT_TRUE(DesktopSession::wait([&] { return !server.requests().empty(); }));
    DesktopSession::pause(500);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(std::getenv("HOME")))
        EXPECT_FALSE(entry.path().filename().native().starts_with("theirs")) << entry.path();
}

// A film may name addresses, too.
TEST_F(Windows, APageReachesNoServerOfThisComputerButOurOwn) {
    set_page_service({[](std::string_view) {
                          return PageFile{
                              "<!doctype html><meta http-equiv=Content-Security-Policy "
                              "content=\"connect-src http://127.0.0.1:*\">",
                              "text/html"};
                      },
                      [](PageCall call) { run_page_api(call); }});
    open(options("main"));
    FileServer other;
    for (const auto& [address, outcome] :
         {std::pair(media_root(), "\"reached\""), {other.host, "\"refused\""}}) {
        eval("main",
             fmt::format("void (window.outcome = '', fetch('{}/x', {{mode: 'no-cors'}}).then(() => outcome = "
                         "'reached', () => outcome = 'refused'))",
                         address));
        EXPECT_TRUE(eval_until("main", "outcome", outcome)) << address;
    }
    EXPECT_THAT(other.requests(), testing::IsEmpty());
}

TEST_F(Windows, CloseIsAskedForAndTheLastWindowIsReported) {
    bool may_close = false;
    std::vector<std::string> seen;
    set_window_events(
        {.close_requested =
             [&](const std::string& label) { return seen.push_back("ask " + label), may_close; },
         .moved = {},
         .destroyed = [&](const std::string& label) { seen.push_back("gone " + label); }});
    open(options("main"));
    EXPECT_FALSE(create_window(options("main")));
    request_close("main");
    EXPECT_TRUE(window_exists("main"));
    may_close = true;
    request_close("main");
    EXPECT_FALSE(window_exists("main"));
    EXPECT_THAT(seen, ElementsAre("ask main", "ask main", "gone main"));
}

// A title bar that the page draws: it moves the window, and still gets its double clicks.
TEST_F(Windows, FramelessWindowsMoveAndResizeFromThePage) {
    std::vector<Point> moves;
    set_window_events({.close_requested = {},
                       .moved = [&](const std::string&, Point at) { moves.push_back(at); },
                       .destroyed = {}});
    open(options("main"));
    eval("main", "void addEventListener('mousedown', () => korvel.window.startDragging())");
    drag("main", 300, 200);
    EXPECT_TRUE(comes_to("main", "150 140 600 400"));
    EXPECT_FALSE(moves.empty());
    EXPECT_TRUE(eval_until("main", "log", R"(["mousedown","mouseup"])")) << eval("main", "log");

    g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 60'000, nullptr);
    DesktopSession::act("mousemove 400 300 click --repeat 2 --delay 60 1");
    EXPECT_TRUE(eval_until("main", "log.includes('dblclick')", "true"));
    gtk_settings_reset_property(gtk_settings_get_default(), "gtk-double-click-time");

    drag("main", 748, 538);
    EXPECT_TRUE(comes_to("main", "150 140 650 440"));
}

TEST_F(Windows, NoneAsksForMoreThanTheScreenHas) {
    WindowOptions large = options("main");
    large.size = {5000, 4000};
    large.minimum = {680, 1200};
    open(large);
    GtkWindow* window = native::find_window("main")->window;
    int width, height, least;
    gtk_window_get_default_size(window, &width, &height);  // the window manager would shrink it by itself
    gtk_widget_get_size_request(GTK_WIDGET(window), nullptr, &least);
    EXPECT_THAT((std::array{width, height, least}), ElementsAre(1600, 1000, 1000));
}

TEST_F(Windows, PanelsStayInFrontAndLeaveTheFocusAlone) {
    open(options("main"));
    DesktopSession::focus("main");
    WindowOptions panel = options("call");
    panel.kind = WindowKind::panel;
    panel.size = {200, 100};
    panel.position = Point{150, 150};
    open(panel);
    DesktopSession::act("mousemove 200 200 click 1");
    EXPECT_TRUE(eval_until("call", "log.includes('mousedown')", "true"));
    DesktopSession::act("key a");
    EXPECT_TRUE(eval_until("main", "log.includes('keydowna')", "true"));
    DesktopSession::focus("main");
    eval("call", "void log.splice(0)");
    DesktopSession::act("mousemove 210 210 click 1");
    EXPECT_TRUE(eval_until("call", "log.includes('mousedown')", "true"))
        << "the panel is behind the main window";
    gtk_window_fullscreen(native::find_window("main")->window);
    EXPECT_TRUE(DesktopSession::wait([] { return window_fullscreen("main"); }));
    DesktopSession::settle();
    raise_window("call");
    eval("call", "void log.splice(0)");
    DesktopSession::act("mousemove 220 220 click 1");
    EXPECT_TRUE(eval_until("call", "log.includes('mousedown')", "true"))
        << "the panel is behind a full screen";

    for (unsigned long blanked : {1, 0}) {  // as XScreenSaver tells it
        gdk_property_change(gdk_get_default_root_window(), gdk_atom_intern("_SCREENSAVER_STATUS", FALSE),
                            gdk_atom_intern("INTEGER", FALSE), 32, GDK_PROP_MODE_REPLACE,
                            reinterpret_cast<guchar*>(&blanked), 1);
        gdk_display_sync(gdk_display_get_default());
        raise_window("call");
        const char* in_front = blanked ? "main" : "call";
        eval(in_front, "void log.splice(0)");
        DesktopSession::act("mousemove 215 215 click 1");
        EXPECT_TRUE(eval_until(in_front, "log.includes('mousedown')", "true")) << in_front;
    }
}

TEST_F(Windows, PanelsComeUpUnderOpenMenus) {
    open(options("main"));
    WindowOptions panel = options("call");
    panel.kind = WindowKind::panel;
    open(panel);
    GtkWidget* menu = gtk_window_new(GTK_WINDOW_POPUP);
    gtk_window_set_type_hint(GTK_WINDOW(menu), GDK_WINDOW_TYPE_HINT_POPUP_MENU);
    gtk_window_move(GTK_WINDOW(menu), 150, 150);
    gtk_widget_show(menu);
    native::XServer server;
    const auto number = [](void* window) {
        return static_cast<xcb_window_t>(gdk_x11_window_get_xid(gtk_widget_get_window(GTK_WIDGET(window))));
    };
    const std::map<xcb_window_t, std::string> names{
        {server.top_of(number(native::find_window("main")->window)), "main"},
        {number(native::find_window("call")->window), "call"},
        {number(menu), "menu"}};
    const auto raised = [&] {
        gdk_window_lower(gtk_widget_get_window(GTK_WIDGET(native::find_window("call")->window)));
        DesktopSession::settle();
        raise_window("call");
        DesktopSession::settle();
        std::vector<std::string> order;
        for (xcb_window_t window : server.top_windows())
            if (auto name = names.find(window); name != names.end()) order.push_back(name->second);
        return order;
    };
    EXPECT_THAT(raised(), ElementsAre("main", "call", "menu"));
    gtk_window_move(GTK_WINDOW(menu), 1000, 800);  // somewhere else, as forgotten ones lie
    EXPECT_THAT(raised(), ElementsAre("main", "menu", "call"));
    gtk_window_move(GTK_WINDOW(menu), 150, 150);
    gdk_window_raise(gtk_widget_get_window(menu));
    EXPECT_THAT(raised(), ElementsAre("main", "call", "menu"));
    gtk_widget_hide(menu);
    EXPECT_THAT(raised(), ElementsAre("main", "menu", "call"));
    gtk_widget_destroy(menu);
}

TEST_F(Windows, APanelComesBackToWhereItIsPut) {
    WindowOptions panel = options("call");
    panel.kind = WindowKind::panel;
    panel.size = {200, 100};
    panel.position = Point{300, 400};
    open(panel);
    auto put = [](const Rect& place) {
        move_window("call", {place.x, place.y});
        resize_window("call", {place.width, place.height});
        show_window("call");
        EXPECT_TRUE(DesktopSession::wait([&] { return window_place("call") == place; }));
    };
    put({250, 200, 250, 300});
    hide_window("call");
    put({300, 400, 200, 100});
}

TEST_F(Windows, TheMouseReachesOnlyTheInputShape) {
    open(options("main"));
    WindowOptions panel = options("capture");
    panel.kind = WindowKind::panel;
    panel.size = {200, 100};
    panel.position = Point{200, 200};
    open(panel);
    auto clicks = [](const char* label, const char* count) {
        return eval_until(label, "log.filter((entry) => entry === 'mousedown').length", count);
    };
    auto click_both_halves = [] {
        DesktopSession::act("mousemove 250 250 click 1 mousemove 350 250 click 1");
    };
    set_input_shape("capture", {{100, 0, 100, 100}});
    click_both_halves();
    EXPECT_TRUE(clicks("capture", "1") && clicks("main", "1"));
    set_click_through("capture", true);
    click_both_halves();
    EXPECT_TRUE(clicks("main", "3"));
    set_click_through("capture", false);
    click_both_halves();
    EXPECT_TRUE(clicks("capture", "3"));
}

TEST_F(Windows, FieldsUndoAndRedoUnlessThePageTakesTheKeys) {
    open(options("main"));
    DesktopSession::focus("main");
    eval("main", "window.field = document.body.appendChild(document.createElement('input')); field.focus()");
    // Real layouts: a letter that xdotool lends a key for may be gone again before we look it up.
    const std::array<const char*, 3> steps[] = {{"us", "key a", R"("a")"},
                                                {"us", "key ctrl+z", R"("")"},
                                                {"us", "key ctrl+shift+z", R"("a")"},
                                                {"ru", "keydown 37 key 52 keyup 37", R"("")"},  // Ctrl+Я
                                                {"us", "key ctrl+y", R"("a")"}};
    for (auto [layout, keys, text] : steps) {
        DesktopSession::run("setxkbmap", layout);
        DesktopSession::act(keys);
        EXPECT_TRUE(eval_until("main", "field.value", text)) << keys;
    }
    eval("main", "void (onkeydown = (event) => !event.ctrlKey)");
    DesktopSession::act("key ctrl+z End b");
    EXPECT_TRUE(eval_until("main", "field.value", R"("ab")"));
}

TEST_F(Windows, PanelsAreDraggedAndResizedToo) {
    WindowOptions panel = options("campreview");
    panel.kind = WindowKind::panel;
    panel.size = {300, 200};
    panel.minimum = {200, 150};
    open(panel);
    const std::vector<std::pair<std::string, std::string>> cases{
        {"startDragging()", "150 140 300 200"},
        {"startResizeDragging('SouthEast')", "150 140 350 240"},
        {"startResizeDragging('North')", "150 180 350 200"}};
    for (const auto& [call, wanted] : cases) {
        eval("campreview", "void (onmousedown = () => korvel.window." + call + ")");
        drag("campreview", 250, 250);
        EXPECT_TRUE(comes_to("campreview", wanted)) << call;
    }
}

// No compositor runs here, so the corners of a round panel are cut out of its window.
TEST_F(Windows, TransparentPartsLetTheWindowBehindShow) {
    open(options("main"));
    WindowOptions panel = options("call");
    panel.kind = WindowKind::panel;
    panel.transparent = true;
    panel.size = {200, 100};
    panel.position = Point{200, 200};
    panel.start_script =
        "addEventListener('load', () => { document.body.style.background = 'none';"
        "document.body.innerHTML = '<div style=\"height: 100px; border-radius: 50px; background: #123\">'; "
        "})";
    open(panel);
    ASSERT_TRUE(DesktopSession::wait([] {
        cairo_region_t* shape = native::find_window("call")->shape;
        return shape && !cairo_region_contains_point(shape, 3, 3);
    }));
    DesktopSession::act("mousemove 203 203 click 1 mousemove 300 250 click 1");
    EXPECT_TRUE(eval_until("call", "log.filter((entry) => entry === 'mousedown').length", "1"));
    EXPECT_TRUE(eval_until("main", "log.filter((entry) => entry === 'mousedown').length", "1"));
}

TEST_F(Windows, APanelShowsOnceItsPageHasDrawnAndIsCutAgainInItsNewSize) {
    WindowOptions panel = options("call");
    panel.kind = WindowKind::panel;
    panel.transparent = true;
    panel.visible = false;
    panel.start_script =
        "addEventListener('load', () => { document.body.style.background = 'none'; document.body.innerText = "
        "''; })";
    open(panel);
    set_outline("call", {{{0, 0, 300, 200}}});
    show_window("call");
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
    const Window number = window_number("call");
    auto shown_width = [&] {
        int ignored;
        unsigned width, height, other;
        XShapeQueryExtents(display.get(), number, &ignored, &ignored, &ignored, &width, &height, &ignored,
                           &ignored, &ignored, &other, &other);
        return width;
    };
    DesktopSession::pause(300);
    EXPECT_EQ(shown_width(), 0);
    eval("call", "document.body.innerText = 'Запись'");
    EXPECT_TRUE(DesktopSession::wait([&] { return shown_width() == 300; }));

    // Some desktops keep only what fits into the size of that moment.
    int shape_event, ignored;
    XShapeQueryExtension(display.get(), &shape_event, &ignored);
    XSelectInput(display.get(), number, StructureNotifyMask);
    XShapeSelectInput(display.get(), number, ShapeNotifyMask);
    XSync(display.get(), False);
    set_outline("call", {{{0, 0, 700, 500}}});
    resize_window("call", {700, 500});
    bool grown = false, cut = false;
    EXPECT_TRUE(DesktopSession::wait([&] {
        for (XEvent event; XPending(display.get()) && !cut;) {
            XNextEvent(display.get(), &event);
            grown |= event.type == ConfigureNotify && event.xconfigure.width == 700;
            cut = grown && event.type == shape_event + ShapeNotify;
        }
        return cut;
    }));
}

TEST_F(Windows, DroppedFilesReachThePageWithTheirPaths) {
    auto mounted = +[](GVfs*, const char*, gpointer) { return g_file_new_for_path("/mnt/b.wav"); };
    g_vfs_register_uri_scheme(g_vfs_get_default(), "phone", mounted, nullptr, nullptr, nullptr, nullptr,
                              nullptr);
    WindowOptions target = options("main");
    target.accepts_files = true;
    target.start_script =
        "window.drops = []; korvel.webview.onDragDrop(({ payload }) => drops.push(payload));";
    open(target);

    GtkWidget* source = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size(GTK_WINDOW(source), 200, 200);
    gtk_window_move(GTK_WINDOW(source), 900, 100);
    gtk_widget_add_events(source, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK | GDK_POINTER_MOTION_MASK);
    gtk_drag_source_set(source, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
    gtk_drag_source_add_uri_targets(source);
    auto give = +[](GtkWidget*, GdkDragContext*, GtkSelectionData* selection, guint, guint, gpointer) {
        char first[] = "file:///tmp/%D0%A1%D0%BE%D0%B7%D0%B2%D0%BE%D0%BD.mp4", second[] = "phone://7/b.wav";
        char* uris[] = {first, second, nullptr};
        gtk_selection_data_set_uris(selection, uris);
    };
    g_signal_connect(source, "drag-data-get", G_CALLBACK(give), nullptr);
    gtk_widget_show(source);
    for (const char* step : {"mousemove 1000 200 mousedown 1", "mousemove 980 210", "mousemove 900 220"})
        DesktopSession::act(step);
    const std::pair<const char*, const char*> steps[] = {
        {"mousemove 500 300", "enter"}, {"mousemove 480 300", "over"}, {"mousemove 800 300", "leave"},
        {"mousemove 400 300", "enter"}, {"mousemove 410 310", "over"}, {"mouseup 1", "drop"}};
    for (auto [step, type] : steps) {
        eval("main", "window.before = drops.length");
        DesktopSession::act(step);
        EXPECT_TRUE(eval_until(
            "main", fmt::format("drops.slice(before).some((drop) => drop.type === '{}')", type), "true"))
            << step << eval("main", "drops");
    }
    EXPECT_EQ(eval("main", "[...new Set(drops.map((drop) => drop.type))]"),
              R"(["enter","over","leave","drop"])");
    EXPECT_EQ(eval("main", "drops.at(-1)"),
              R"({"paths":["/tmp/Созвон.mp4","/mnt/b.wav"],"position":{"x":310,"y":210},"type":"drop"})");
    gtk_widget_destroy(source);
}

// Waits until a dialog of this type has the keyboard.
GtkWidget* active_dialog(GType type) {
    GtkWidget* found = nullptr;
    DesktopSession::wait([&] {
        GList* all = gtk_window_list_toplevels();
        for (GList* one = all; one; one = one->next)
            if (G_TYPE_CHECK_INSTANCE_TYPE(one->data, type) && gtk_window_is_active(GTK_WINDOW(one->data)))
                found = GTK_WIDGET(one->data);
        g_list_free(all);
        return found != nullptr;
    });
    return found;
}

// The name gets its extension before the question about an existing file, so nothing is replaced unasked.
TEST_F(Windows, SavingAsksBeforeItReplacesTheNameWithItsExtension) {
    auto folder = *base::user_temp_dir() / "save-dialog";
    ASSERT_TRUE(base::write_atomic(folder / "report.md", "old"));
    open(options("main"));
    std::optional<std::vector<std::filesystem::path>> chosen;
    choose_files({.title = "Сохранить расшифровку",
                  .window = "main",
                  .proposed = folder / "report",
                  .filters = {{"Markdown", {"md"}}},
                  .save = true},
                 [&](auto files) { chosen = files; });
    GtkWidget* chooser = active_dialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
    ASSERT_TRUE(chooser);
    ASSERT_TRUE(DesktopSession::wait([&] {  // it finds its folder in the background
        g_autofree char* name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
        return name && name == folder / "report";
    }));
    DesktopSession::act("key Return");
    ASSERT_TRUE(active_dialog(GTK_TYPE_MESSAGE_DIALOG));
    DesktopSession::act("key Escape");  // not to be replaced
    ASSERT_TRUE(active_dialog(GTK_TYPE_FILE_CHOOSER_DIALOG));
    EXPECT_FALSE(chosen);
    DesktopSession::act("key Return");
    ASSERT_TRUE(active_dialog(GTK_TYPE_MESSAGE_DIALOG));
    DesktopSession::act("key Tab Return");
    EXPECT_TRUE(DesktopSession::wait([&] { return chosen.has_value(); }));
    EXPECT_THAT(chosen.value_or(std::vector<std::filesystem::path>()), ElementsAre(folder / "report.md"));
    std::filesystem::remove_all(folder);
}

// "/proc" refuses such names like a memory stick.
TEST_F(Windows, SavingGivesANameThatTheDiskTakes) {
    open(options("main"));
    for (const std::string folder : {"/proc/", "/tmp/"}) {
        std::optional<std::vector<std::filesystem::path>> chosen;
        choose_files({.window = "main", .proposed = folder + "Урок 7: Дроби?.mp4", .save = true},
                     [&](auto files) { chosen = files; });
        GtkWidget* chooser = active_dialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
        ASSERT_TRUE(chooser);
        ASSERT_TRUE(DesktopSession::wait([&] {
            g_autofree char* name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
            return name && folder + "Урок 7: Дроби?.mp4" == name;
        }));
        DesktopSession::act("key Return");
        ASSERT_TRUE(DesktopSession::wait([&] { return chosen.has_value(); }));
        EXPECT_THAT(*chosen,
                    ElementsAre(folder + (folder == "/proc/" ? "Урок 7_ Дроби_.mp4" : "Урок 7: Дроби?.mp4")));
    }
}

TEST_F(Windows, SavingBeginsAtHomeWhenTheProposedDiskDoesNotAnswer) {
    open(options("main"));
    const SilentFolder disk("/tmp/silent");
    const DiskClock clock;
    int given_up = 0;
    auto save = [&](const char* name) {
        choose_files({.window = "main", .proposed = disk.path / name, .save = true},
                     [&](auto files) { given_up += files.empty(); });
    };
    save("a.md");
    save("b.md");  // who sees no dialog yet clicks again
    GtkWidget* chooser = active_dialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
    ASSERT_TRUE(chooser);
    EXPECT_TRUE(DesktopSession::wait([&] {
        g_autofree char* name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
        return name && name == std::filesystem::current_path() / "b.md";
    }));
    EXPECT_EQ(given_up, 1);
    DesktopSession::act("key Escape");
    EXPECT_TRUE(DesktopSession::wait([&] { return given_up == 2; }));

    save("c.md");  // and who closes the window has nobody left to answer
    destroy_window("main");
    open(options("main"));
    EXPECT_TRUE(DesktopSession::wait([&] { return given_up == 3; }));
}

TEST_F(Windows, FileDialogsAreNoLargerThanTheScreen) {
    open(options("main"));
    g_object_set(gtk_settings_get_default(), "gtk-font-name", "Sans 20", nullptr);  // they grow with the font
    GSettings* remembered = g_settings_new("org.gtk.Settings.FileChooser");
    for (bool save : {true, false}) {
        g_settings_reset(remembered, "window-size");  // that of an earlier one
        bool answered = false;
        choose_files({.window = "main", .save = save}, [&](auto) { answered = true; });
        GtkWidget* chooser = active_dialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
        ASSERT_TRUE(chooser);
        EXPECT_LE(gtk_widget_get_allocated_height(chooser), 960);
        DesktopSession::act("key Escape");
        EXPECT_TRUE(DesktopSession::wait([&] { return answered; }));
    }
    g_object_unref(remembered);
    gtk_settings_reset_property(gtk_settings_get_default(), "gtk-font-name");
}

TEST_F(Windows, FollowTheScaleOfTheDesktop) {
    for (int scale : {2, 1}) {
        gdk_x11_display_set_window_scale(gdk_display_get_default(), scale);
        EXPECT_EQ(desktop_scale(), scale);
    }
}

// It asks for the words only when it gets round to them.
TEST_F(Windows, AScreenReaderIsToldEachOfSeveralNews) {
    static std::set<AtkObject*> shown;
    auto note = [](GSignalInvocationHint*, guint, const GValue* values, gpointer) -> gboolean {
        shown.insert(ATK_OBJECT(g_value_get_object(values)));
        return TRUE;
    };
    const guint signal = g_signal_lookup("state-change", ATK_TYPE_OBJECT);
    const gulong hook = g_signal_add_emission_hook(signal, 0, note, nullptr, nullptr);
    say("Вебхук не удался");
    say("Готово");
    g_signal_remove_emission_hook(signal, hook);
    std::vector<std::string> told;
    for (AtkObject* notification : shown) told.emplace_back(atk_object_get_name(notification));
    EXPECT_THAT(told, testing::UnorderedElementsAre("Вебхук не удался", "Готово"));
}

}  // namespace
