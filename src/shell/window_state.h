#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

// For lib, which starts the shell and hears the windows' events. Main thread.
namespace shell {

base::Result<> build_first_main_window(bool minimised);
void note_window_restored(const std::string& label);  // by the user, and without a page
void note_window_destroyed(const std::string& label);

}  // namespace shell
