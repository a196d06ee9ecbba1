#pragma once

#include <cstdint>
#include <string>

// With these the desktop shows a monitor again without asking its user. Never on the main thread.
namespace platform::native {

std::string read_cast_token(uint32_t display);  // "": there is none, or the user has taken it back
void keep_cast_token(uint32_t display, const std::string& token);

}  // namespace platform::native
