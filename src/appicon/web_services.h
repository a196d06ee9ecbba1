#pragma once

#include <string>
#include <string_view>

namespace appicon {

// The site of the service that a program belongs to; "" when it is no known one. program is in lower case.
std::string_view domain_of(std::string_view program);

}  // namespace appicon
