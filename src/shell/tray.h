#pragma once

#include <functional>
#include <optional>
#include <string>

// lib builds the tray and answers its items.
namespace shell {

std::string tray_title(const std::optional<std::string>& recording, bool video, bool paused);

// Main thread. with_updates: there is somewhere to get them from.
void build_tray(bool with_updates, std::function<void(const std::string& id)> chosen);

}  // namespace shell
