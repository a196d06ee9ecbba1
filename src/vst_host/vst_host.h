#pragma once

#include <string>
#include <vector>

// Plug-ins of other makers run in a child process: this executable, started with "--vst-host <mode> …".
namespace vst_host {

// The child's whole life; the answer is its exit code. Failures end in "kv-error: <text>" on standard error
// and 2.
int host_main(const std::vector<std::string>& arguments);

}  // namespace vst_host
