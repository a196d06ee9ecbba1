#include "base/strangers.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>

#include "base/files.h"
#include "base/text.h"

namespace base {

std::string connection_end(std::string_view address, int port) {
    in6_addr binary{};
    const std::string text = fmt::format("{}{}", address.contains(':') ? "" : "::ffff:", address);
    ::inet_pton(AF_INET6, text.c_str(), &binary);
    const auto& words = binary.s6_addr32;
    return fmt::format("{:08X}{:08X}{:08X}{:08X}:{:04X}", words[0], words[1], words[2], words[3], port);
}

// "0: 0100007F:2CAA 0100007F:D1BC 01 00000000:00000000 00:00000000 00000000 1000 …": an end, the one that it
// is connected with, …, its owner. Until it is accepted that may be the system; the listener stands in the
// same table.
bool is_strangers(const std::string& far, const std::string& near, std::string_view table) {
    const std::string all_addresses = std::string(32, '0') + far.substr(32);
    bool is_here = false, is_strange = false;
    for (std::string_view line : split_lines(table)) {
        char own[40], other[40];
        unsigned owner = 0;
        if (std::sscanf(std::string(line).c_str(), "%*s %39s %39s %*s %*s %*s %*s %u", own, other, &owner) !=
            3)
            continue;
        // Of an IPv4 address, one table has only the last eight digits.
        const bool is_far = far.ends_with(own) && near.ends_with(other);
        const bool listens = std::string_view(other).ends_with(":0000") &&
                             (far.ends_with(own) || all_addresses.ends_with(own));
        is_here |= is_far;
        is_strange |= (is_far || listens) && owner != ::getuid() && is_person(owner);
    }
    return is_here && is_strange;
}

}  // namespace base
