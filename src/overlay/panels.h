#pragma once

#include <optional>
#include <string>

#include "platform/windows.h"

// Making and placing the small windows. Main thread only; sizes and places are logical points.
namespace overlay {

struct Panel {
    std::string label, page, title;
    platform::Size size;
    bool takes_keys = false;
    bool in_switcher = false;  // the user finds it among the programs' windows, too
    platform::Size minimum{};  // with one, the user may resize it
    bool needs_webgl = false, translucent = false;
    bool follows_text = false;  // its size is an enlarged() one
    bool steps_aside = false;   // so that the buttons of a call that rings stay free
};

// What a page of texts takes on the screen when it is made for this size.
platform::Size enlarged(platform::Size size);

// Makes the window at its first call, later only shows it again: frameless, transparent, kept in front, never
// taking the focus by itself. Without a position it stays where it is. False, with a line in the log, when it
// couldn't be made. platform::hide_window hides it.
bool show_panel(const Panel& panel, std::optional<platform::Point> position);
bool prepare_panel(const Panel& panel);  // only makes it, so that it shows at once when it is needed

// On the main monitor.
enum class Corner { top_right, bottom_right, bottom_centre, bottom_left };
std::optional<platform::Point> default_position(Corner corner, platform::Size size);

// Where the user left it (save_position). Nothing when no monitor shows that place any more.
std::optional<platform::Point> saved_position(const std::string& label, platform::Size size);

bool is_in_view(const platform::Rect& rect);  // a monitor shows its centre
// Of the monitor that shows the rectangle's centre, else most of it; without the desktop's bars.
std::optional<platform::Rect> work_area_around(const platform::Rect& rect);
// Where it covers none of the others: as little above or below its own place as the area allows.
platform::Point kept_clear(const platform::Rect& rect, const std::vector<platform::Rect>& others,
                           const platform::Rect& area);
// From what other programs keep in front, and not back later. Not from under the pointer, which may be about
// to press a button there.
void step_aside(const std::string& label);
// As near to the rectangle's own corner as it can be without leaving the area.
platform::Point kept_inside(const platform::Rect& rect, const platform::Rect& area);

}  // namespace overlay
