#include "dictation/orb.h"

#include <fmt/format.h>

#include <utility>

#include "overlay/panels.h"
#include "platform/video_card.h"

namespace dictation {

namespace {

constexpr const char* kLabel = "dictation";
constexpr platform::Size kSize{188, 188};
constexpr platform::RoundedRect kCircle{{14, 14, 160, 160}, 80};

// The address tells the page what the desktop can do; when that changes, the window is made anew.
overlay::Panel current_panel() {
    static std::string made_with;
    std::string page = fmt::format("dictation.html?{}{}", platform::screen_is_composited() ? "" : "solid&",
                                   platform::has_graphics_card() ? "" : "soft");
    if (std::exchange(made_with, page) != page) destroy_orb();
    return {.label = kLabel,
            .page = page,
            .title = "Диктовка",
            .size = kSize,
            .needs_webgl = true,
            .translucent = platform::screen_is_composited()};
}

}  // namespace

void prepare_orb() {
    overlay::prepare_panel(current_panel());
    if (!platform::screen_is_composited()) platform::set_outline(kLabel, {kCircle});
}

void show_orb() {
    prepare_orb();
    auto saved = overlay::saved_position(kLabel, kSize);
    overlay::show_panel(current_panel(),
                        saved ? saved : overlay::default_position(overlay::Corner::bottom_centre, kSize));
}

void hide_orb() {
    platform::hide_window(kLabel);
}

void destroy_orb() {
    platform::destroy_window(kLabel);
}

}  // namespace dictation
