#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"

namespace vst_host {

// One effect that a plug-in's file or bundle offers.
struct Class {
    std::string cid;
    std::string name;
    std::string vendor;
    std::string sub;  // "Fx|Delay"
};

// Its effects, without instruments: from the bundle's own description, else by asking a child. An error
// of the cancelled kind isn't the plug-in's fault: the child didn't start or was killed, as when the program
// ends.
base::Result<std::vector<Class>> read_classes(
    const std::filesystem::path& plugin, std::chrono::milliseconds time_limit = std::chrono::seconds(30));

}  // namespace vst_host
