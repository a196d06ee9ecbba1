#include "platform/ports.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <string>
#include <utility>

#include "base/files.h"
#include "base/text.h"

namespace platform {

// "0: 0100007F:2CAA 00000000:0000 0A 00000000:00000000 00:00000000 00000000 1000 …": its own end, the other
// one, …, its owner. A listener may be closed once it has answered, but not the connection.
bool is_strangers_port(int port, std::string_view table, uint32_t user) {
    return std::ranges::any_of(base::split_lines(table), [&](std::string_view line) {
        unsigned own = 0, owner = 0;
        return std::sscanf(std::string(line).c_str(), "%*s %*[0-9A-F]:%x %*s %*s %*s %*s %*s %u", &own,
                           &owner) == 2 &&
               std::cmp_equal(own, port) && owner != user && base::is_person(owner);
    });
}

bool is_strangers_port(int port) {
    return std::ranges::any_of(
        std::array{"/proc/self/net/tcp", "/proc/self/net/tcp6"}, [&](const char* file) {
            return is_strangers_port(port, base::read_file(file).value_or(""), ::getuid());
        });
}

}  // namespace platform
