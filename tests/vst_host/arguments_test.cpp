#include <gtest/gtest.h>

#include "vst_host/vst_host.h"

TEST(HostArguments, WrongOnesAreAnswered) {
    struct Case {
        std::vector<std::string> arguments;
        const char* text;
    };
    for (const Case& c :
         std::vector<Case>{{{}, "неизвестная команда хоста VST3"},
                           {{"Scan", "/x.vst3"}, "неизвестная команда хоста VST3"},
                           {{"scan"}, "scan: нет пути"},
                           {{"edit", "/x.vst3", "id", "state"}, "edit: не хватает аргументов"},
                           {{"render", "/x.vst3", "id", "-", "in"}, "render: не хватает аргументов"},
                           {{"stream", "/x.vst3", "id"}, "stream: не хватает аргументов"}}) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(vst_host::host_main(c.arguments), 2);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "\nkv-error: " + std::string(c.text) + "\n");
    }
}
