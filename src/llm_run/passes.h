#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "llm_run/run.h"

// Texts that a model can't read at once are read in parts, whose retellings are brought together.
namespace llm_run {

// An answer that broke off is an error with that piece.
llm::LlmResult<std::string> summary_passes(const Run& run, const std::vector<std::string>& lines,
                                           std::string_view prompt, const SummaryOpts& options);

// The text retold in at most so many bytes.
llm::LlmResult<std::string> retell(const Run& run, std::string text, const SummaryOpts& options,
                                   size_t limit);

// What a model has made of the parts serves all that is asked about a record. Who asks for the same once more
// isn't content with what came of it: for him they are read anew.
void begin_question(const Run& run, std::string_view question, std::string_view talk,
                    const SummaryOpts& options);
void end_question(const Run& run, std::string_view question, std::string_view talk);  // it was answered

// No chunk is longer than the budget in bytes (400 at least); lines are cut only when one alone is longer.
std::vector<std::string> split_into_chunks(std::string_view text, size_t budget);

}  // namespace llm_run
