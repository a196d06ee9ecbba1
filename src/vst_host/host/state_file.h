#pragma once

#include <cstdint>
#include <optional>
#include <variant>

#include "vst_host/host/plugin.h"

// A plug-in's settings on the disk. Numbers are 32 bits, little-endian.
namespace vst_host::host {

// "KVV2", a byte for the kind, the program; then the chunk (kind 1), or a count and so many floats (kind 2).
struct Vst2State {
    int32_t program = 0;
    std::variant<std::string, std::vector<float>> settings;
};
std::string encode(const Vst2State& state);
Result<Vst2State> decode_vst2_state(std::string_view file);

// "KVV3", then each part after its length.
struct Vst3State {
    std::string component;
    std::string controller;
};
std::string encode(const Vst3State& state);
Result<Vst3State> decode_vst3_state(std::string_view file);

Result<std::optional<std::string>> load_state_file(const fs::path& file);  // nothing when there is none
Result<> save_state_file(const fs::path& file, std::string_view bytes);    // on failure the old file stays

}  // namespace vst_host::host
