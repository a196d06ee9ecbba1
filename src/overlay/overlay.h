#pragma once

#include <string>

#include "base/result.h"

// Floating panels stay in front. A panel is a window made with platform::WindowKind::panel or key_panel: it
// takes no focus, lies over the others and shows on all desktops. Full-screen programs come up above it all
// the same, so a thread brings the shown panels back to the front.
namespace overlay {

// From any thread. Raises the panel now and every 750 ms for as long as it shows; ends when it is hidden or
// closed, or when it doesn't show within 13 rounds. Call it after the panel was shown. One that steps
// aside never stays over the buttons of a call that rings.
void keep_on_top(const std::string& label, bool steps_aside);

// Where the user put a panel, kept in the settings for its next opening. Unknown labels are refused.
base::Result<> save_position(const std::string& label, int x, int y);

}  // namespace overlay
