#pragma once

#include <vector>

#include "asr/session.h"

namespace asr {

// Opens a model's graph; a damaged file is set aside and counts as missing. Errors are for the user.
base::Result<Session> open_graph(const fs::path& graph, bool accelerate, int threads = cpu_threads(),
                                 Scratch scratch = Scratch::kept);

// In their order; the first failure ends it.
base::Result<std::vector<Session>> open_graphs(const std::vector<fs::path>& graphs, bool accelerate,
                                               int threads = cpu_threads());

}  // namespace asr
