#include "platform/screen.h"

#include <xcb/composite.h>
#include <xcb/randr.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <chrono>
#include <mutex>

#include "platform/linux/cast_screen.h"
#include "platform/linux/own_windows.h"
#include "platform/linux/picture_maker.h"
#include "platform/linux/seen_windows.h"
#include "platform/linux/shared_pixels.h"
#include "platform/linux/stream_thread.h"
#include "platform/linux/x11.h"
#include "platform/typing.h"

namespace platform {

using native::Answer;
using native::Box;
using native::XServer;

namespace {

constexpr auto kFrame = std::chrono::duration_cast<std::chrono::nanoseconds>(FrameTicks(1));
constexpr const char* kNoDisplay = "экран недоступен: нужен сеанс X11 или XWayland";
constexpr const char* kWayland =
    "в сеансе Wayland записываются только отдельные окна программ X11 — для записи экрана войдите в сеанс "
    "X11";

Rect rect_of(const Box& box) {
    return {static_cast<double>(box.x), static_cast<double>(box.y), static_cast<double>(box.width),
            static_cast<double>(box.height)};
}

bool has_type(XServer& server, xcb_window_t window, const std::string& type) {
    return native::is_in(server.numbers(window, "_NET_WM_WINDOW_TYPE"),
                         server.atom("_NET_WM_WINDOW_TYPE_" + type));
}

bool is_ordinary(XServer& server, xcb_window_t window) {
    if (!native::is_in(server.numbers(server.root(), "_NET_CLIENT_LIST"), window)) return false;
    return server.numbers(window, "_NET_WM_WINDOW_TYPE").empty() || has_type(server, window, "NORMAL") ||
           has_type(server, window, "DIALOG");
}

bool is_kept_in_front(XServer& server, xcb_window_t window) {
    return has_type(server, window, "NOTIFICATION") ||
           native::is_in(server.numbers(window, "_NET_WM_STATE"), server.atom("_NET_WM_STATE_ABOVE"));
}

// Programs keep windows of a pixel, or beside the desktop, for their own purposes.
bool takes_room(const Rect& place) {
    return place.width > 1 && place.height > 1 && place.x + place.width > 0 && place.y + place.height > 0;
}

std::optional<ScreenWindow> describe(XServer& server, xcb_window_t number) {
    auto whole = native::whole_window(server, number), painted = native::painted_part(server, number);
    if (!whole || !painted) return std::nullopt;
    ScreenWindow window{.number = number,
                        .process = server.process_of(number),
                        .place = rect_of(whole->place),
                        .filmed = rect_of(painted->place)};
    window.title = server.text(number, "_NET_WM_NAME");
    if (window.title.empty()) window.title = server.text(number, "WM_NAME");
    std::string names = server.text(number, "WM_CLASS");  // "instance\0class\0"
    window.program = names.substr(std::min(names.size(), names.find('\0') + 1)).c_str();
    window.ordinary = is_ordinary(server, number);
    window.in_front = is_kept_in_front(server, number);
    if (auto opacity = server.numbers(number, "_NET_WM_WINDOW_OPACITY"); !opacity.empty())
        window.opacity = opacity[0] / static_cast<double>(UINT32_MAX);
    return window;
}

// Those that mirror another, too.
std::vector<Display> all_displays(XServer& server) {
    std::vector<Display> found;
    Answer<xcb_randr_get_monitors_reply_t> answer(xcb_randr_get_monitors_reply(
        server.get(), xcb_randr_get_monitors(server.get(), server.root(), 1), nullptr));
    if (!answer) return found;
    for (auto all = xcb_randr_get_monitors_monitors_iterator(answer.get()); all.rem;
         xcb_randr_monitor_info_next(&all)) {
        const Box area{all.data->x, all.data->y, all.data->width, all.data->height};
        found.push_back({all.data->name, rect_of(area), all.data->primary != 0});
    }
    return found;
}

class Recording : public PictureStream {
public:
    Recording(const ScreenRequest& request, PictureHandler handler)
        : request_(request), handler_(std::move(handler)), maker_(request.width, request.height) {}

    base::Result<> start() {
        return thread_.start("kv-screen", [this](const auto& opened) { run(opened); });
    }

private:
    enum class Step { taken, nothing_to_see, lost };

    void run(const native::StreamThread::Opened& opened) {
        auto result = open();
        opened(result);
        if (!result) return;
        for (auto next = std::chrono::steady_clock::now(); !thread_.is_stopping();) {
            auto time = std::chrono::steady_clock::now();
            Step step = request_.window ? take_window() : take_area();
            if (step == Step::lost) {
                if (handler_.lost)
                    handler_.lost({request_.window ? "окно закрыто" : "экран изменился или недоступен"});
                return;
            }
            if (step == Step::taken) hand_over(time);
            // A late frame doesn't shift those behind it: they keep falling on the frames of the video.
            next += kFrame *
                    std::max<int64_t>((std::chrono::steady_clock::now() - next + kFrame * 2 / 3) / kFrame, 1);
            std::this_thread::sleep_until(next);
        }
    }

    base::Result<> open() {
        if (!server_.works()) return base::fail_text(kNoDisplay);
        if (server_.screen().root_depth != 24)
            return base::fail("экран показывает не 16 миллионов цветов — запись невозможна");
        xcb_composite_query_version(server_.get(), 0, 4);
        xcb_xfixes_query_version(server_.get(), 5, 0);
        if (!request_.window) {
            if (is_wayland_session()) return base::fail_text(kWayland);
            own_windows_.emplace(server_, static_cast<xcb_window_t>(request_.own_window));
            if (take_area() == Step::lost) return base::fail("этой части экрана нет");
            return {};
        }
        auto part = native::painted_part(server_, static_cast<xcb_window_t>(request_.window));
        if (!part) return base::fail("этого окна уже нет");
        keep_whole(part->holder);
        return {};
    }

    // The server then has all pixels of it, whatever covers it.
    void keep_whole(xcb_window_t window) {
        if (std::exchange(kept_, window) != window)
            xcb_composite_redirect_window(server_.get(), window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }

    // Errors of windows that went are among them.
    void read_events() {
        while (Answer<xcb_generic_event_t> event{xcb_poll_for_event(server_.get())})
            if (own_windows_) own_windows_->on_event(*event);
    }

    Step take_area() {
        if (request_.display) {
            const auto displays = all_displays(server_);
            const auto display = std::ranges::find(displays, request_.display, &Display::id);
            if (display == displays.end()) return Step::nothing_to_see;
            request_.area = display->area;
        }
        Box wanted{static_cast<int>(request_.area.x), static_cast<int>(request_.area.y),
                   static_cast<int>(request_.area.width), static_cast<int>(request_.area.height)};
        auto desktop = server_.box_of(server_.root());
        if (!desktop) return Step::lost;
        box_ = common(wanted, *desktop);
        if (box_.is_empty() || !pixels_.read(server_.root(), box_)) return Step::lost;
        read_events();  // what happened before the server read the screen
        return own_windows_->remove_from(pixels_.bytes(), box_) ? Step::taken : Step::nothing_to_see;
    }

    Step take_window() {
        read_events();
        auto window = static_cast<xcb_window_t>(request_.window);
        auto part = native::painted_part(server_, window);
        if (!part) return Step::lost;
        if (!server_.is_shown(window)) return Step::nothing_to_see;
        keep_whole(part->holder);  // the window manager may have put it into another frame
        // The picture of a window is a new one after each change of its size, so it is asked for each time.
        xcb_pixmap_t picture = xcb_generate_id(server_.get());
        xcb_composite_name_window_pixmap(server_.get(), kept_, picture);
        box_ = part->place;
        bool taken = !part->inside.is_empty() && pixels_.read(picture, part->inside);
        xcb_free_pixmap(server_.get(), picture);
        return taken ? Step::taken : Step::nothing_to_see;  // it changed its size this moment
    }

    void draw_pointer() {
        Answer<xcb_xfixes_get_cursor_image_reply_t> cursor(xcb_xfixes_get_cursor_image_reply(
            server_.get(), xcb_xfixes_get_cursor_image(server_.get()), nullptr));
        if (!cursor) return;
        const uint32_t* image = xcb_xfixes_get_cursor_image_cursor_image(cursor.get());
        Box place{cursor->x - cursor->xhot, cursor->y - cursor->yhot, cursor->width, cursor->height};
        Box seen = common(place, box_);
        for (int y = seen.y; y < seen.y + seen.height; ++y)
            for (int x = seen.x; x < seen.x + seen.width; ++x) {
                uint32_t colour =
                    image[(y - place.y) * place.width + x - place.x];  // its alpha is multiplied in
                uint8_t* pixel =
                    pixels_.bytes() + 4 * (static_cast<ptrdiff_t>(y - box_.y) * box_.width + x - box_.x);
                for (int i = 0; i < 3; ++i)
                    pixel[i] = static_cast<uint8_t>((colour >> (8 * i) & 255) +
                                                    pixel[i] * (255 - (colour >> 24)) / 255);
            }
    }

    void hand_over(std::chrono::steady_clock::time_point time) {
        if (request_.pointer) draw_pointer();
        handler_.picture(maker_.make({pixels_.bytes(), box_.width * 4, box_.width, box_.height}, time));
    }

    ScreenRequest request_;
    PictureHandler handler_;
    XServer server_;
    native::SharedPixels pixels_{server_};
    std::optional<native::OwnWindows> own_windows_;
    native::PictureMaker maker_;
    xcb_window_t kept_ = 0;
    Box box_;  // where the pixels are from
    native::StreamThread thread_;
};

class System : public Screen {
public:
    std::vector<Display> displays() override {
        std::lock_guard lock(mutex_);
        std::vector<Display> found;
        XServer& server = connection();
        if (!server.works()) return found;
        for (const Display& display : all_displays(server)) {
            const bool mirrors = std::ranges::any_of(found, [&](const Display& other) {
                return other.area.x == display.area.x && other.area.y == display.area.y;
            });
            if (!mirrors) found.push_back(display);
        }
        if (!found.empty() && std::ranges::none_of(found, &Display::is_main)) found[0].is_main = true;
        return found;
    }

    std::optional<Display> display(uint32_t id) override {
        std::lock_guard lock(mutex_);
        XServer& server = connection();
        if (!server.works()) return std::nullopt;
        const auto all = all_displays(server);
        const auto found = std::ranges::find(all, id, &Display::id);
        return found == all.end() ? std::nullopt : std::optional(*found);
    }

    std::vector<ScreenWindow> windows() override {
        std::lock_guard lock(mutex_);
        std::vector<ScreenWindow> found;
        XServer& server = connection();
        if (!server.works()) return found;
        for (const native::SeenWindow& seen : native::seen_windows(server)) {
            if (has_type(server, seen.window, "DESKTOP")) continue;
            auto window = describe(server, seen.window);
            if (window && takes_room(window->place)) found.push_back(std::move(*window));
        }
        std::ranges::reverse(found);
        return found;
    }

    std::optional<ScreenWindow> window(uint64_t number) override {
        std::lock_guard lock(mutex_);
        XServer& server = connection();
        if (!server.works() || number == 0 || number > UINT32_MAX) return std::nullopt;
        return describe(server, static_cast<xcb_window_t>(number));
    }

    // All are asked at once, which takes a hundredth of a look at windows().
    bool meets_low_window(uint64_t number, double height) override {
        std::lock_guard lock(mutex_);
        XServer& server = connection();
        const xcb_window_t own = server.works() ? server.top_of(static_cast<xcb_window_t>(number)) : 0;
        const auto place = own ? server.box_of(own) : std::nullopt;
        if (!place) return false;
        const auto tops = server.top_windows();
        std::vector<xcb_get_geometry_cookie_t> asked;
        for (xcb_window_t top : tops) asked.push_back(xcb_get_geometry(server.get(), top));
        bool meets = false;
        for (size_t i = 0; i < tops.size(); ++i) {
            Answer<xcb_get_geometry_reply_t> box(xcb_get_geometry_reply(server.get(), asked[i], nullptr));
            meets = meets || (box && tops[i] != own && box->height < height &&
                              !common({box->x, box->y, box->width, box->height}, *place).is_empty() &&
                              server.is_shown(tops[i]));
        }
        return meets;
    }

    std::optional<Pointer> pointer() override {
        std::lock_guard lock(mutex_);
        XServer& server = connection();
        if (!server.works()) return std::nullopt;
        Answer<xcb_query_pointer_reply_t> answer(
            xcb_query_pointer_reply(server.get(), xcb_query_pointer(server.get(), server.root()), nullptr));
        if (!answer) return std::nullopt;
        auto pressed = [&](int button) { return (answer->mask & button) != 0; };
        return Pointer{{static_cast<double>(answer->root_x), static_cast<double>(answer->root_y)},
                       pressed(XCB_BUTTON_MASK_1),
                       pressed(XCB_BUTTON_MASK_3),
                       pressed(XCB_BUTTON_MASK_2)};
    }

    // A Wayland session has black there.
    bool records_areas() override { return !is_wayland_session(); }

    base::Result<std::unique_ptr<PictureStream>> record(const ScreenRequest& request,
                                                        PictureHandler handler) override {
        auto recording = std::make_unique<Recording>(request, std::move(handler));
        if (auto started = recording->start(); !started) return base::pass(started);
        return recording;
    }

private:
    XServer& connection() {
        if (!server_ || !server_->works()) server_.emplace();
        return *server_;
    }

    std::mutex mutex_;
    std::optional<XServer> server_;
};

Screen* replacement = nullptr;

}  // namespace

void activate_window(uint64_t number) {
    constexpr uint32_t kForTheUser = 2;  // as a task bar asks; a program's own wish may be refused
    XServer server;
    if (!server.works()) return;
    xcb_client_message_event_t request{.response_type = XCB_CLIENT_MESSAGE,
                                       .format = 32,
                                       .window = static_cast<xcb_window_t>(number),
                                       .type = server.atom("_NET_ACTIVE_WINDOW"),
                                       .data = {.data32 = {kForTheUser}}};
    auto sent =
        xcb_send_event_checked(server.get(), false, server.root(),
                               XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                               reinterpret_cast<const char*>(&request));
    std::free(xcb_request_check(server.get(), sent));  // it has arrived before the connection goes
}

Screen& screen() {
    static Screen* system = is_wayland_session() ? native::new_cast_screen(*new System) : new System;
    return replacement ? *replacement : *system;
}

void replace_screen(Screen* other) {
    replacement = other;
}

}  // namespace platform
