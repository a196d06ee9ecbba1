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

// True when this is the first instance; later launches then call handler on a thread of its own, which
// answers whether this program stays what it is: false when it begins anew for the launch. False when another
// instance runs: it has got this launch. Who has started a newer version and gets the old one reads so in the
// terminal. Waits for one that is ending to take its place.
bool claim_instance(const std::filesystem::path& data_folder, const Launch& launch,
                    std::function<bool(Launch)> handler);
// By a newer version, say. Its link no longer tells the place: linkers rename the old file, then delete it.
bool is_replaced(const std::string& process = "self");
void refuse_launches();   // this instance is ending: whoever is launched from now on waits and takes over
void release_instance();  // before a restart

}  // namespace platform
