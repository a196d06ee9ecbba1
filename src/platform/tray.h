#pragma once

#include <functional>
#include <string>
#include <vector>

// The icon in the tray. Main thread only. Without a tray host nothing shows and nothing fails.
namespace platform {

struct MenuItem {
    std::string id, text;
};
using Menu = std::vector<MenuItem>;

void create_tray(const std::string& icon_file, const std::string& title, const Menu& menu,
                 std::function<void(const std::string& id)> chosen);
// Some desktops have no place for the icon: the program can then be reached by its windows only. From any
// thread; the page event "tray:changed" tells when it changes.
bool tray_shows();
void set_tray_menu(const Menu& menu);
void set_tray_item_text(const std::string& id, const std::string& text);
void set_tray_title(const std::string& title);  // the tooltip where the host shows one

}  // namespace platform
