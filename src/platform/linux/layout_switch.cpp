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

// Left ones by their numbers, which all keyboards share.
struct ModifierKey {
    Modifier modifier;
    KeyCode key;
    unsigned mask;
};
constexpr ModifierKey kKeys[] = {
    {kShift, 50, ShiftMask}, {kControl, 37, ControlMask}, {kAlt, 64, Mod1Mask}, {kSuper, 133, Mod4Mask}};

// XWayland's copy of the user's. The keyboard that all devices share has other layouts once we have typed.
unsigned users_keyboard(Display* display) {
    int event, error, opcode, count = 0;
    if (!XQueryExtension(display, "XInputExtension", &opcode, &event, &error)) return XkbUseCoreKbd;
    XIDeviceInfo* devices = XIQueryDevice(display, XIAllDevices, &count);
    unsigned found = XkbUseCoreKbd;
    for (int i = 0; i < count; ++i)
        if (devices[i].use == XISlaveKeyboard && !std::string_view(devices[i].name).contains("XTEST"))
            found = static_cast<unsigned>(devices[i].deviceid);
    if (devices) XIFreeDeviceInfo(devices);
    return found;
}

}  // namespace

bool switch_the_layout(uint32_t modifiers) {
    if (!is_wayland_session()) return false;
    Display* display = XOpenDisplay(nullptr);
    if (!display) return false;
    XkbDescPtr map = XkbGetMap(display, XkbKeyTypesMask | XkbKeySymsMask, users_keyboard(display));
    unsigned all = 0;
    for (const ModifierKey& one : kKeys)
        if (modifiers & one.modifier) all |= one.mask;
    const bool switches = map && std::ranges::any_of(kKeys, [&](const ModifierKey& last) {
                              unsigned used;
                              KeySym meaning = NoSymbol;
                              return (modifiers & last.modifier) &&
                                     XkbTranslateKeyCode(map, last.key, all & ~last.mask, &used, &meaning) &&
                                     meaning >= XK_ISO_Group_Latch && meaning <= XK_ISO_Last_Group_Lock;
                          });
    if (map) XkbFreeKeyboard(map, XkbAllComponentsMask, True);
    XCloseDisplay(display);
    return switches;
}

}  // namespace platform
