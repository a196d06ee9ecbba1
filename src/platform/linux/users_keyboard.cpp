#include "platform/linux/users_keyboard.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/keysym.h>

#include <algorithm>
#include <string_view>

#include "platform/shortcuts.h"
#include "platform/typing.h"

namespace platform {

namespace {

// Keys by their numbers, which all keyboards share; the modifiers on the left.
struct ModifierKey {
    Modifier modifier;
    KeyCode key;
    unsigned mask;
};
constexpr ModifierKey kModifiers[] = {
    {kShift, 50, ShiftMask}, {kControl, 37, ControlMask}, {kAlt, 64, Mod1Mask}, {kSuper, 133, Mod4Mask}};
constexpr KeyCode kV = 55;

class UsersKeyboard {
public:
    UsersKeyboard() : display_(XOpenDisplay(nullptr)) {
        if (display_) map_ = XkbGetMap(display_, XkbKeyTypesMask | XkbKeySymsMask, device());
    }
    ~UsersKeyboard() {
        if (map_) XkbFreeKeyboard(map_, XkbAllComponentsMask, True);
        if (display_) XCloseDisplay(display_);
    }
    UsersKeyboard(const UsersKeyboard&) = delete;
    XkbDescPtr map() const { return map_; }

private:
    // The keyboard that all devices share has other layouts once we have typed.
    unsigned device() const {
        int event, error, opcode, count = 0;
        if (!XQueryExtension(display_, "XInputExtension", &opcode, &event, &error)) return XkbUseCoreKbd;
        XIDeviceInfo* devices = XIQueryDevice(display_, XIAllDevices, &count);
        unsigned found = XkbUseCoreKbd;
        for (int i = 0; i < count; ++i)
            if (devices[i].use == XISlaveKeyboard && !std::string_view(devices[i].name).contains("XTEST"))
                found = static_cast<unsigned>(devices[i].deviceid);
        if (devices) XIFreeDeviceInfo(devices);
        return found;
    }

    Display* display_;
    XkbDescPtr map_ = nullptr;
};

}  // namespace

bool switch_the_layout(uint32_t modifiers) {
    if (!is_wayland_session()) return false;
    const UsersKeyboard keyboard;
    unsigned all = 0;
    for (const ModifierKey& one : kModifiers)
        if (modifiers & one.modifier) all |= one.mask;
    return keyboard.map() && std::ranges::any_of(kModifiers, [&](const ModifierKey& last) {
               unsigned used;
               KeySym meaning = NoSymbol;
               return (modifiers & last.modifier) &&
                      XkbTranslateKeyCode(keyboard.map(), last.key, all & ~last.mask, &used, &meaning) &&
                      meaning >= XK_ISO_Group_Latch && meaning <= XK_ISO_Last_Group_Lock;
           });
}

bool native::has_paste_key() {
    const UsersKeyboard keyboard;
    XkbDescPtr map = keyboard.map();
    if (!map) return true;
    for (int layout = 0; layout < XkbKeyNumGroups(map, kV); ++layout)
        if (XkbKeySymEntry(map, kV, 0, layout) == XK_v) return true;
    return false;
}

}  // namespace platform
