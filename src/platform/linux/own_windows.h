#pragma once

#include <xcb/render.h>

#include <set>
#include <vector>

#include "platform/linux/shared_pixels.h"
#include "platform/linux/x11.h"

namespace platform::native {

// Takes this program's windows out of pictures of the desktop: draws there what lies under them.
class OwnWindows {
public:
    OwnWindows(XServer& server, xcb_window_t kept);  // kept: the one that stays in the picture, 0: none

    void on_event(const xcb_generic_event_t& event);
    // From the pixels of that part of the desktop. False while nobody knows what is below.
    bool remove_from(uint8_t* pixels, const Box& place);

private:
    struct Window {
        xcb_window_t number;
        Box place;
        xcb_visualid_t visual;
        std::vector<Box> shape{};  // of one of ours, from its corner
    };
    // Where one of ours has been. The screen shows it there until what lay below has been drawn again.
    struct Trace {
        Box place;
        int frames_left;
    };
    // What the server had below one of ours when it began to keep that: still our own pixels.
    struct Unpainted {
        Box place;
        std::vector<Box> covered{};
        std::vector<uint8_t> pixels{};  // of these
        int frames_left;
    };
    void look();
    std::vector<Box> shape_of(xcb_window_t window);
    void leave_traces();
    void clear(uint8_t* pixels, const Box& place, const Box& part);
    xcb_render_pictformat_t format_of(xcb_visualid_t visual) const;  // the name that drawing has for it
    bool read_below(const Box& part);                                // into pixels_
    void draw_below(const Box& part, xcb_pixmap_t picture);
    std::vector<uint8_t> covered_pixels(const Unpainted& part) const;
    void note_unpainted(const Box& place);
    bool is_painted(Unpainted& part);

    XServer& server_;
    SharedPixels pixels_;
    xcb_window_t kept_;
    Answer<xcb_render_query_pict_formats_reply_t> formats_;
    bool changed_ = true;
    std::vector<Window> ours_, others_;  // that can be seen; the lowest first
    std::vector<Window> moves_;          // of all windows since the last frame
    std::vector<Trace> traces_;
    std::vector<Unpainted> unpainted_;
    std::set<xcb_window_t> whole_;  // the server keeps all of them, whatever covers them
    std::vector<Box> newly_kept_;   // what was read of them when that began
};

}  // namespace platform::native
