#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "llm_run/run.h"

// A summary with as few requests as the model's memory allows: at once, or in parts whose retellings are
// brought together.
namespace llm_run {

llm::LlmResult<std::string> summary_passes(const Run& run, const std::vector<std::string>& lines,
                                           std::string_view prompt, const SummaryOpts& options);

// No chunk is longer than the budget in bytes (400 at least); lines are cut only when one alone is longer.
std::vector<std::string> split_into_chunks(const std::vector<std::string>& lines, size_t budget);

}  // namespace llm_run
