#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace llm_run {

// The texts of an answer that numbers its lines "1." or "1)"; nothing unless they are as many as before.
// Models part a long one into paragraphs: lines without a number belong to it, unless they are remarks.
std::optional<std::vector<std::string>> read_numbered(std::string_view reply,
                                                      std::span<const std::string> before);

}  // namespace llm_run
