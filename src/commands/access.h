#pragma once

#include <string_view>

// Which window's page may call what.
namespace commands {

bool may_call(std::string_view window, std::string_view command);

}  // namespace commands
