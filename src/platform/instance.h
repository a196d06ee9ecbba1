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
    std::filesystem::path program{};     // which was started; the launch adds this and its version by itself
    std::string version{};
};

// True when this is the first instance; later launches then call handler on a thread of its own, which
// answers whether this program stays what it is: false when it begins anew for the launch. False when another
// instance runs: it has got this launch. Who has started another copy and gets the one that ran already reads
// so in the terminal. Waits for one that is ending to take its place.
bool claim_instance(const std::filesystem::path& data_folder, const Launch& launch,
                    const std::function<bool(Launch)>& handler);
bool is_replaced();       // this program's file, by a newer version, say
void refuse_launches();   // this instance is ending: whoever is launched from now on waits and takes over
void release_instance();  // before a restart

}  // namespace platform
