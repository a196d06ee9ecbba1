#pragma once

#include <string>
#include <vector>

namespace lib {

// The whole life of the process, as the plug-in host or as the application; the answer is its exit code.
int run(std::vector<std::string> arguments);

}  // namespace lib
