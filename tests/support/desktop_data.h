#pragma once

#include <glib.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

// The desktop's trash lies in a folder of the tests' own; its place is fixed for the life of the process.
inline struct DesktopData {
    std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("korvel-test-desktop-" + std::to_string(::getpid()));
    DesktopData() {
        std::filesystem::create_directories(folder);
        ::setenv("XDG_DATA_HOME", folder.c_str(), 1);
        ::setenv("HOME", folder.c_str(), 1);
        g_get_home_dir();  // it is kept, too, and the trash needs it to exist
    }
    ~DesktopData() {
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    }
} desktop;
