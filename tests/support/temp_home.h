#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "base/files.h"

// A home folder of its own for each test, so that the data folder starts empty.
class TempHome : public testing::Test {
protected:
    TempHome() {
        std::string pattern = (std::filesystem::temp_directory_path() / "korvel-test-XXXXXX").string();
        home = ::mkdtemp(pattern.data());
        ::setenv("HOME", home.c_str(), 1);
        data = home / "Library/Application Support/Korvel";
    }
    ~TempHome() override {
        std::error_code ignored;
        std::filesystem::remove_all(home, ignored);
    }

    static void write(const std::filesystem::path& file, std::string_view text) {
        ASSERT_TRUE(base::make_private_folder(file.parent_path()));
        std::ofstream stream(file, std::ios::binary);
        ASSERT_TRUE(stream << text) << file;
    }
    static std::string read(const std::filesystem::path& file) {
        return base::read_file(file).value_or("(missing)");
    }

    std::filesystem::path home, data;
};
