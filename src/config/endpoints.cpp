#include "config/endpoints.h"

#ifdef KORVEL_TEST_BUILD
#include <cstdlib>

#include "base/files.h"
#include "base/json.h"
#endif

namespace config {

std::string service_address([[maybe_unused]] const char* name, std::string_view real) {
#ifdef KORVEL_TEST_BUILD
    if (const char* file = std::getenv("KORVEL_ENDPOINTS"))
        if (auto text = base::read_file(file))
            if (auto addresses = base::parse_json(*text)) return base::json_string(*addresses, name, real);
#endif
    return std::string(real);
}

}  // namespace config
