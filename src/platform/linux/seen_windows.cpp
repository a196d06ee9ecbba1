#include "platform/linux/seen_windows.h"

#include <algorithm>

namespace platform::native {

namespace {

// Some window managers keep minimised windows and those of other desktops mapped.
bool is_put_away(XServer& server, xcb_window_t window) {
    if (is_in(server.numbers(window, "_NET_WM_STATE"), server.atom("_NET_WM_STATE_HIDDEN"))) return true;
    auto desktop = server.numbers(window, "_NET_WM_DESKTOP"),
         shown = server.numbers(server.root(), "_NET_CURRENT_DESKTOP");
    return !desktop.empty() && !shown.empty() && desktop[0] != shown[0] && desktop[0] != UINT32_MAX;
}

// KWin draws title bars in its compositor only: its frames hold what lay in that memory before, which are
// pieces of other windows.
bool paints_frames(XServer& server) {
    auto manager = server.numbers(server.root(), "_NET_SUPPORTING_WM_CHECK");
    return manager.empty() || server.text(manager[0], "_NET_WM_NAME") != "KWin";
}

std::optional<Box> place_within(XServer& server, xcb_window_t window, xcb_window_t outer) {
    auto box = server.box_of(window);
    Answer<xcb_translate_coordinates_reply_t> corner(xcb_translate_coordinates_reply(
        server.get(), xcb_translate_coordinates(server.get(), window, outer, 0, 0), nullptr));
    if (!box || !corner) return std::nullopt;
    return Box{corner->dst_x, corner->dst_y, box->width, box->height};
}

}  // namespace

std::vector<SeenWindow> seen_windows(XServer& server) {
    std::map<xcb_window_t, xcb_window_t> framed;
    for (xcb_window_t window : server.numbers(server.root(), "_NET_CLIENT_LIST"))
        framed[server.top_of(window)] = window;
    const bool frames_painted = paints_frames(server);
    std::vector<SeenWindow> seen;
    for (xcb_window_t top : server.top_windows()) {
        const auto found = framed.find(top);
        const xcb_window_t window = found == framed.end() ? top : found->second;
        if (server.is_shown(window) && !is_put_away(server, window))
            seen.push_back({top, window, frames_painted ? top : window});
    }
    return seen;
}

std::optional<Box> place_of(XServer& server, xcb_window_t window) {
    return place_within(server, window, server.root());
}

bool is_in(const std::vector<uint32_t>& list, uint32_t value) {
    return std::ranges::find(list, value) != list.end();
}

std::optional<Part> whole_window(XServer& server, xcb_window_t window) {
    const xcb_window_t top = server.top_of(window);
    const auto outer = server.box_of(top);
    const auto own = place_within(server, window, top);
    if (!outer || !own) return std::nullopt;
    Part part{top, *outer, {0, 0, outer->width, outer->height}};
    // Programs that draw their own title bar draw a shadow around it as well.
    if (auto shadow = server.numbers(window, "_GTK_FRAME_EXTENTS"); shadow.size() == 4) {
        auto side = [&](size_t i) { return static_cast<int>(shadow[i]); };  // left, right, top, bottom
        part.inside = {own->x + side(0), own->y + side(2), own->width - side(0) - side(1),
                       own->height - side(2) - side(3)};
        part.place = {outer->x + part.inside.x, outer->y + part.inside.y, part.inside.width,
                      part.inside.height};
    }
    return part;
}

std::optional<Part> painted_part(XServer& server, xcb_window_t window) {
    auto part = whole_window(server, window);
    if (!part || part->holder == window || paints_frames(server)) return part;
    const auto own = place_of(server, window);
    if (!own) return std::nullopt;
    const Box shown = common(part->place, *own);
    return Part{window, shown, {shown.x - own->x, shown.y - own->y, shown.width, shown.height}};
}

}  // namespace platform::native
