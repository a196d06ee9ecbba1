#include "platform/screen.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <mutex>

#include "desktop_session.h"
#include "platform/machine.h"

// After the test library, whose names its macros would break.
#include <gdk/gdkx.h>
#include <xcb/screensaver.h>

#include "platform/linux/backdrop.h"
#include "platform/linux/picture_maker.h"
#include "platform/linux/x11.h"
#include "platform/windows.h"

using namespace platform;

namespace {

// A window of another program, filled with one colour.
struct Patch {
    Patch(const std::string& title, const std::string& colour, const std::string& place) {
        DesktopSession::get();
        auto started =
            base::Process::start({.program = "xterm",
                                  .arguments = {"-ms", "black", "-T", title, "-bg", colour, "-fg", colour,
                                                "-cr", colour, "-geometry", place, "-e", "sleep 3000"}});
        EXPECT_TRUE(started);
        program.push_back(std::move(*started));
        EXPECT_TRUE(DesktopSession::wait([&] { return find().has_value(); }));
        DesktopSession::settle();
        window = *find();
    }
    std::optional<ScreenWindow> find() const {
        for (const ScreenWindow& window : screen().windows())
            if (window.process == program[0].id()) return window;
        return std::nullopt;
    }
    std::vector<base::Process> program;
    ScreenWindow window;
};

// Keeps the newest picture.
class Viewer {
public:
    explicit Viewer(const ScreenRequest& request) : width_(request.width), height_(request.height) {
        auto started =
            screen().record(request, {[this](const Picture& picture) {
                                          std::lock_guard lock(mutex_);
                                          bytes_.assign(picture.bytes.begin(), picture.bytes.end());
                                          EXPECT_GT(picture.time, std::exchange(time_, picture.time));
                                          // The blue of the middle row.
                                          auto row = picture.bytes.subspan(
                                              static_cast<size_t>(width_ * (height_ + height_ / 4)),
                                              static_cast<size_t>(width_));
                                          for (size_t x = 0; x < row.size(); x += 2)
                                              bluest_ = std::max(bluest_.load(), row[x]);
                                          ++count_;
                                      },
                                      [this](base::Error reason) {
                                          std::lock_guard lock(mutex_);
                                          lost_ = std::move(reason.text);
                                      }});
        EXPECT_TRUE(started) << started.error().text;
        if (started) stream_ = std::move(*started);
    }
    // Waits for a picture, taken after now, with this colour at the point.
    testing::AssertionResult shows(int x, int y, const std::string& colour) {
        int seen = count();
        bool came = DesktopSession::wait([&] { return count() >= seen + 2 && at(x, y) == colour; });
        return testing::AssertionResult(came) << at(x, y);
    }
    // Brightness, blue and red of a point, in tens.
    std::string at(int x, int y) {
        std::lock_guard lock(mutex_);
        if (bytes_.size() != static_cast<size_t>(width_ * height_ * 3 / 2)) return "no picture";
        const uint8_t* colour = &bytes_[static_cast<size_t>(width_ * height_ + y / 2 * width_ + x / 2 * 2)];
        return fmt::format("{} {} {}", (bytes_[static_cast<size_t>(y * width_ + x)] + 5) / 10,
                           (colour[0] + 5) / 10, (colour[1] + 5) / 10);
    }
    int darkest() {
        EXPECT_TRUE(DesktopSession::wait([&] { return count() > 0; }));
        std::lock_guard lock(mutex_);
        return *std::min_element(bytes_.begin(), bytes_.begin() + width_ * height_);
    }
    int bluest() { return bluest_.exchange(0); }  // of all frames since the last call
    int count() {
        std::lock_guard lock(mutex_);
        return count_;
    }
    std::string lost() {
        std::lock_guard lock(mutex_);
        return lost_;
    }

private:
    int width_, height_;
    std::mutex mutex_;
    std::vector<uint8_t> bytes_;
    int count_ = 0;
    std::chrono::steady_clock::time_point time_;
    std::atomic<uint8_t> bluest_ = 0;
    std::string lost_;
    std::unique_ptr<PictureStream> stream_;
};

// Of BT.709, as Viewer tells them.
constexpr const char *kRed = "6 10 24", *kGreen = "17 4 3", *kBlue = "3 24 12", *kBlack = "2 13 13";

TEST(Screen, ListsDisplaysWindowsAndThePointer) {
    Patch back("back", "#ff0000", "40x10+100+100"), front("front", "#00ff00", "40x10+150+150");
    auto displays = screen().displays();
    ASSERT_EQ(displays.size(), 1u);
    EXPECT_TRUE(displays[0].is_main);
    EXPECT_EQ(displays[0].area.width, 1600);

    auto windows = screen().windows();
    ASSERT_EQ(windows.size(), 2u);
    EXPECT_EQ(windows[0].title, "front");
    EXPECT_EQ(windows[0].program, "XTerm");
    EXPECT_EQ(windows[1].number, back.window.number);
    DesktopSession::run("xdotool", fmt::format("windowactivate --sync {}", back.window.number));
    EXPECT_TRUE(eventually([] { return screen().windows()[0].title == "back"; }));
    DesktopSession::run("xdotool", fmt::format("windowminimize --sync {}", back.window.number));
    EXPECT_TRUE(eventually([] { return screen().windows().size() == 1; }));
    EXPECT_TRUE(screen().window(back.window.number)) << "minimised isn't closed";
    EXPECT_FALSE(screen().window(1));

    DesktopSession::act("mousemove 200 200 mousedown 3");
    auto pointer = screen().pointer();
    DesktopSession::act("mouseup 3");
    ASSERT_TRUE(pointer);
    EXPECT_EQ(pointer->place.x, 200);
    EXPECT_TRUE(pointer->right && !pointer->left && !pointer->middle);
}

TEST(Screen, ReadsTitlesInOldEncodings) {
    Patch patch("plain", "#ff0000", "40x10+100+100");
    native::XServer server;
    const auto window = static_cast<xcb_window_t>(patch.window.number);
    xcb_delete_property(server.get(), window, server.atom("_NET_WM_NAME"));
    for (const auto& [type, bytes, title] : std::initializer_list<std::array<std::string, 3>>{
             {"STRING", "caf\xe9", "café"},
             {"STRING", "Окно", "Окно"},
             {"COMPOUND_TEXT", "1 \x1b-L\xbe\xda\xdd\xde \x1b-A\xe9", "1 Окно é"},
             {"COMPOUND_TEXT", "a \x1b%G—\x1b%@ b", "a — b"},
             {"COMPOUND_TEXT", "\x1b$(B'0'\\'_'`\x1b(B 2", "Окно 2"}}) {
        xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, server.atom(type),
                            8, static_cast<uint32_t>(bytes.size()), bytes.data());
        ASSERT_TRUE(server.box_of(window));  // it has arrived
        EXPECT_EQ(screen().window(window)->title, title);
    }
}

TEST(Screen, AnOddSizeIsCutAndNotBlurred) {
    std::vector<uint8_t> stripes(4 * 101 * 3);
    for (size_t i = 0; i < stripes.size(); ++i) stripes[i] = i / 4 % 101 % 2 ? 255 : 0;
    native::PictureMaker maker(100, 2);
    const Picture picture = maker.make({stripes.data(), 4 * 101, 101, 3}, {});
    for (size_t i = 0; i < 200; ++i) ASSERT_EQ(picture.bytes[i], i % 2 ? 235 : 16) << i;
}

// One of ours, blue.
GtkWidget* show_panel(double x, double y) {
    GtkWidget* panel = gtk_window_new(GTK_WINDOW_POPUP);
    gtk_window_move(GTK_WINDOW(panel), static_cast<int>(x), static_cast<int>(y));
    gtk_window_resize(GTK_WINDOW(panel), 100, 80);
    GtkCssProvider* style = gtk_css_provider_new();
    gtk_css_provider_load_from_data(style, "window { background: #0000ff; }", -1, nullptr);
    gtk_style_context_add_provider(gtk_widget_get_style_context(panel), GTK_STYLE_PROVIDER(style),
                                   GTK_STYLE_PROVIDER_PRIORITY_USER);
    g_object_unref(style);
    gtk_widget_show(panel);
    gtk_test_widget_wait_for_draw(panel);
    DesktopSession::settle();
    return panel;
}

// As most programs have it: the server then paints nothing by itself.
void take_background(native::XServer& server, xcb_window_t window) {
    const uint32_t none = XCB_BACK_PIXMAP_NONE;
    xcb_change_window_attributes(server.get(), window, XCB_CW_BACK_PIXMAP, &none);
    native::Answer<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(server.get(), xcb_query_tree(server.get(), window), nullptr));
    if (!tree) return;
    for (int i = 0; i < xcb_query_tree_children_length(tree.get()); ++i)
        take_background(server, xcb_query_tree_children(tree.get())[i]);
}

// Until the program below has painted what was covered, the server has only our window there.
TEST(Screen, NotEvenTheFirstPictureHasOurOwnWindows) {
    for (const bool at_the_edge : {false, true}) {
        Patch red("red", "#ff0000", "60x20+200+200");
        const Rect place = red.window.place;
        native::remember_backdrop();
        const double x = place.x + (at_the_edge ? place.width - 25 : 100);
        GtkWidget* panel = show_panel(x, place.y + 60);
        native::XServer server;
        take_background(server, static_cast<xcb_window_t>(red.window.number));
        ::kill(red.program[0].id(), SIGSTOP);
        Viewer viewer({.area = {x - 50, place.y + 50, 200, 100}, .width = 200, .height = 100});
        ::kill(red.program[0].id(), SIGCONT);
        EXPECT_TRUE(viewer.shows(60, 50, kRed));
        EXPECT_LT(viewer.bluest(), 200) << at_the_edge;
        gtk_widget_destroy(panel);
    }
}

TEST(Screen, ShowsAnAreaWithoutOurOwnWindows) {
    Patch red("red", "#ff0000", "60x20+200+200");
    Rect place = red.window.place;
    // As wide as twice its height, in a square picture: black above and below.
    Viewer viewer({.area = {place.x + 50, place.y + 50, 200, 100}, .width = 200, .height = 200});
    EXPECT_TRUE(viewer.shows(100, 100, kRed));
    EXPECT_TRUE(viewer.shows(100, 20, kBlack));

    GtkWidget* panel = show_panel(place.x + 100, place.y + 60);
    Viewer with_panel({.area = {place.x + 50, place.y + 50, 200, 100},
                       .width = 200,
                       .height = 100,
                       .own_window = GDK_WINDOW_XID(gtk_widget_get_window(panel))});
    EXPECT_TRUE(with_panel.shows(100, 50, kBlue));
    EXPECT_TRUE(viewer.shows(100, 100, kRed)) << "the panel isn't there";

    viewer.bluest();
    for (int i = 0; i < 150; ++i) {
        gtk_window_move(GTK_WINDOW(panel), static_cast<int>(place.x) + 40 + i * 37 % 150,
                        static_cast<int>(place.y) + 60);
        DesktopSession::pause(10);
    }
    EXPECT_LT(viewer.bluest(), 200) << "nor is it while it moves";

    gdk_window_set_opacity(gtk_widget_get_window(panel), 0.5);
    EXPECT_TRUE(DesktopSession::wait([] { return std::abs(screen().windows().at(0).opacity - 0.5) < 0.01; }));
    EXPECT_THAT(screen().windows(), testing::ElementsAre(testing::Field(&ScreenWindow::ordinary, false),
                                                         testing::Field(&ScreenWindow::ordinary, true)));

    EXPECT_FALSE(screen().windows().at(0).in_front);
    native::XServer server;
    const xcb_atom_t above = server.atom("_NET_WM_STATE_ABOVE");
    xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, GDK_WINDOW_XID(gtk_widget_get_window(panel)),
                        server.atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1, &above);
    xcb_flush(server.get());
    EXPECT_TRUE(DesktopSession::wait([] { return screen().windows().at(0).in_front; }));
    gtk_widget_destroy(panel);
    gdk_display_sync(gdk_display_get_default());

    EXPECT_FALSE(screen().record({.area = {5000, 0, 100, 100}, .width = 100, .height = 100}, {}));
}

TEST(Screen, FollowsADisplayToAnotherPlaceAndSize) {
    Patch red("red", "#ff0000", "100x50+0+0"), green("green", "#00ff00", "100x50+800+0");
    auto put = [](const std::string& name, const std::string& place) {
        DesktopSession::run("xrandr", "--delmonitor " + name);
        DesktopSession::run("xrandr", fmt::format("--setmonitor {} {} none", name, place));
    };
    put("left", "800/200x1000/250+0+0");
    put("right", "800/200x1000/250+800+0");
    const platform::Display chosen = screen().displays().at(0);
    ASSERT_EQ(chosen.area.width, 800);
    Viewer viewer({.area = chosen.area, .display = chosen.id, .width = 80, .height = 100});
    EXPECT_TRUE(viewer.shows(20, 20, kRed));

    DesktopSession::run("xrandr", "--delmonitor left");
    DesktopSession::pause(200);
    const int before = viewer.count();
    DesktopSession::pause(200);
    EXPECT_EQ(viewer.count(), before) << "something else is filmed there";
    put("left", "400/100x500/125+800+0");
    EXPECT_EQ(std::ranges::count(screen().displays(), chosen.id, &platform::Display::id), 0) << "a mirror";
    EXPECT_TRUE(screen().display(chosen.id));
    EXPECT_TRUE(viewer.shows(20, 20, kGreen));
    EXPECT_EQ(viewer.lost(), "");
    for (const char* name : {"left", "right"})
        DesktopSession::run("xrandr", fmt::format("--delmonitor {}", name));
}

TEST(Screen, ShowsAWindowWhateverCoversItUntilItCloses) {
    Patch green("green", "#00ff00", "60x20+300+300");
    ScreenRequest request{.window = green.window.number, .width = 400, .height = 200};
    Viewer viewer(request);
    EXPECT_TRUE(viewer.shows(200, 100, kGreen));
    Patch cover("cover", "#ff0000", "100x40+200+200");
    EXPECT_TRUE(viewer.shows(200, 100, kGreen));
    DesktopSession::run(
        "xdotool", fmt::format("windowmove {0} 20 20 windowsize --sync {0} 300 500", green.window.number));
    DesktopSession::settle();
    EXPECT_TRUE(viewer.shows(200, 100, kGreen));
    EXPECT_TRUE(viewer.shows(10, 100, kBlack)) << "now it is high";

    auto start = std::chrono::steady_clock::now();
    int before = viewer.count();
    EXPECT_TRUE(DesktopSession::wait([&] { return viewer.count() >= before + 15; }));
    EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(400))
        << "30 frames a second at most";
    green.program.clear();
    EXPECT_TRUE(DesktopSession::wait([&] { return viewer.lost() == "окно закрыто"; })) << viewer.lost();
    EXPECT_FALSE(screen().record(request, {}));
}

TEST(Screen, AFrameThatOnlyACompositorPaintsIsLeftOut) {
    Patch green("green", "#00ff00", "60x20+300+300");
    native::XServer server;
    const xcb_window_t manager = server.numbers(server.root(), "_NET_SUPPORTING_WM_CHECK").at(0);
    auto call_it = [&](const std::string& name) {
        xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, manager, server.atom("_NET_WM_NAME"),
                            server.atom("UTF8_STRING"), 8, static_cast<uint32_t>(name.size()), name.data());
        ASSERT_EQ(server.text(manager, "_NET_WM_NAME"), name);
    };
    const std::string name = server.text(manager, "_NET_WM_NAME");
    call_it("KWin");
    const auto [place, filmed] = std::pair(screen().windows()[0].place, screen().windows()[0].filmed);
    EXPECT_EQ(place, green.window.place);
    EXPECT_LT(filmed.height, place.height);
    Viewer viewer({.window = green.window.number,
                   .width = static_cast<int>(filmed.width),
                   .height = static_cast<int>(filmed.height)});
    EXPECT_TRUE(viewer.shows(20, 4, kGreen));  // beside the text cursor
    call_it(name);
    EXPECT_TRUE(DesktopSession::wait([&] { return viewer.at(20, 4) != kGreen; }));
}

// As desktops do that paint it in their compositor.
TEST(Screen, RemembersAWallpaperThatNobodyTells) {
    DesktopSession::get();
    native::XServer server;
    auto paint = [&](uint32_t colour) {
        xcb_change_window_attributes(server.get(), server.root(), XCB_CW_BACK_PIXEL, &colour);
        xcb_clear_area(server.get(), 0, server.root(), 0, 0, 0, 0);
        ASSERT_TRUE(server.box_of(server.root()));  // it is done
    };
    paint(0x0000ff);
    ASSERT_TRUE(create_window({.label = "main", .page = "index.html", .position = Point{0, 0}}));
    GtkWidget* panel = gtk_window_new(GTK_WINDOW_POPUP);
    gtk_window_move(GTK_WINDOW(panel), 100, 100);
    gtk_window_resize(GTK_WINDOW(panel), 100, 100);
    gtk_widget_show(panel);
    DesktopSession::settle();
    destroy_window("main");
    DesktopSession::settle();
    Viewer viewer({.area = {100, 100, 100, 100}, .width = 100, .height = 100});
    EXPECT_TRUE(viewer.shows(50, 50, kBlue));
    gtk_widget_destroy(panel);
    DesktopSession::settle();
    paint(0);
}

TEST(Screen, StaysOnWhileItIsHeld) {
    DesktopSession::get();
    native::XServer server;
    auto is_blank = [&] {
        native::Answer<xcb_screensaver_query_info_reply_t> saver(xcb_screensaver_query_info_reply(
            server.get(), xcb_screensaver_query_info(server.get(), server.root()), nullptr));
        return saver->state == XCB_SCREENSAVER_STATE_ON;
    };
    std::optional<ScreenAwake> awake("Запись экрана");
    xcb_force_screen_saver(server.get(), XCB_SCREEN_SAVER_RESET);
    xcb_set_screen_saver(server.get(), 1, 0, XCB_BLANKING_DEFAULT, XCB_EXPOSURES_DEFAULT);  // after a second
    EXPECT_FALSE(DesktopSession::wait(is_blank, 2000));
    awake.reset();
    EXPECT_TRUE(DesktopSession::wait(is_blank));
    xcb_set_screen_saver(server.get(), 0, 0, XCB_BLANKING_DEFAULT, XCB_EXPOSURES_DEFAULT);
    xcb_force_screen_saver(server.get(), XCB_SCREEN_SAVER_RESET);
    EXPECT_FALSE(is_blank());
}

TEST(Screen, DrawsThePointerWhenAsked) {
    Patch white("white", "#ffffff", "60x20+300+300");
    DesktopSession::act("mousemove 400 400");
    ScreenRequest request{.area = {380, 380, 40, 40}, .width = 40, .height = 40};
    EXPECT_GT(Viewer(request).darkest(), 230);
    request.pointer = true;
    EXPECT_LT(Viewer(request).darkest(), 100);
}

}  // namespace
