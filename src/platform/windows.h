#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

// Windows by label, each with one web view that shows one of our pages. Main thread only.
// Calls for a label that names no window do nothing. The program outlives the last window.
namespace platform {

struct Point {
    double x = 0, y = 0;
};
struct Size {
    double width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Rect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

enum class WindowKind {
    normal,
    panel,      // takes no focus, stays on top and on all desktops
    key_panel,  // the same, but may take the keyboard
};

// Sizes and positions are logical points.
struct WindowOptions {
    std::string label;
    std::string page;  // "index.html", "frame.html?soon&1"
    std::string title;
    Size size{800, 600};
    Size minimum{};                 // 0: none
    std::optional<Point> position;  // centred when missing
    WindowKind kind = WindowKind::normal;
    bool framed = false;  // with the system's title bar
    bool resizable = true;
    bool transparent = false;  // see screen_is_composited
    bool visible = true;
    bool minimised = false;      // without its page, see release_page
    bool aside = false;          // comes without the keyboard
    bool accepts_files = false;  // dropped files reach the page
    bool skips_taskbar = false;
    bool follows_text = false;  // a panel's page is shown text_scale() times as large, else as it is
    bool needs_webgl = false;   // other pages have it only with a graphics card
    // Its page changes what shines through. Without a graphics card, where the web view else paints each
    // frame over the last one, that is slower.
    bool translucent = false;
    std::string start_script;  // runs before the page's scripts
    // Shows this outside page (https) instead of ours: with a cookie store of its own that ends with the
    // window, without the page API, so that it can call nothing.
    std::string foreign_address;

    bool is_panel() const { return kind != WindowKind::normal; }
};

struct WindowEvents {
    std::function<bool(const std::string& label)> close_requested;  // true: the window may go
    std::function<void(const std::string& label, Point position)> moved;
    std::function<void(const std::string& label)> destroyed;
    std::function<void(const std::string& label)> wants_page;  // one without a page was brought back
};
void set_window_events(WindowEvents events);

// An error when the label is taken. One without a page gets it, and comes back.
base::Result<> create_window(const WindowOptions& options);
bool window_exists(const std::string& label);
std::vector<std::string> window_labels();
void show_window(const std::string& label);  // also out of the minimised state
void hide_window(const std::string& label);
void minimise_window(const std::string& label, std::function<void()> done = {});
// The page goes, and the minimised window stays for the user to bring it back. One that he has brought back
// meanwhile gets its page anew.
void release_page(const std::string& label);
bool has_page(const std::string& label);
void toggle_maximise_window(const std::string& label);
void focus_window(const std::string& label);   // raises it and takes the focus, even a panel
void raise_window(const std::string& label);   // in front, without the focus
void request_close(const std::string& label);  // asks close_requested, as the window's own button does
// The page hears F20 let go behind all keys that are still on their way to it. Nothing acts on that, and no
// input method takes it for a part of what is being composed.
void release_last_key(const std::string& label);
void destroy_window(const std::string& label);
bool window_visible(const std::string& label);
bool window_maximised(const std::string& label);
bool window_fullscreen(const std::string& label);
std::optional<Rect> window_place(const std::string& label);  // outer position and size
void move_window(const std::string& label, Point position);
void resize_window(const std::string& label, Size size);
void set_click_through(const std::string& label, bool on);
// The mouse reaches only these parts, counted from the window's corner; elsewhere it goes to what lies below.
// Until the next call of this or of set_click_through.
void set_input_shape(const std::string& label, const std::vector<Rect>& parts);

struct RoundedRect {
    Rect rect;
    double radius = 0;
};
// What stays of a transparent window where no compositor runs. Without it the page is looked at for that,
// which takes a moment.
void set_outline(const std::string& label, const std::vector<RoundedRect>& parts);
// For a hidden transparent window that is about to cover this place. Where no compositor runs, what the
// screen shows there now shines through its page until it is hidden again.
void freeze_behind(const std::string& label, const Rect& place);

struct Cookie {
    std::string name, value, domain, path;
    int64_t expires = 0;  // Unix seconds; 0: with the session
    bool secure = false, http_only = false;
};
// Of a foreign page.
void read_cookies(const std::string& label, std::function<void(std::vector<Cookie>)> done);

void say(const std::string& text);  // through the user's screen reader, whichever window has the focus

uint64_t window_number(const std::string& label);  // the system's number (X11 id), 0 when unknown

struct Monitor {
    std::string name;
    Rect area;       // physical pixels
    Rect work_area;  // without bars of the desktop
    double scale = 1;
    bool main = false;
};
std::vector<Monitor> monitors();  // the main one first
// How much larger than usual the desktop's text was when the program started: 1 to 2. Main thread only.
double text_scale();
double desktop_scale();  // pixels per point, as it is now; from any thread
// Without a compositor nothing shines through a transparent window: its clear parts are cut
// out, the rest is opaque.
bool screen_is_composited();

}  // namespace platform
