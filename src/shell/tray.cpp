#include "shell/tray.h"

#include <optional>

#include "platform/identity.h"
#include "platform/main_loop.h"
#include "platform/resources.h"
#include "platform/tray.h"
#include "shell/shell.h"

namespace shell {

namespace {

// Main thread only.
struct {
    std::optional<std::string> name;
    bool video = false;
} recording;
bool offers_updates = false;

platform::Menu menu_with(std::vector<platform::MenuItem> own) {
    platform::Menu menu = {{"open", "Открыть"}, {"folder", "Папка расшифровок"}};
    menu.insert(menu.end(), own.begin(), own.end());
    if (offers_updates) menu.push_back({"update", "Проверить обновление"});
    menu.push_back({"quit", "Выход"});
    return menu;
}

const char* pause_text(bool paused) {
    return paused ? "Продолжить запись" : "Пауза";
}

platform::Menu idle_menu() {
    return menu_with({{"capture", "Захват видео"}, {"record_call", "Записать только звук"}});
}

platform::Menu recording_menu() {
    return menu_with({{"rec_pause", pause_text(false)}, {"rec_stop", "Остановить запись"}});
}

}  // namespace

std::string tray_title(const std::optional<std::string>& name, bool video, bool paused) {
    if (!name) return platform::kApplicationName;
    std::string title =
        fmt::format("{} · идёт запись{} ({})", platform::kApplicationName, video ? " видео" : "", *name);
    return paused ? title + " · пауза" : title;
}

void build_tray(bool with_updates, std::function<void(const std::string& id)> chosen) {
    offers_updates = with_updates;
    platform::create_tray(platform::resource("icons/korvel-48.png").native(), platform::kApplicationName,
                          idle_menu(), std::move(chosen));
}

void show_recording_in_tray(std::optional<std::string> name, bool video) {
    platform::post([name = std::move(name), video] {
        recording = {name, video};
        platform::set_tray_title(tray_title(name, video, false));
        platform::set_tray_menu(name ? recording_menu() : idle_menu());
    });
}

void show_pause_in_tray(bool paused) {
    platform::post([paused] {
        platform::set_tray_title(tray_title(recording.name, recording.video, paused));
        platform::set_tray_item_text("rec_pause", pause_text(paused));
    });
}

}  // namespace shell
