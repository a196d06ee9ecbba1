#pragma once

#include <string>

#include "base/json.h"
#include "base/result.h"

// What this system offers the pages and what it asks the user before a program may listen, look or type.
// Linux desktops ask nothing of an ordinary program, so there is nothing to list and nothing to request.
namespace permissions {

base::OrderedJson platform_info();
base::Json list_permissions();

enum class Permission { microphone, accessibility, screen, camera };
base::Result<Permission> read_permission(const std::string& id);
base::Result<> request_permission(Permission permission);
base::Result<> open_privacy_pane(Permission permission);  // there is none here: always an error for the user

}  // namespace permissions
