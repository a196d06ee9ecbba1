#include <gtest/gtest.h>

#include <map>

#include "base/files.h"
#include "base/text.h"

// A file includes only from its own floor or from one below.
TEST(Floors, NoIncludeRunsUpwards) {
    const std::vector<std::vector<std::string>> floors = {
        {"base"},
        {"platform"},
        {"logs", "config", "storage", "store", "record_files"},
        {"shell", "overlay", "hotkeys", "ui_close", "permissions", "appicon"},
        {"models", "ffmpeg", "asr", "whisper_onnx", "live_asr", "normalize", "bench", "fbank", "diar",
         "audio_in", "live_filters"},
        {"pipeline",   "sinks",        "youtube",        "calls",      "dictation", "inject",  "llm",
         "llm_run",    "ollama",       "screenrec",      "campreview", "capture",   "recwin",  "video_export",
         "video_edit", "video_stream", "video_defaults", "vst_host",   "updater",   "feedback"},
        {"onboarding"},
        {"commands", "offload"},
        {"lib", "main.cpp"},
    };
    std::map<std::string, size_t> floor_of;
    for (size_t floor = 0; floor < floors.size(); ++floor)
        for (const auto& module : floors[floor]) floor_of[module] = floor;

    base::fs::path source = base::fs::path(KORVEL_SOURCE) / "src";
    size_t seen = 0;
    for (const auto& entry : base::fs::recursive_directory_iterator(source)) {
        if (base::extension(entry.path()) != "cpp" && base::extension(entry.path()) != "h") continue;
        std::string file = base::fs::relative(entry.path(), source).native();
        std::string module = file.substr(0, file.find('/'));
        ASSERT_TRUE(floor_of.contains(module)) << file << " stands on no floor";
        std::string text = *base::read_file(entry.path());
        for (std::string_view line : base::split_lines(text)) {
            if (!line.starts_with("#include \"")) continue;
            std::string included(line.substr(10));
            included = included.substr(0, included.find_first_of("/\""));
            if (!floor_of.contains(included)) continue;  // a neighbour in the same folder
            ++seen;
            EXPECT_LE(floor_of[included], floor_of[module]) << file << ": " << line;
            bool toolkit_free =
                module == "platform" || line.find("platform/linux/") == std::string_view::npos;
            EXPECT_TRUE(toolkit_free) << file << " reaches behind the platform's headers: " << line;
        }
    }
    EXPECT_GT(seen, 50u);
}
