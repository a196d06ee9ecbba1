#pragma once

#include <fmt/format.h>

#include <cstring>
#include <span>
#include <vector>

#include "support/temp_home.h"
#include "vst_host/vst_host.h"

// The host is whatever executable runs: so a test program that needs one has this for its main.
inline int test_or_host(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]) == "--vst-host")
        std::_Exit(vst_host::host_main({arguments + 2, arguments + count}));
    testing::InitGoogleMock(&count, arguments);
    return RUN_ALL_TESTS();
}

// The effects of tests/vst_host/plugin.
enum class Own { plain = 1, late, nan, chatty, crashing, hanging, flooding, wide, huge };

inline std::string cid_of(Own effect) {
    return fmt::format("56535432{:08X}0000000000000000", static_cast<int>(effect));
}

template <class T>
std::string bytes_of(const std::vector<T>& values) {
    return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T)};
}

template <class T = float>
std::vector<T> values_of(std::string_view bytes) {
    std::vector<T> values(bytes.size() / sizeof(T));
    bytes.copy(reinterpret_cast<char*>(values.data()), values.size() * sizeof(T));
    return values;
}

// A VST2 state file that sets the first parameters.
inline std::string state_with(const std::vector<float>& parameters) {
    return "KVV2\2" + bytes_of<uint32_t>({0, static_cast<uint32_t>(parameters.size())}) +
           bytes_of(parameters);
}

// A library of Debian's lsp-plugins-vst, whose folder has another name in each release.
inline std::filesystem::path lsp_library(std::string_view part_of_name) {
    for (const char* folder : {"/usr/lib/vst/lsp-plugins", "/usr/lib/vst/lsp-plugins.vst"}) {
        std::error_code missing;
        for (const auto& file : std::filesystem::directory_iterator(folder, missing))
            if (file.path().filename().native().contains(part_of_name)) return file.path();
    }
    return part_of_name;
}

// A home folder whose only plug-in is the tests' own.
class PluginHome : public TempHome {
protected:
    PluginHome() { ::setenv("KORVEL_PLUGIN_LIBRARY", (home / "lib").c_str(), 1); }

    std::filesystem::path install(const std::filesystem::path& name) {
        std::filesystem::create_directories((home / name).parent_path());
        std::filesystem::copy_file(KORVEL_TEST_PLUGIN, home / name);
        return home / name;
    }

    const std::filesystem::path own = install(".vst/own.so");
};
