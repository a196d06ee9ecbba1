#pragma once

#include <map>
#include <string>
#include <string_view>

// The programs in which calls take place. From any thread.
namespace calls {

bool is_call_app(std::string_view id);

std::string normalize_app_id(std::string_view id);  // trimmed, lower case
std::string call_app_name(std::string_view id);     // for the user; never empty

struct AudioHolder {
    std::string name;
    bool browser = false;
    bool mic = false, output = false;
};
using AudioHolders = std::map<std::string, AudioHolder>;  // by the program's id
AudioHolders audio_holders();                             // who uses sound now, without recorders and mixers

}  // namespace calls
