#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

// Whether what answers at this port of the computer belongs to another person: neither to this user nor to
// the system.
bool is_strangers_port(int port);
// The same by the system's table of connections.
bool is_strangers_port(int port, std::string_view table, uint32_t user);

}  // namespace platform
