#pragma once

#include <string>
#include <string_view>

namespace base {

// An end of a connection, as the system's tables write it: "0000000000000000FFFF00000100007F:2CAA".
std::string connection_end(std::string_view address, int port);

// Whether the far end is on this computer and another person's: neither the user's nor the system's.
bool is_strangers(const std::string& far, const std::string& near, std::string_view table);

}  // namespace base
