#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// The command line: "--autostart" (started at login), "--ctx <action> <path>" (one file to process), files to open.
namespace lib {

using Arguments = std::vector<std::string>;  // with the program's name

struct ContextAction {
    std::string action;  // "transcribe", "both" or "compress_<height>"
    std::filesystem::path file;
};

bool has_autostart(const Arguments& arguments);
// Nothing unless the action is known and the file is there and of a supported kind. folder is that of the launch.
std::optional<ContextAction> context_action(const Arguments& arguments, const std::filesystem::path& folder);
std::vector<std::string> files_to_open(const Arguments& arguments, const std::filesystem::path& folder);
Arguments restart_arguments(const Arguments& arguments);  // without what was meant for one start, without the name

// How many threads the inference library takes for itself.
int inference_threads(std::optional<int> performance_cores, std::optional<int> physical_cores, int logical_cores);

}  // namespace lib
