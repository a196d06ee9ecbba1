#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace llm_run {

std::vector<std::string> words_of(std::string_view text);  // as searches compare them

// The places of a long talk that a question is about, with what was said around them, in at most so many
// bytes. Nothing when its words lead nowhere, as those of "what did they talk about" do.
std::optional<std::string> find_excerpts(const std::vector<std::string>& lines, std::string_view question,
                                         size_t limit);

}  // namespace llm_run
