#include "platform/linux/own_windows.h"

#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "platform/linux/backdrop.h"
#include "platform/linux/seen_windows.h"

namespace platform::native {

namespace {
constexpr int kTraceFrames = 6;
constexpr int kPaintFrames = 30;  // that a program may take to paint what was covered

double equal_share(const std::vector<uint8_t>& one, const std::vector<uint8_t>& other) {
    size_t equal = 0;
    for (size_t i = 0; i < one.size(); i += 4) equal += std::memcmp(&one[i], &other[i], 3) == 0;
    return 4 * static_cast<double>(equal) / static_cast<double>(one.size());
}

Box moved(const Box& part, const Box& corner) {
    return {corner.x + part.x, corner.y + part.y, part.width, part.height};
}
}  // namespace

OwnWindows::OwnWindows(XServer& server, xcb_window_t kept)
    : server_(server),
      pixels_(server),
      kept_(kept),
      formats_(xcb_render_query_pict_formats_reply(server.get(), xcb_render_query_pict_formats(server.get()),
                                                   nullptr)) {
    uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
    xcb_change_window_attributes(server.get(), server.root(), XCB_CW_EVENT_MASK, &events);
}

void OwnWindows::on_event(const xcb_generic_event_t& event) {
    switch (event.response_type & 0x7f) {
        case XCB_MAP_NOTIFY:
        case XCB_UNMAP_NOTIFY:
        case XCB_REPARENT_NOTIFY:
            changed_ = true;
            break;
        case XCB_CONFIGURE_NOTIFY: {
            const auto& move = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
            int border = 2 * move.border_width;
            moves_.push_back({move.window, {move.x, move.y, move.width + border, move.height + border}, 0});
            [[fallthrough]];
        }
        case XCB_CIRCULATE_NOTIFY:
            changed_ |= !ours_.empty();
    }
}

void OwnWindows::look() {
    ours_.clear();
    others_.clear();
    for (const auto& [top, window, painted] : seen_windows(server_)) {
        const bool is_ours = window != kept_ && server_.process_of(window) == ::getpid();
        const xcb_window_t seen = is_ours ? top : painted;
        const auto visual = server_.shown_visual(seen);
        const auto place = seen == top ? server_.box_of(top) : place_of(server_, seen);
        if (!visual || !place) continue;
        if (is_ours)
            ours_.push_back({seen, *place, visual, shape_of(seen)});
        else
            others_.push_back({seen, *place, visual});
    }
    std::erase_if(whole_, [&](xcb_window_t window) {
        return std::ranges::find(others_, window, &Window::number) == others_.end();
    });
}

std::vector<Box> OwnWindows::shape_of(xcb_window_t window) {
    xcb_connection_t* server = server_.get();
    xcb_xfixes_region_t region = xcb_generate_id(server);
    xcb_xfixes_create_region_from_window(server, region, window, XCB_SHAPE_SK_BOUNDING);
    Answer<xcb_xfixes_fetch_region_reply_t> shape(
        xcb_xfixes_fetch_region_reply(server, xcb_xfixes_fetch_region(server, region), nullptr));
    xcb_xfixes_destroy_region(server, region);
    std::vector<Box> parts;
    if (!shape) return parts;
    for (const xcb_rectangle_t& part :
         std::span(xcb_xfixes_fetch_region_rectangles(shape.get()),
                   static_cast<size_t>(xcb_xfixes_fetch_region_rectangles_length(shape.get()))))
        parts.push_back({part.x, part.y, part.width, part.height});
    return parts;
}

void OwnWindows::leave_traces() {
    auto leave = [this](const Box& place) {
        std::erase_if(traces_, [&](const Trace& trace) { return trace.place == place; });
        traces_.push_back({place, kTraceFrames});
    };
    for (const Window& window : ours_) {
        auto leave_at = [&](const Box& place) {
            // What a frame surrounds is the real screen, and better than any that we could draw.
            if (window.shape.size() != 4) return leave(place);
            for (const Box& side : window.shape) leave(moved(side, place));
        };
        leave_at(window.place);
        for (const Window& move : moves_)
            if (move.number == window.number) leave_at(move.place);
    }
}

// The pixels are older than our look at the windows: those may have moved or gone in between.
bool OwnWindows::remove_from(uint8_t* pixels, const Box& place) {
    std::erase_if(unpainted_, [this](Unpainted& part) { return is_painted(part); });
    leave_traces();
    if (std::exchange(changed_, false)) {
        look();
        leave_traces();
    }
    moves_.clear();
    for (Trace& trace : traces_) {
        clear(pixels, place, common(trace.place, place));
        --trace.frames_left;
    }
    std::erase_if(traces_, [](const Trace& trace) { return trace.frames_left == 0; });
    return unpainted_.empty();
}

bool OwnWindows::read_below(const Box& part) {
    xcb_pixmap_t below = xcb_generate_id(server_.get());
    xcb_create_pixmap(server_.get(), server_.screen().root_depth, below, server_.root(),
                      static_cast<uint16_t>(part.width), static_cast<uint16_t>(part.height));
    draw_below(part, below);
    const bool read = pixels_.read(below, {0, 0, part.width, part.height});
    xcb_free_pixmap(server_.get(), below);
    return read;
}

bool OwnWindows::is_painted(Unpainted& part) {
    return --part.frames_left == 0 || !read_below(part.place) ||
           equal_share(part.pixels, covered_pixels(part)) <= 0.1;  // some are by chance, or a border
}

void OwnWindows::clear(uint8_t* pixels, const Box& place, const Box& part) {
    if (part.is_empty()) return;
    newly_kept_.clear();
    if (!read_below(part)) return;
    for (int y = 0; y < part.height; ++y)
        std::memcpy(
            pixels + 4 * (static_cast<ptrdiff_t>(part.y - place.y + y) * place.width + part.x - place.x),
            pixels_.bytes() + 4 * static_cast<ptrdiff_t>(y) * part.width,
            4 * static_cast<size_t>(part.width));
    for (const Box& kept : std::exchange(newly_kept_, {})) note_unpainted(kept);
}

// Of the pixels that were read last.
std::vector<uint8_t> OwnWindows::covered_pixels(const Unpainted& part) const {
    std::vector<uint8_t> found;
    for (const Box& box : part.covered)
        for (int y = box.y - part.place.y, end = y + box.height; y < end; ++y) {
            const uint8_t* row =
                pixels_.bytes() + 4 * (static_cast<ptrdiff_t>(y) * part.place.width + box.x - part.place.x);
            found.insert(found.end(), row, row + 4 * static_cast<ptrdiff_t>(box.width));
        }
    return found;
}

// What lies below is the screen's own pixels when nobody has painted it.
void OwnWindows::note_unpainted(const Box& place) {
    Unpainted part{.place = place, .frames_left = kPaintFrames};
    for (const Window& window : ours_)
        for (const Box& piece : window.shape)
            if (const Box covered = common(moved(piece, window.place), place); !covered.is_empty())
                part.covered.push_back(covered);
    if (part.covered.empty() || !read_below(place)) return;
    part.pixels = covered_pixels(part);
    if (pixels_.read(server_.root(), place) && equal_share(part.pixels, covered_pixels(part)) > 0.5)
        unpainted_.push_back(std::move(part));
}

xcb_render_pictformat_t OwnWindows::format_of(xcb_visualid_t wanted) const {
    if (!formats_) return 0;
    for (auto screens = xcb_render_query_pict_formats_screens_iterator(formats_.get()); screens.rem;
         xcb_render_pictscreen_next(&screens))
        for (auto depths = xcb_render_pictscreen_depths_iterator(screens.data); depths.rem;
             xcb_render_pictdepth_next(&depths))
            for (auto visuals = xcb_render_pictdepth_visuals_iterator(depths.data); visuals.rem;
                 xcb_render_pictvisual_next(&visuals))
                if (visuals.data->visual == wanted) return visuals.data->format;
    return 0;
}

void OwnWindows::draw_below(const Box& part, xcb_pixmap_t picture) {
    xcb_connection_t* server = server_.get();
    auto left = static_cast<int16_t>(part.x), top = static_cast<int16_t>(part.y);
    auto width = static_cast<uint16_t>(part.width), height = static_cast<uint16_t>(part.height);
    xcb_render_picture_t target = xcb_generate_id(server), source = xcb_generate_id(server);
    const xcb_gcontext_t pen = xcb_generate_id(server);
    const uint32_t with_windows = XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS;
    xcb_create_gc(server, pen, picture, XCB_GC_SUBWINDOW_MODE, &with_windows);
    // Where nobody knows what lies below, our window stays: a hole would be worse.
    xcb_copy_area(server, server_.root(), picture, pen, left, top, 0, 0, width, height);
    if (const auto [wallpaper, known] = backdrop(); wallpaper) {
        xcb_xfixes_set_gc_clip_region(server, pen, known, static_cast<int16_t>(-left),
                                      static_cast<int16_t>(-top));
        xcb_copy_area(server, wallpaper, picture, pen, left, top, 0, 0, width, height);
    }
    xcb_free_gc(server, pen);
    xcb_render_create_picture(server, target, picture, format_of(server_.screen().root_visual), 0, nullptr);
    // The wallpaper, where no program has a window for it.
    auto wallpaper = server_.numbers(server_.root(), "_XROOTPMAP_ID");
    if (!wallpaper.empty()) {
        uint32_t repeat = XCB_RENDER_REPEAT_NORMAL;
        xcb_render_create_picture(server, source, wallpaper[0], format_of(server_.screen().root_visual),
                                  XCB_RENDER_CP_REPEAT, &repeat);
        xcb_render_composite(server, XCB_RENDER_PICT_OP_SRC, source, 0, target, left, top, 0, 0, 0, 0, width,
                             height);
        xcb_render_free_picture(server, source);
    }
    for (const Window& window : others_) {
        Box seen = common(window.place, part);
        if (seen.is_empty()) continue;
        if (whole_.insert(window.number).second) {
            xcb_composite_redirect_window(server, window.number, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
            newly_kept_.push_back(seen);
        }
        xcb_pixmap_t whole = xcb_generate_id(server);
        source = xcb_generate_id(server);
        xcb_composite_name_window_pixmap(server, window.number, whole);
        xcb_render_create_picture(server, source, whole, format_of(window.visual), 0, nullptr);
        xcb_render_composite(server, XCB_RENDER_PICT_OP_OVER, source, 0, target,
                             static_cast<int16_t>(seen.x - window.place.x),
                             static_cast<int16_t>(seen.y - window.place.y), 0, 0,
                             static_cast<int16_t>(seen.x - part.x), static_cast<int16_t>(seen.y - part.y),
                             static_cast<uint16_t>(seen.width), static_cast<uint16_t>(seen.height));
        xcb_render_free_picture(server, source);
        xcb_free_pixmap(server, whole);
    }
    xcb_render_free_picture(server, target);
}

}  // namespace platform::native
