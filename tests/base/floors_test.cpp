#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <regex>

#include "base/files.h"
#include "base/text.h"

namespace {

namespace fs = base::fs;

const fs::path kSource = fs::path(KORVEL_SOURCE) / "src";

struct Module {
    std::string floor;
    std::string uses;  // " config base "
    bool may_use(const std::string& name) const { return uses.find(" " + name + " ") != std::string::npos; }
};

// "# 2 what is kept on disk" begins a floor, "korvel_module(logs USES base)" places a module there.
std::map<std::string, Module> read_modules() {
    static const std::regex line(R"(\n# (\d) |\nkorvel_module\((\w+) USES ([^)]+)\))");
    std::string text = *base::read_file(kSource / "CMakeLists.txt"), floor;
    std::map<std::string, Module> modules;
    for (std::sregex_iterator found(text.begin(), text.end(), line), end; found != end; ++found) {
        if ((*found)[1].matched)
            floor = (*found)[1];
        else
            modules[(*found)[2]] = {floor,
                                    std::regex_replace(" " + found->str(3) + " ", std::regex(R"(\s+)"), " ")};
    }
    return modules;
}

}  // namespace

TEST(Floors, NoModuleUsesOneAboveAndNoFileMoreThanItsModule) {
    auto modules = read_modules();
    size_t seen = 0;
    for (const auto& [name, module] : modules) {
        for (const auto& [other, used] : modules)
            EXPECT_TRUE(!module.may_use(other) || used.floor <= module.floor) << name << " uses " << other;
        for (const auto& entry : fs::recursive_directory_iterator(kSource / name)) {
            if (!entry.is_regular_file()) continue;
            std::string text = *base::read_file(entry.path());
            for (std::string_view line : base::split_lines(text)) {
                if (!line.starts_with("#include \"")) continue;
                std::string included(line.substr(10, line.find('/') - 10));
                if (!modules.contains(included) || included == name) continue;
                ++seen;
                EXPECT_TRUE(module.may_use(included)) << entry.path() << ": " << line;
                EXPECT_EQ(line.find("platform/linux/"), line.npos)
                    << entry.path() << " reaches behind the platform's headers: " << line;
            }
        }
    }
    EXPECT_GT(seen, 50u);
}

TEST(Floors, NoModulesUseEachOtherInACircle) {
    auto left = read_modules();
    auto uses_none_of_the_rest = [&](const auto& one) {
        return std::ranges::none_of(left, [&](const auto& other) { return one.second.may_use(other.first); });
    };
    while (std::erase_if(left, uses_none_of_the_rest) > 0) continue;
    for (const auto& [name, module] : left) ADD_FAILURE() << name << " is in a circle or stands on one";
}
