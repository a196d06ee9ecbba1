#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// The command line: "--autostart" (started at login), "--ctx <action> <path>" (one file to process) and
// files.
namespace lib {

using Arguments = std::vector<std::string>;  // with the program's name

struct ContextAction {
    std::string action;  // "transcribe", "both" or "compress_<height>"
    std::filesystem::path file;
};

// To who asks for help, or for an option that there isn't.
struct Answer {
    std::string text;
    int exit_code = 0;
};
std::optional<Answer> answer_at_once(const Arguments& arguments);
bool has_autostart(const Arguments& arguments);
// Nothing unless the action is known and the file, seen from the launch's folder, is supported media.
std::optional<ContextAction> context_action(const Arguments& arguments, const std::filesystem::path& folder);
std::vector<std::string> files_to_open(const Arguments& arguments, const std::filesystem::path& folder);
// Without the program's name and what was meant for one start.
Arguments restart_arguments(const Arguments& arguments);

}  // namespace lib
