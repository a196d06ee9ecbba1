#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// One running program for each data folder.
namespace platform {

struct Launch {
    std::vector<std::string> arguments;  // with the program's name
    std::filesystem::path folder;        // the working folder of the launch
};

// True when this is the first instance; later launches then call handler on a thread of its own.
// False when another instance runs: it has got this launch. Waits for one that is ending to take its place.
bool claim_instance(const std::filesystem::path& data_folder, const Launch& launch,
                    std::function<void(Launch)> handler);
void refuse_launches();   // this instance is ending: whoever is launched from now on waits and takes over
void release_instance();  // before a restart

}  // namespace platform
