#include "permissions/permissions.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string_view>

#include "platform/machine.h"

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
    };
}

base::Json list_permissions() {
    return base::Json::array();
}

base::Result<Permission> read_permission(const std::string& id) {
    static constexpr std::array<std::string_view, 4> kIds = {"microphone", "accessibility", "screen",
                                                             "camera"};
    auto known = std::ranges::find(kIds, id);
    if (known == kIds.end()) return base::fail("неизвестное разрешение «{}»", id);
    return static_cast<Permission>(known - kIds.begin());
}

base::Result<> request_permission(Permission) {
    return {};
}

base::Result<> open_privacy_pane(Permission) {
    return base::fail(
        "В этой системе нет страницы разрешений: программе уже можно пользоваться микрофоном, "
        "камерой и экраном, если они подключены.");
}

}  // namespace permissions
