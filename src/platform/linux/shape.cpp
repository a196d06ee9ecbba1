// Transparent windows where no compositor runs: what the page leaves free is cut out of the window, or a
// still of the screen lies behind it.
#include <gdk/gdkx.h>

#include <cmath>
#include <memory>
#include <utility>

#include "platform/linux/gtk_window.h"
#include "platform/linux/webkit.h"
#include "platform/main_loop.h"
#include "platform/video_card.h"

// After the others, whose names its macros would break.
#include <X11/extensions/shape.h>

namespace platform::native {

namespace {

constexpr int kPause = 150;  // ms between looks at a page that moves

// Past GTK, which would no longer draw what lies outside of the shape and so never see it grow.
void cut(Window& window, cairo_region_t* shape) {
    GdkWindow* gdk = gtk_widget_get_window(GTK_WIDGET(window.window));
    if (!gdk || !GDK_IS_X11_WINDOW(gdk)) return;
    int scale = gdk_window_get_scale_factor(gdk);
    std::vector<XRectangle> parts;
    for (int i = 0; i < cairo_region_num_rectangles(shape); ++i) {
        cairo_rectangle_int_t part;
        cairo_region_get_rectangle(shape, i, &part);
        parts.push_back({short(part.x * scale), short(part.y * scale),
                         static_cast<unsigned short>(part.width * scale),
                         static_cast<unsigned short>(part.height * scale)});
    }
    XShapeCombineRectangles(GDK_WINDOW_XDISPLAY(gdk), GDK_WINDOW_XID(gdk), ShapeBounding, 0, 0, parts.data(),
                            static_cast<int>(parts.size()), ShapeSet, YXBanded);
}

void set_shape(Window& window, cairo_region_t* shape) {
    // A page that hasn't drawn yet leaves everything free. A new shape draws the window again: we come back.
    if (cairo_region_is_empty(shape) || (window.shape && cairo_region_equal(window.shape, shape))) {
        cairo_region_destroy(shape);
        return;
    }
    if (window.shape) cairo_region_destroy(window.shape);
    window.shape = shape;
    cut(window, shape);
}

void remove_shape(Window& window) {
    GdkWindow* gdk = gtk_widget_get_window(GTK_WIDGET(window.window));
    if (gdk && GDK_IS_X11_WINDOW(gdk))
        XShapeCombineMask(GDK_WINDOW_XDISPLAY(gdk), GDK_WINDOW_XID(gdk), ShapeBounding, 0, 0, None, ShapeSet);
    cairo_region_destroy(std::exchange(window.shape, nullptr));
}

// Without a graphics card the web view never wipes what a page has painted: an outline has to hide it.
// And one without round corners loses nothing by the cut, while recordings learn from it where the window is.
bool needs_cut(const Window& window) {
    static const bool wipes = has_graphics_card();
    return !screen_is_composited() ||
           (window.outline && (!wipes || cairo_region_num_rectangles(window.outline) <= 4));
}

// In points, though the picture has the screen's pixels.
cairo_region_t* painted_part(cairo_surface_t* picture, int scale) {
    cairo_surface_t* mask =
        cairo_image_surface_create(CAIRO_FORMAT_A8, cairo_image_surface_get_width(picture) / scale,
                                   cairo_image_surface_get_height(picture) / scale);
    cairo_surface_set_device_scale(picture, scale, scale);
    cairo_t* canvas = cairo_create(mask);
    cairo_set_source_surface(canvas, picture, 0, 0);
    cairo_paint(canvas);
    cairo_destroy(canvas);
    cairo_region_t* part = gdk_cairo_region_create_from_surface(mask);
    cairo_surface_destroy(mask);
    return part;
}

void on_picture(GObject* view, GAsyncResult* result, gpointer data) {
    std::unique_ptr<std::string> label(static_cast<std::string*>(data));
    cairo_surface_t* picture = webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
    Window* window = find_window(*label);
    if (!picture || !window) return cairo_surface_destroy(picture);
    cairo_region_t* painted = painted_part(picture, gtk_widget_get_scale_factor(GTK_WIDGET(view)));
    cairo_surface_destroy(picture);
    const bool first = !cairo_region_is_empty(painted) && !std::exchange(window->page_seen, true);
    if (first && !needs_cut(*window)) remove_shape(*window);
    if (first && window->outline) gtk_widget_queue_draw(GTK_WIDGET(view));  // it cuts, too
    if (needs_cut(*window) && !window->outline)
        set_shape(*window, painted);
    else
        cairo_region_destroy(painted);
}

gboolean on_draw(GtkWidget*, cairo_t*, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    if (window.page_seen) {
        const bool whole = !needs_cut(window);
        if (whole && window.shape) remove_shape(window);  // a compositor has started meanwhile
        if (!whole && window.outline) set_shape(window, cairo_region_copy(window.outline));
        if (whole || window.outline) return FALSE;
    }
    if (std::exchange(window.shape_asked, true)) return FALSE;
    post_after(window.page_seen ? kPause : 0, [label = window.options.label] {
        Window* window = find_window(label);
        if (!window) return;
        window->shape_asked = false;
        webkit_web_view_get_snapshot(window->view, WEBKIT_SNAPSHOT_REGION_VISIBLE,
                                     WEBKIT_SNAPSHOT_OPTIONS_TRANSPARENT_BACKGROUND, nullptr, on_picture,
                                     new std::string(label));
    });
    return FALSE;
}

// GNOME and Cinnamon keep of a shape what fits into the window's size of that moment, which may be the old
// one.
gboolean on_configure(GtkWidget*, GdkEventConfigure* event, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    const Size size(event->width, event->height);
    if (std::exchange(window.configured, size) != size && window.shape) cut(window, window.shape);
    return GDK_EVENT_PROPAGATE;
}

gboolean draw_still(GtkWidget*, cairo_t* canvas, gpointer data) {
    if (cairo_surface_t* still = static_cast<Window*>(data)->still) {
        cairo_set_source_surface(canvas, still, 0, 0);
        cairo_paint(canvas);
    }
    return FALSE;
}

void drop_still(GtkWidget*, gpointer data) {
    cairo_surface_destroy(std::exchange(static_cast<Window*>(data)->still, nullptr));
}

void add_rounded(cairo_region_t* region, const RoundedRect& part) {
    auto whole = [](double value) { return static_cast<int>(std::lround(value)); };
    const auto [x, y, width, height] = part.rect;
    for (double row = 0; row <= part.radius; ++row) {
        const double rise = std::max(0.0, part.radius - row - 0.5);
        const double inset = std::round(part.radius - std::sqrt(part.radius * part.radius - rise * rise));
        const cairo_rectangle_int_t band{whole(x + inset), whole(y + row), whole(width - 2 * inset),
                                         whole(height - 2 * row)};
        if (band.width > 0 && band.height > 0) cairo_region_union_rectangle(region, &band);
    }
}

}  // namespace

// It would be a black slab.
void hide_until_page_seen(Window& window) {
    if (!window.options.transparent || window.page_seen) return;
    gtk_widget_realize(GTK_WIDGET(window.window));
    cairo_region_t* nothing = cairo_region_create();
    cut(window, nothing);
    cairo_region_destroy(nothing);
}

void cut_out_transparency(Window& window) {
    window.page_seen =
        window.options.translucent;  // the program itself draws those, and their pages may be clear
    g_signal_connect_after(window.view, "draw", G_CALLBACK(on_draw), &window);
    g_signal_connect(window.window, "draw", G_CALLBACK(draw_still), &window);
    g_signal_connect(window.window, "configure-event", G_CALLBACK(on_configure), &window);
    g_signal_connect(window.window, "hide", G_CALLBACK(drop_still), &window);
}

}  // namespace platform::native

namespace platform {

void set_outline(const std::string& label, const std::vector<RoundedRect>& parts) {
    native::Window* window = native::find_window(label);
    if (!window) return;
    cairo_region_destroy(std::exchange(window->outline, cairo_region_create()));
    for (const RoundedRect& part : parts) native::add_rounded(window->outline, part);
    if (!native::needs_cut(*window) || !window->page_seen) return;
    gtk_widget_realize(GTK_WIDGET(window->window));  // so that it never shows uncut
    native::set_shape(*window, cairo_region_copy(window->outline));
}

void freeze_behind(const std::string& label, const Rect& place) {
    set_outline(label, {{{0, 0, place.width, place.height}}});
    native::Window* window = native::find_window(label);
    if (!window || screen_is_composited()) return;
    GdkWindow* screen = gdk_get_default_root_window();
    cairo_surface_t* still = gdk_window_create_similar_surface(
        screen, CAIRO_CONTENT_COLOR, static_cast<int>(place.width), static_cast<int>(place.height));
    cairo_t* canvas = cairo_create(still);
    gdk_cairo_set_source_window(canvas, screen, -place.x, -place.y);
    cairo_paint(canvas);
    cairo_destroy(canvas);
    cairo_surface_destroy(std::exchange(window->still, still));
}

}  // namespace platform
