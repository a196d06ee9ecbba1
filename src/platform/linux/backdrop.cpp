#include "platform/linux/backdrop.h"

#include <atomic>
#include <chrono>
#include <utility>

#include "platform/linux/seen_windows.h"

namespace platform::native {

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto kFades = std::chrono::milliseconds(500);

std::atomic<Backdrop> remembered;
Clock::time_point panel_hidden;

xcb_xfixes_region_t free_part(XServer& server, const Box& desktop) {
    xcb_connection_t* x = server.get();
    const xcb_xfixes_region_t free = xcb_generate_id(x), taken = xcb_generate_id(x);
    auto set = [&](xcb_xfixes_region_t region, const Box& box) {
        const xcb_rectangle_t place{static_cast<int16_t>(box.x), static_cast<int16_t>(box.y),
                                    static_cast<uint16_t>(box.width), static_cast<uint16_t>(box.height)};
        xcb_xfixes_set_region(x, region, box.is_empty() ? 0 : 1, &place);
    };
    xcb_xfixes_create_region(x, free, 0, nullptr);
    xcb_xfixes_create_region(x, taken, 0, nullptr);
    set(free, desktop);
    for (const SeenWindow& seen : seen_windows(server)) {
        const auto window = whole_window(server, seen.window);
        if (!window) continue;
        set(taken, common(window->place, desktop));
        xcb_xfixes_subtract_region(x, free, taken, free);
    }
    xcb_xfixes_destroy_region(x, taken);
    return free;
}

Backdrop make_empty(XServer& server, const Box& desktop) {
    const Backdrop made{xcb_generate_id(server.get()), xcb_generate_id(server.get())};
    xcb_create_pixmap(server.get(), server.screen().root_depth, made.picture, server.root(),
                      static_cast<uint16_t>(desktop.width), static_cast<uint16_t>(desktop.height));
    xcb_xfixes_create_region(server.get(), made.known, 0, nullptr);
    return made;
}

}  // namespace

Backdrop backdrop() {
    return remembered;
}

void on_panel_hidden() {
    panel_hidden = Clock::now();
}

void remember_backdrop() {
    static XServer server;
    static Box size;
    if (!server.works() || !server.numbers(server.root(), "_XROOTPMAP_ID").empty()) return;
    const auto desktop = server.box_of(server.root());
    if (!desktop) return;
    xcb_connection_t* x = server.get();
    if (std::exchange(size, *desktop) != *desktop) {
        xcb_xfixes_query_version(x, 5, 0);
        const Backdrop old = remembered.exchange(make_empty(server, *desktop));
        if (old.picture) {
            xcb_free_pixmap(x, old.picture);
            xcb_xfixes_destroy_region(x, old.known);
        }
    }
    const auto [picture, known] = remembered.load();
    const xcb_xfixes_region_t seen = free_part(server, *desktop);
    if (Clock::now() - panel_hidden < kFades) xcb_xfixes_subtract_region(x, seen, known, seen);
    xcb_xfixes_union_region(x, known, seen, known);
    const xcb_gcontext_t pen = xcb_generate_id(x);
    const uint32_t with_windows = XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS;
    xcb_create_gc(x, pen, picture, XCB_GC_SUBWINDOW_MODE, &with_windows);
    xcb_xfixes_set_gc_clip_region(x, pen, seen, 0, 0);
    xcb_copy_area(x, server.root(), picture, pen, 0, 0, 0, 0, static_cast<uint16_t>(desktop->width),
                  static_cast<uint16_t>(desktop->height));
    xcb_free_gc(x, pen);
    xcb_xfixes_destroy_region(x, seen);
    // Done before the panel comes. Events and errors of windows that went are of no interest.
    Answer<xcb_get_input_focus_reply_t> done(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
    while (Answer<xcb_generic_event_t> event{xcb_poll_for_event(x)}) continue;
}

}  // namespace platform::native
