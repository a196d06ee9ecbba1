#pragma once

#include <string>

#include "base/json.h"
#include "base/result.h"

// What this system offers the pages and what it asks the user before a program may listen, look or type.
// Linux desktops ask nothing of an ordinary program, but for a Wayland one before text is put into other
// windows.
namespace permissions {

base::OrderedJson platform_info();
base::Json list_permissions();
base::Result<> request_permission(const std::string& id);  // only an unknown name is an error

}  // namespace permissions
