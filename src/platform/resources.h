#pragma once

#include <filesystem>
#include <string_view>

// Files that ship with the program: "icons/korvel-48.png". From any thread.
namespace platform {

// Beside the program, in a "resources" folder above it (a build folder), or installed in share/korvel. Test
// builds look into the folder KORVEL_RESOURCES first. The path needn't exist.
std::filesystem::path resource(std::string_view name);

}  // namespace platform
