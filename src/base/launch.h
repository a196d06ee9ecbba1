#pragma once

#include <array>

#include "base/process.h"

namespace base {

// The bare start of a child, for Process alone; gives its pid. It leads a process group of its own, so that
// signals reach what it starts itself, too. streams: its input, output and errors; -1 shares the program's.
Result<int> launch(const fs::path& program, const ProcessOptions& options, std::array<int, 3> streams);

}  // namespace base
