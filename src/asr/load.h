#pragma once

#include "asr/asr.h"

// The families of models whose engines live in this module.
namespace asr {

using Loaded = base::Result<std::unique_ptr<AsrEngine>>;

// Files that are there are checked; a damaged one ends the load before anything is opened.
base::Result<> verify(const std::vector<fs::path>& files);

Loaded load_gigaam_rnnt(std::string_view repo, bool accelerate);
Loaded load_gigaam_ctc(std::string_view repo, bool accelerate);
Loaded load_nemo_tdt(std::string_view repo, bool accelerate);

}  // namespace asr
