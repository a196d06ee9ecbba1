#include "platform/windows.h"

#include <gdk/gdkx.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <ranges>
#include <utility>

#include "base/log.h"
#include "platform/linux/backdrop.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/session.h"
#include "platform/linux/webkit.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"

namespace platform {

using native::Window;

namespace {

constexpr int kPlacedAfter = 200;  // ms that a window manager may take

std::map<std::string, std::unique_ptr<Window>>& windows() {
    static auto* map = new std::map<std::string, std::unique_ptr<Window>>;
    return *map;
}

WindowEvents& events() {
    static auto* events = new WindowEvents;
    return *events;
}

GdkWindow* surface(const Window& window) {
    return gtk_widget_get_window(GTK_WIDGET(window.window));
}

bool has_state(const std::string& label, GdkWindowState state) {
    Window* window = native::find_window(label);
    GdkWindow* gdk = window ? surface(*window) : nullptr;
    return gdk && (gdk_window_get_state(gdk) & state);
}

gboolean on_configure(GtkWidget*, GdkEventConfigure*, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    auto place = window_place(window.options.label);
    if (!place || (place->x == window.position.x && place->y == window.position.y))
        return GDK_EVENT_PROPAGATE;
    window.position = {place->x, place->y};
    if (events().moved) events().moved(window.options.label, window.position);
    return GDK_EVENT_PROPAGATE;
}

// Some window managers put the window into its frame first and move the frame after, and GDK can keep the
// place in between; drops and pop-ups would then miss. A move to where it is makes them tell the place again.
void check_position(const std::string& label) {
    Window* window = native::find_window(label);
    GdkWindow* gdk = window ? surface(*window) : nullptr;
    if (!gdk || !gdk_window_is_visible(gdk)) return;
    int known_x, known_y, x, y;
    gdk_window_get_position(gdk, &known_x, &known_y);
    gdk_window_get_origin(gdk, &x, &y);
    if (x != known_x || y != known_y) gdk_window_move(gdk, x, y);
}

gboolean on_map(GtkWidget*, GdkEvent*, gpointer data) {
    post_after(kPlacedAfter, [label = static_cast<Window*>(data)->options.label] { check_position(label); });
    return GDK_EVENT_PROPAGATE;
}

void check_page(const std::string& label) {
    const bool is_minimised = has_state(label, GDK_WINDOW_STATE_ICONIFIED);
    if (window_exists(label) && !has_page(label) && !is_minimised && events().wants_page)
        events().wants_page(label);
}

gboolean on_state(GtkWidget*, GdkEventWindowState* event, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    if (!(event->changed_mask & GDK_WINDOW_STATE_ICONIFIED)) return GDK_EVENT_PROPAGATE;
    if (event->new_window_state & GDK_WINDOW_STATE_ICONIFIED) {
        if (auto done = std::exchange(window.minimised, {})) done();
    } else if (!window.view) {  // or its manager shows a new window for a moment before it minimises it
        post_after(kPlacedAfter, [label = window.options.label] { check_page(label); });
    }
    return GDK_EVENT_PROPAGATE;
}

gboolean on_delete(GtkWidget*, GdkEvent*, gpointer data) {
    request_close(static_cast<Window*>(data)->options.label);
    return GDK_EVENT_STOP;
}

// The web view binds neither undo nor redo. Only keys that the page has left alone come here.
gboolean on_unused_key(GtkWidget*, GdkEventKey* event, gpointer data) {
    guint modifiers = event->state & gtk_accelerator_get_default_mod_mask();
    if ((modifiers & ~GDK_SHIFT_MASK) != GDK_CONTROL_MASK) return GDK_EVENT_PROPAGATE;
    guint key = gdk_keyval_to_lower(event->keyval);
    bool z = key == GDK_KEY_z || key == GDK_KEY_Cyrillic_ya,
         y = key == GDK_KEY_y || key == GDK_KEY_Cyrillic_en;
    if (!z && !y) return GDK_EVENT_PROPAGATE;
    bool redo = y || (modifiers & GDK_SHIFT_MASK);
    webkit_web_view_execute_editing_command(static_cast<Window*>(data)->view,
                                            redo ? WEBKIT_EDITING_COMMAND_REDO : WEBKIT_EDITING_COMMAND_UNDO);
    return GDK_EVENT_STOP;
}

void listen_to(Window& window) {
    g_signal_connect(window.window, "delete-event", G_CALLBACK(on_delete), &window);
    g_signal_connect(window.window, "map-event", G_CALLBACK(on_map), &window);
    g_signal_connect(window.window, "configure-event", G_CALLBACK(on_configure), &window);
    g_signal_connect(window.window, "window-state-event", G_CALLBACK(on_state), &window);
    g_signal_connect_after(window.window, "key-press-event", G_CALLBACK(on_unused_key), &window);
}

void add_page(Window& window) {
    window.view = native::make_web_view(window);
    gtk_container_add(GTK_CONTAINER(window.window), GTK_WIDGET(window.view));
    native::listen_for_drags(window);
    if (window.options.accepts_files) native::accept_files(window);
    if (window.options.transparent) native::cut_out_transparency(window);
    native::load_page(window);
    gtk_widget_show(GTK_WIDGET(window.view));
    gtk_widget_grab_focus(GTK_WIDGET(window.view));  // a window that shows already gives the keys to nobody
}

void forget_page(Window& window) {
    native::forget_replies(window.options.label);
    if (!window.view) return;
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(window.view), &window);
    g_signal_handlers_disconnect_by_data(window.view, &window);
}

bool overlap(const Window& one, const Window& other) {
    GdkRectangle a, b;
    gdk_window_get_frame_extents(surface(one), &a);
    gdk_window_get_frame_extents(surface(other), &b);
    return gdk_rectangle_intersect(&a, &b, nullptr);
}

xcb_window_t number_of(const Window& window) {
    return static_cast<xcb_window_t>(window_number(window.options.label));
}

// Of those in the panel's place; 0: none.
xcb_window_t key_panel_at(native::XServer& server, const Window& panel) {
    for (const Window* other : native::all_windows())
        if (other->options.kind == WindowKind::key_panel && window_visible(other->options.label) &&
            overlap(panel, *other) && server.is_shown(number_of(*other)))
            return server.top_of(number_of(*other));
    return 0;
}

// Any program's: who has just opened a menu wants to see all of it. Some keep tiny or forgotten ones: only
// those count that lie on top in the panel's place. 0: none.
xcb_window_t menu_above(native::XServer& server, const Window& panel) {
    constexpr const char* kMenus[] = {"POPUP_MENU", "DROPDOWN_MENU", "MENU", "COMBO", "TOOLTIP"};
    const auto is_menu = [&](xcb_window_t window) {
        const std::vector<uint32_t> types = server.numbers(window, "_NET_WM_WINDOW_TYPE");
        return std::ranges::any_of(kMenus, [&](const std::string& menu) {
            return std::ranges::count(types, server.atom("_NET_WM_WINDOW_TYPE_" + menu)) > 0;
        });
    };
    const native::Box place = server.box_of(number_of(panel)).value_or(native::Box());
    xcb_window_t lowest = 0;
    for (xcb_window_t window : server.top_windows() | std::views::reverse) {
        if (!server.is_shown(window) ||
            native::common(place, server.box_of(window).value_or(native::Box())).is_empty())
            continue;
        if (!is_menu(window)) break;  // the panel itself at last
        lowest = window;
    }
    return lowest;
}

// No window manager lifts anything over a plain panel, which would hide menus and the buttons of a panel that
// takes the keyboard: it goes right under them instead. False when there are none.
bool tuck_under(const Window& panel) {
    if (panel.options.kind != WindowKind::panel || !GDK_IS_X11_WINDOW(surface(panel))) return false;
    static auto* server = new native::XServer;
    if (!server->works()) return false;
    xcb_window_t other = key_panel_at(*server, panel);
    if (!other) other = menu_above(*server, panel);
    if (!other) return false;
    const uint32_t place[] = {other, XCB_STACK_MODE_BELOW};
    const auto asked = xcb_configure_window_checked(
        server->get(), number_of(panel), XCB_CONFIG_WINDOW_SIBLING | XCB_CONFIG_WINDOW_STACK_MODE, place);
    return !native::Answer<xcb_generic_error_t>(xcb_request_check(server->get(), asked));
}

}  // namespace

namespace native {

Window* find_window(const std::string& label, const std::source_location& caller) {
    if (!is_main_thread()) {
        char thread[16] = "";
        ::pthread_getname_np(::pthread_self(), thread, sizeof thread);
        base::log_error("окно «{}» ищет не главный поток, а {}: {}", label, thread, caller.function_name());
#ifdef KORVEL_TEST_BUILD
        std::abort();
#endif
    }
    auto found = windows().find(label);
    return found == windows().end() ? nullptr : found->second.get();
}

std::vector<Window*> all_windows() {
    std::vector<Window*> list;
    for (const auto& [label, window] : windows()) list.push_back(window.get());
    return list;
}

}  // namespace native

void set_window_events(WindowEvents handlers) {
    events() = std::move(handlers);
}

base::Result<> create_window(const WindowOptions& options) {
    if (!options.minimised)
        if (auto loaded = load_webkit(); !loaded) return loaded;
    if (has_page(options.label)) return base::fail("окно «{}» уже есть", options.label);
    auto& window = windows()[options.label];
    const bool is_new = !window;
    if (is_new) window = std::make_unique<Window>();
    window->options = options;
    if (is_new) {
        window->window = native::new_window(options);
        listen_to(*window);
    }
    if (options.minimised)
        gtk_window_iconify(window->window);
    else
        add_page(*window);
    if (options.visible && !options.minimised) native::remember_backdrop();
    if (options.visible) gtk_widget_show(GTK_WIDGET(window->window));
    return {};
}

bool window_exists(const std::string& label) {
    return native::find_window(label);
}

std::vector<std::string> window_labels() {
    std::vector<std::string> labels;
    for (const auto& [label, window] : windows()) labels.push_back(label);
    return labels;
}

void show_window(const std::string& label) {
    if (Window* window = native::find_window(label)) {
        // The main window, too, may go while a panel lies where it was.
        if (!window_visible(label) || has_state(label, GDK_WINDOW_STATE_ICONIFIED))
            native::remember_backdrop();
        native::hide_until_page_seen(*window);
        gtk_widget_show(GTK_WIDGET(window->window));
        gtk_window_deiconify(window->window);
    }
}

void hide_window(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window) return;
    if (window->options.is_panel() && window_visible(label)) native::on_panel_hidden();
    gtk_widget_hide(GTK_WIDGET(window->window));
}

void minimise_window(const std::string& label, std::function<void()> done) {
    Window* window = native::find_window(label);
    if (!window) return;
    window->minimised = std::move(done);
    gtk_window_iconify(window->window);
}

void release_page(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window || !window->view) return;
    const bool is_back = !has_state(label, GDK_WINDOW_STATE_ICONIFIED);
    forget_page(*window);
    gtk_widget_destroy(GTK_WIDGET(std::exchange(window->view, nullptr)));
    window->has_page_api = window->page_started = false;
    window->call_slices.clear();
    window->waiting_events.clear();
    window->page_answered.reset();
    if (is_back) add_page(*window);
}

bool has_page(const std::string& label) {
    Window* window = native::find_window(label);
    return window && window->view;
}

void toggle_maximise_window(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window) return;
    if (window_maximised(label))
        gtk_window_unmaximize(window->window);
    else
        gtk_window_maximize(window->window);
}

void focus_window(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window) return;
    GdkWindow* gdk = surface(*window);
    // With the time of now: an older one counts as an attempt to steal the focus.
    bool x11 = gdk && GDK_IS_X11_WINDOW(gdk);
    gtk_window_present_with_time(window->window, x11 ? gdk_x11_get_server_time(gdk) : GDK_CURRENT_TIME);
    if (!x11 || window->options.kind != WindowKind::panel) return;
    GdkDisplay* display = gdk_window_get_display(gdk);
    gdk_x11_display_error_trap_push(display);
    XSetInputFocus(GDK_WINDOW_XDISPLAY(gdk), GDK_WINDOW_XID(gdk), RevertToPointerRoot, CurrentTime);
    gdk_x11_display_error_trap_pop_ignored(display);
}

void raise_window(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window || !surface(*window)) return;
    // Over the lock screen anybody could read what is being said.
    if (native::screen_is_locked()) return gdk_window_lower(surface(*window));
    if (!tuck_under(*window)) gdk_window_raise(surface(*window));
}

void request_close(const std::string& label) {
    if (!window_exists(label)) return;
    if (!events().close_requested || events().close_requested(label)) destroy_window(label);
}

void release_last_key(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window || !window->view) return;
    GdkWindow* gdk = gtk_widget_get_window(GTK_WIDGET(window->view));
    GdkEvent* event = gdk_event_new(GDK_KEY_RELEASE);
    event->key.window = GDK_WINDOW(g_object_ref(gdk));
    event->key.keyval = GDK_KEY_F20;
    gdk_event_set_device(event,
                         gdk_seat_get_keyboard(gdk_display_get_default_seat(gdk_window_get_display(gdk))));
    gtk_widget_event(GTK_WIDGET(window->view), event);
    gdk_event_free(event);
}

void destroy_window(const std::string& label) {
    auto found = windows().find(label);
    if (found == windows().end()) return;
    std::unique_ptr<Window> window = std::move(found->second);
    windows().erase(found);
    forget_page(*window);
    g_signal_handlers_disconnect_by_data(window->window, window.get());
    gtk_widget_destroy(GTK_WIDGET(window->window));
    if (events().destroyed) events().destroyed(label);
}

bool window_visible(const std::string& label) {
    Window* window = native::find_window(label);
    return window && gtk_widget_get_visible(GTK_WIDGET(window->window));
}

bool window_maximised(const std::string& label) {
    return has_state(label, GDK_WINDOW_STATE_MAXIMIZED);
}
bool window_fullscreen(const std::string& label) {
    return has_state(label, GDK_WINDOW_STATE_FULLSCREEN);
}

std::optional<Rect> window_place(const std::string& label) {
    Window* window = native::find_window(label);
    if (!window) return std::nullopt;
    if (GdkWindow* gdk = surface(*window)) {
        GdkRectangle frame;
        gdk_window_get_frame_extents(gdk, &frame);
        return native::rect_of(frame);
    }
    GdkRectangle asked{};
    gtk_window_get_position(window->window, &asked.x, &asked.y);
    gtk_window_get_size(window->window, &asked.width, &asked.height);
    return native::rect_of(asked);
}

void move_window(const std::string& label, Point position) {
    Window* window = native::find_window(label);
    if (!window) return;
    const int x = static_cast<int>(position.x), y = static_cast<int>(position.y);
    gtk_window_move(window->window, x, y);
    // GTK takes a hidden window that goes to where it first appeared for one that is still there.
    if (GdkWindow* gdk = surface(*window); gdk && !gdk_window_is_visible(gdk)) gdk_window_move(gdk, x, y);
}

void resize_window(const std::string& label, Size size) {
    if (Window* window = native::find_window(label))
        gtk_window_resize(window->window, std::max(1, static_cast<int>(size.width)),
                          std::max(1, static_cast<int>(size.height)));
}

void set_click_through(const std::string& label, bool on) {
    if (on) return set_input_shape(label, {});
    if (Window* window = native::find_window(label))
        gtk_widget_input_shape_combine_region(GTK_WIDGET(window->window), nullptr);
}

void set_input_shape(const std::string& label, const std::vector<Rect>& parts) {
    Window* window = native::find_window(label);
    if (!window) return;
    auto whole = [](double value) { return static_cast<int>(std::lround(value)); };
    cairo_region_t* shape = cairo_region_create();
    for (const Rect& part : parts) {
        cairo_rectangle_int_t box{whole(part.x), whole(part.y), whole(part.width), whole(part.height)};
        if (box.width > 0 && box.height > 0) cairo_region_union_rectangle(shape, &box);
    }
    gtk_widget_input_shape_combine_region(GTK_WIDGET(window->window), shape);
    cairo_region_destroy(shape);
}

// Screen readers speak of a notification when it shows, and these are there only for that. A reader asks for
// the words a moment later, when others may have come: each text has a notification of its own.
void say(const std::string& text) {
    static std::array<AtkObject*, 20> notifications{};
    static size_t count = 0;
    AtkObject*& notification = notifications[count++ % notifications.size()];
    if (!notification) notification = gtk_widget_get_accessible(gtk_label_new(nullptr));
    atk_object_set_role(notification, ATK_ROLE_NOTIFICATION);
    atk_object_set_name(notification, text.c_str());
    atk_object_notify_state_change(notification, ATK_STATE_SHOWING, TRUE);
}

uint64_t window_number(const std::string& label) {
    Window* window = native::find_window(label);
    GdkWindow* gdk = window ? surface(*window) : nullptr;
    return gdk && GDK_IS_X11_WINDOW(gdk) ? gdk_x11_window_get_xid(gdk) : 0;
}

}  // namespace platform
