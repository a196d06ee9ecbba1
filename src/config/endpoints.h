#pragma once

#include <string>
#include <string_view>

namespace config {

// Scheme and host of a service on the internet. Test builds take it from the JSON file that KORVEL_ENDPOINTS
// names, so that a local stand-in serves in its place; a released program doesn't listen to this.
std::string service_address(const char* name, std::string_view real);

}  // namespace config
