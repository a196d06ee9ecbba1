#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <vector>

#include "platform/spotlight.h"
#include "platform/windows.h"

using WebKitURISchemeRequest = struct _WebKitURISchemeRequest;
using WebKitWebView = struct _WebKitWebView;

// What the GTK files of this folder share about a window. Main thread only.
namespace platform::native {

struct Window {
    WindowOptions options;
    GtkWindow* window = nullptr;
    WebKitWebView* view = nullptr;    // none while it waits without its page
    std::function<void()> minimised;  // what is to be done then

    // The last press of a mouse button: a window is moved and resized from it.
    GdkEventButton press{};
    bool pressed = false;
    std::optional<std::string> drag;  // asked for, begins when the pointer moves: the edge, "" is the window
    Rect drag_start{};

    Point position{};  // as last reported
    bool has_page_api = false;
    bool page_started = false;             // its page API takes events
    std::vector<std::string> call_slices;  // of a long call that is still arriving
    std::vector<std::string> waiting_events;
    std::vector<int64_t> page_crashes;
    std::shared_ptr<bool> page_answered;  // since the last click

    cairo_region_t* shape = nullptr;  // of a transparent window without a compositor
    bool shape_asked = false;
    Size configured{};
    bool page_seen = false;             // it has drawn something
    cairo_region_t* outline = nullptr;  // the shape, where it is told
    cairo_surface_t* still = nullptr;   // of the screen behind it
    std::optional<Spotlight> spotlight;

    Window() = default;
    Window(const Window&) = delete;
    ~Window() {
        cairo_region_destroy(shape);
        cairo_region_destroy(outline);
        cairo_surface_destroy(still);
    }
};

// Windows belong to the main thread. A wrong caller is named in the log, and ends a test build at once.
Window* find_window(const std::string& label,
                    const std::source_location& caller = std::source_location::current());
std::vector<Window*> all_windows();

// web_view.cpp
WebKitWebView* make_web_view(Window& window);  // not yet loaded
void load_page(Window& window);

// page_calls.cpp
void hear_calls(Window& window);  // of its page
void answer_request(WebKitURISchemeRequest* request, gpointer);
void forget_replies(const std::string& label);

// page_events.cpp
void send_waiting_events(Window& window);
void deliver_events();  // now, to all windows

// new_window.cpp
GtkWindow* new_window(const WindowOptions& options);  // still without its page

// monitors.cpp
void follow_scale();  // once, before the first window
Rect rect_of(const GdkRectangle& area, double scale = 1);
// What fits into the free part of the monitor on which GTK centres a window. Some window managers leave a
// larger one as it is, with its lower end out of reach.
Size largest_window(bool framed);

// window_drag.cpp
void listen_for_drags(Window& window);
void begin_drag(Window& window, std::string edge);  // "North", "SouthEast"; "" moves the window

// shape.cpp
void cut_out_transparency(Window& window);
void hide_until_page_seen(Window& window);  // before it is shown

// file_drop.cpp
void accept_files(Window& window);

}  // namespace platform::native
