#include "permissions/permissions.h"

#include <cstdlib>
#include <string_view>

#include "platform/machine.h"
#include "platform/tray.h"
#include "platform/typing.h"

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
    using enum platform::TypingRight;
    const platform::TypingRight right = platform::typing_right();
    if (right == unneeded) return base::Json::array();
    const char* how =
        "Рабочий стол ещё не разрешил вставлять текст в другие программы. Он спросит об удалённом "
        "взаимодействии — разрешите его.";
    if (right == refused) how = "Рабочий стол не разрешил вставлять текст: надиктованное остаётся в истории.";
    if (right == impossible)
        how =
            "Этот рабочий стол не даёт вставлять текст в окна Wayland: у него не работает портал "
            "RemoteDesktop. "
            "Берите надиктованное из истории.";
    return {{{"id", "accessibility"},
             {"granted", right == given},
             {"purpose", "Диктовка вставляет текст в окно, где стоит курсор."},
             {"how", how},
             {"can_ask", right != impossible},
             {"needs_restart", false}}};
}

base::Result<> request_permission(const std::string& id) {
    if (id == "accessibility") platform::prepare_typing(true);
    for (const char* known : {"microphone", "accessibility", "screen", "camera"})
        if (id == known) return {};
    return base::fail("неизвестное разрешение «{}»", id);
}

}  // namespace permissions
