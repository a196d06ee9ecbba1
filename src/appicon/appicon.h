#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

// Icons of other programs and of web services, as texts that a page puts into an image element.
namespace appicon {

// program is an absolute path, an application id ("us.zoom.xos"), a program's name ("zoom.exe") or the key of
// a service ("polza"). Only for services that the computer has no icon of, and neither before the wizard's
// end nor with the statistics switched off, two public sites are asked; each service once in a run, also when
// there is no icon. May wait for disk and network.
std::optional<std::string> icon_data_url(const std::string& program);

// {name as asked: icon}; names without an icon are left out.
base::Json icons_of(const std::vector<std::string>& programs);

}  // namespace appicon
