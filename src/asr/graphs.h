#pragma once

#include <vector>

#include "asr/session.h"

namespace asr {

// Opens the graphs of a model in their order; the first failure ends it. A damaged file is set aside, so that
// the model counts as missing. Errors are for the user.
base::Result<std::vector<Session>> open_graphs(const std::vector<fs::path>& graphs, bool accelerate,
                                               int threads = cpu_threads());

}  // namespace asr
