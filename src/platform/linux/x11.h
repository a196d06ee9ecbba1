#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform::native {

inline constexpr uint8_t kNoKey = 8;  // a key code that no keyboard has and that never gets a meaning from us

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Answer = std::unique_ptr<T, Free>;

struct Box {
    int x = 0, y = 0, width = 0, height = 0;
    bool is_empty() const { return width <= 0 || height <= 0; }
    bool operator==(const Box&) const = default;
};
Box common(const Box& a, const Box& b);

// A connection of its own to the display, for one thread at a time. Windows of other programs go at any
// moment: a question about one that has gone has no answer.
class XServer {
public:
    XServer();
    ~XServer() { xcb_disconnect(connection_); }
    XServer(const XServer&) = delete;

    bool works() const { return screen_ && !xcb_connection_has_error(connection_); }
    xcb_connection_t* get() const { return connection_; }
    xcb_window_t root() const { return screen_->root; }
    const xcb_screen_t& screen() const { return *screen_; }

    std::vector<uint32_t> numbers(xcb_window_t window, const char* property);
    std::string text(xcb_window_t window, const char* property);
    xcb_atom_t atom(const std::string& name);
    int process_of(xcb_window_t window);                 // as the kernel tells the server; 0 when it can't
    std::optional<Box> box_of(xcb_drawable_t drawable);  // within the window that holds it
    // How the pixels of a window are made; 0 when it isn't shown or has none.
    xcb_visualid_t shown_visual(xcb_window_t window);
    bool is_shown(xcb_window_t window) { return shown_visual(window) != 0; }
    std::vector<xcb_window_t> top_windows();   // the lowest first
    xcb_window_t top_of(xcb_window_t window);  // the one on the desktop that holds it; 0 when it is gone

private:
    Answer<xcb_get_property_reply_t> property(xcb_window_t window, const char* name);

    xcb_connection_t* connection_;
    xcb_screen_t* screen_ = nullptr;
    std::map<std::string, xcb_atom_t> atoms_;
};

}  // namespace platform::native
