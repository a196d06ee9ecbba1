#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// The programs in which calls take place. From any thread.
namespace calls {

bool is_call_app(std::string_view id);

std::string normalize_app_id(std::string_view id);  // trimmed, lower case
std::string call_app_name(std::string_view id);     // for the user; never empty

struct AudioHolder {
    std::string name;
    bool browser = false;
    bool mic = false, output = false;
    std::string microphone{};         // the one that it holds, listening or not
    bool muted = false;               // it holds one and takes no sound from it
    std::vector<uint32_t> playing{};  // its streams
    std::vector<uint32_t> heard{};    // those of them that aren't silent
};
using AudioHolders = std::map<std::string, AudioHolder>;  // by the program's id
AudioHolders audio_holders();                             // who uses sound now, without recorders and mixers

// All that tells calls.
struct SoundUse {
    AudioHolders programs;
    std::vector<std::string> microphones;  // that are plugged in
    int restarts = 0;                      // of the sound server
};
SoundUse sound_use();

}  // namespace calls
