#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/process.h"
#include "base/result.h"

// Plug-ins of other makers run in a child process: this executable, started with "--vst-host <mode> …". The
// child's code is in host/, and protocol.h tells what the two say to each other.
namespace vst_host {

namespace fs = std::filesystem;
using base::Result;

// The child's whole life; the answer is its exit code. Failures end in "kv-error: <text>" on standard error
// and 2.
int host_main(const std::vector<std::string>& arguments);

// ---- Where plug-ins lie

std::vector<fs::path> plugin_folders();  // those of VST3, then those of VST2; existing or not
fs::path user_folder();                  // of VST3

// The one rule by which a stored path is accepted before it is loaded. The answer is the path to load.
Result<fs::path> resolve_plugin_path(const fs::path& path);

// ---- A filter's settings: a file that only the child reads and writes

inline constexpr const char* kFilterNotFound = "Фильтр не найден — откройте правку заново.";

bool is_valid_cid(std::string_view cid);  // 32 hexadecimal digits
bool is_filter_id(std::string_view id);   // 1 to 16 of a–z and 0–9, so that it can be part of a file name

fs::path state_file_path(const fs::path& anchor, std::string_view id);
std::string state_argument(const fs::path& anchor, std::string_view id);  // for the child: "-" without a file
Result<fs::path> state_path_for(const std::string& key, std::string_view id);  // of a record or the defaults
Result<bool> copy_state_file(const fs::path& from, const fs::path& to);  // false: there is nothing to copy

// What the user calls "mic", "sys" and "mix"; nothing for any other name.
std::optional<std::string_view> track_title(std::string_view track);

// ---- Running the child

base::ProcessOptions host_command(std::vector<std::string> arguments);  // the mode first; no pipes yet

struct HostJob {
    std::vector<std::string> arguments;
    std::chrono::milliseconds time_limit;
    base::CancelFlag cancel = {};
    std::function<void(double fraction)> on_progress = {};  // 0 to 1, on the caller's thread
};

struct HostJobResult {
    bool done = false;                   // the rendered file is whole
    std::optional<std::string> classes;  // what a scan found, as JSON
    std::optional<std::string> error;    // the child's own sentence, or that it took too long
    base::ExitStatus status;
};

// Waits for the end. An error: the child didn't start, or the job was cancelled.
Result<HostJobResult> run_host_job(const HostJob& job);
std::string crash_text(const base::ExitStatus& status);  // "Плагин упал."

// ---- Commands

// May take 30 s for each new plug-in; the others come from the cache unless forced.
base::Json vst_list(bool force);
Result<std::string> vst_open_folder();
Result<bool> vst_state_copy(const std::string& from_key, const std::string& from_id,
                            const std::string& to_key,
                            const std::string& to_id);  // false: nothing to copy

}  // namespace vst_host
