#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// The desktop's secret service. Without it every call is an error; nothing is ever kept in clear text.
// From any thread but the main one (the user may be asked to unlock it).
namespace platform {

base::Result<> set_secret(std::string_view service, std::string_view account, std::string_view secret);
base::Result<std::optional<std::string>> read_secret(std::string_view service, std::string_view account);
base::Result<> delete_secret(std::string_view service, std::string_view account);  // missing is no error
bool secrets_are_open();  // they can be read now without a question to the user

}  // namespace platform
