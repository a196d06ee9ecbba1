#include "permissions/permissions.h"

#include <cstdlib>
#include <string_view>

#include "platform/machine.h"
#include "platform/tray.h"

namespace permissions {

base::OrderedJson platform_info() {
    const char* gpu = std::getenv("KORVEL_ENABLE_COREML");
    return {
        {"os", "linux"},
        {"calls", true},
        {"contextMenu", false},
        {"callsCaptureAllAudio", true},
        {"dictation", true},
        {"gpuChoice", gpu && std::string_view(gpu) == "1"},
        {"needsPermissionHints", false},
        {"arch", platform::architecture()},
        {"translated", false},
        {"tray", platform::tray_shows()},
    };
}

base::Json list_permissions() {
    return base::Json::array();
}

base::Result<> request_permission(const std::string& id) {
    for (const char* known : {"microphone", "accessibility", "screen", "camera"})
        if (id == known) return {};
    return base::fail("неизвестное разрешение «{}»", id);
}

}  // namespace permissions
