#pragma once

#include <filesystem>
#include <initializer_list>
#include <utility>
#include <vector>

#include "support/temp_home.h"

// A home folder whose models are the tiny ones of tests/data/tiny-speech: a level of k/32 is token k.
class TinySpeech : public TempHome {
protected:
    TinySpeech() { use_models("tiny-speech"); }
    ~TinySpeech() override { ::unsetenv("KORVEL_RESOURCES"); }

    void use_models(const char* name) {
        const std::filesystem::path source = std::filesystem::path(KORVEL_SOURCE) / "tests/data" / name;
        std::filesystem::remove_all(data / "models");
        std::filesystem::create_directories(data);
        std::filesystem::copy(source / "models", data / "models", std::filesystem::copy_options::recursive);
        ::setenv("KORVEL_RESOURCES", (source / "resources").c_str(), 1);
    }

    using Levels = std::vector<std::pair<int, size_t>>;  // token and for how many samples
    static std::vector<float> sound(const Levels& levels) {
        std::vector<float> samples;
        for (auto [level, count] : levels)
            samples.insert(samples.end(), count, static_cast<float>(level) / 32);
        return samples;
    }
};
