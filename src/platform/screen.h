#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/pictures.h"
#include "platform/windows.h"

// What is on the screen, and moving pictures of it. All places are physical pixels of the whole desktop.
namespace platform {

struct Display {
    uint32_t id = 0;  // stays while the display is connected
    Rect area;
    bool is_main = false;
};

struct ScreenWindow {
    uint64_t number = 0;  // as window_number tells for ours
    int process = 0;      // 0: unknown
    std::string title;
    std::string program;    // what its program calls itself: "firefox"
    Rect place;             // with its title bar, without its shadow
    Rect filmed;            // what a recording shows of that
    bool ordinary = true;   // a program's window or dialog; false: a dock, a panel, a menu, a tool tip
    bool in_front = false;  // kept above all others: a notification, a call that rings
    double opacity = 1;
};

struct Pointer {
    Point place;
    bool left = false, right = false, middle = false;  // pressed buttons
};

struct ScreenRequest {
    uint64_t window = 0;  // the number of the only window to show; 0: the area with all that lies there
    Rect area;
    uint32_t display = 0;       // the area is all of this one, and goes with it to another place or size
    int width = 0, height = 0;  // of the pictures, even; what is shown is scaled to fit, with black beside it
    bool pointer = false;       // drawn in
    // Windows of this program are left out of an area, as if they weren't there, but for this one.
    uint64_t own_window = 0;
};

inline constexpr uint64_t kPickedWindow = UINT64_MAX;  // the one that the user picks when the desktop asks

// What may be recorded, for as long as somebody holds it.
struct Permit {
    uint64_t window = 0;  // as in the request
    Rect area;
    std::shared_ptr<const void> held;
};

// From any thread. Without an X11 display lists are empty and recording is an error. In a Wayland session
// only the windows of X11 programs are listed; of all else the desktop's portal gives a cast, where it has
// one.
class Screen {
public:
    virtual ~Screen() = default;
    virtual std::vector<Display> displays() = 0;      // without those that mirror another
    virtual std::vector<ScreenWindow> windows() = 0;  // all that can be seen but the desktop, front to back
    virtual std::optional<ScreenWindow> window(
        uint64_t number) = 0;  // also hidden; nothing when it was closed
    virtual std::optional<Pointer> pointer() = 0;

    // Whether a window of less than that height lies over or under it. Quick enough to be asked all the time.
    virtual bool meets_low_window(uint64_t, double) { return false; }

    // Also one that mirrors another by now.
    virtual std::optional<Display> display(uint32_t id) {
        for (const Display& each : displays())
            if (each.id == id) return each;
        return std::nullopt;
    }

    virtual bool records_areas() { return true; }
    // The desktop asks its user before anything is recorded. It lists no windows: he picks one in its dialog.
    virtual bool asks_user() { return false; }
    // Waits for that; cancelled when he says no. The answer's area is the screen that he picked. Never on the
    // main thread.
    virtual base::Result<Permit> permit(const ScreenRequest& wish) {
        return Permit{wish.window, wish.area, {}};
    }
    // How large the sharpest recording of it is: a desktop may count in larger pixels than its screens have.
    virtual Size pixels(const ScreenRequest& request) {
        return Size(request.area.width, request.area.height);
    }

    // At most kFrameRate pictures a second, the first at once; none while a window is minimised or a display
    // gone. Lost when the window is closed or the area is no longer on the desktop.
    virtual base::Result<std::unique_ptr<PictureStream>> record(const ScreenRequest& request,
                                                                PictureHandler handler) = 0;
};

// Asks the window manager to bring another program's window to the front and give it the keyboard.
void activate_window(uint64_t number);

Screen& screen();
void replace_screen(Screen* other);  // for tests; nullptr: the system's again

}  // namespace platform
