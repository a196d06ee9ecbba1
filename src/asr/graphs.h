#pragma once

#include <vector>

#include "asr/session.h"

namespace asr {

// Opens a graph of a model. A damaged file is set aside, so that the model counts as missing. Errors are for
// the user.
base::Result<Session> open_graph(const fs::path& graph, bool accelerate, int threads = cpu_threads(),
                                 Scratch scratch = Scratch::kept);

// In their order; the first failure ends it.
base::Result<std::vector<Session>> open_graphs(const std::vector<fs::path>& graphs, bool accelerate,
                                               int threads = cpu_threads());

}  // namespace asr
