#include "platform/spotlight.h"

#include <algorithm>
#include <numbers>

#include "platform/linux/gtk_window.h"

namespace platform {

namespace {

// The pages' --shade and --cyan.
constexpr GdkRGBA kShade{4 / 255., 8 / 255., 10 / 255., .42}, kLight{120 / 255., 222 / 255., 250 / 255., .95};
constexpr double kGlow = 72;  // how far it reaches inwards

void add_path(cairo_t* canvas, const RoundedRect& shape, double inset) {
    constexpr double kQuarter = std::numbers::pi / 2;
    const auto [x, y, width, height] = shape.rect;
    const double radius = std::max(0.0, shape.radius - inset), in = inset + radius;
    const Point centres[] = {{x + width - in, y + height - in},
                             {x + in, y + height - in},
                             {x + in, y + in},
                             {x + width - in, y + in}};
    cairo_new_sub_path(canvas);
    for (int turn = 0; const Point& centre : centres) {
        cairo_arc(canvas, centre.x, centre.y, radius, turn * kQuarter, (turn + 1) * kQuarter);
        ++turn;
    }
    cairo_close_path(canvas);
}

// Whole rectangles: the display fills those many times faster than a shape with a round hole.
void dim_around(cairo_t* canvas, const Rect& lit) {
    double left, top, right, bottom;
    cairo_clip_extents(canvas, &left, &top, &right, &bottom);
    cairo_rectangle(canvas, left, top, right - left, bottom - top);
    cairo_rectangle(canvas, lit.x, lit.y, lit.width, lit.height);
    gdk_cairo_set_source_rgba(canvas, &kShade);
    cairo_fill(canvas);
}

void glow(cairo_t* canvas, const Rect& lit) {
    constexpr double kStep = 2;
    for (double depth = 0; depth < kGlow; depth += kStep) {
        const double left = 1 - depth / kGlow;
        cairo_set_source_rgba(canvas, kLight.red, kLight.green, kLight.blue, .2 * left * left);
        for (const Rect& band : {Rect{lit.x, lit.y + depth, lit.width, kStep},
                                 Rect{lit.x, lit.y + lit.height - depth - kStep, lit.width, kStep},
                                 Rect{lit.x + depth, lit.y, kStep, lit.height},
                                 Rect{lit.x + lit.width - depth - kStep, lit.y, kStep, lit.height}}) {
            cairo_rectangle(canvas, band.x, band.y, band.width, band.height);
            cairo_fill(canvas);
        }
    }
}

// A band along each side, so that no more than the band is worked out.
void draw_line(cairo_t* canvas, const RoundedRect& shape, double line) {
    const auto [x, y, width, height] = shape.rect;
    const double side = std::max(shape.radius, line);
    for (const Rect& band : {Rect{x, y, width, side}, Rect{x, y + height - side, width, side},
                             Rect{x, y + side, side, height - 2 * side},
                             Rect{x + width - side, y + side, side, height - 2 * side}}) {
        cairo_save(canvas);
        cairo_rectangle(canvas, band.x, band.y, band.width, band.height);
        cairo_clip(canvas);
        add_path(canvas, {shape.rect}, 0);
        add_path(canvas, shape, 0);
        gdk_cairo_set_source_rgba(canvas, &kShade);
        cairo_fill(canvas);
        add_path(canvas, shape, 0);
        add_path(canvas, shape, line);
        gdk_cairo_set_source_rgba(canvas, &kLight);
        cairo_fill(canvas);
        cairo_restore(canvas);
    }
}

gboolean on_draw(GtkWidget*, cairo_t* canvas, gpointer data) {
    const auto& [lit, line] = *static_cast<native::Window*>(data)->spotlight;
    cairo_save(canvas);
    cairo_set_fill_rule(canvas, CAIRO_FILL_RULE_EVEN_ODD);
    dim_around(canvas, lit.rect);
    if (lit.rect.width > 0) {
        glow(canvas, lit.rect);
        draw_line(canvas, lit, line);
    }
    cairo_restore(canvas);
    return FALSE;
}

}  // namespace

void set_spotlight(const std::string& label, const Spotlight& spotlight) {
    native::Window* window = native::find_window(label);
    if (!window) return;
    if (!window->spotlight) g_signal_connect(window->window, "draw", G_CALLBACK(on_draw), window);
    for (const auto& [x, y, width, height] :
         {window->spotlight.value_or(Spotlight()).lit.rect, spotlight.lit.rect})
        gtk_widget_queue_draw_area(GTK_WIDGET(window->window), static_cast<int>(x), static_cast<int>(y),
                                   static_cast<int>(width), static_cast<int>(height));
    window->spotlight = spotlight;
}

}  // namespace platform
