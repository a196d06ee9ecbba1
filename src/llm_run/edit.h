#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace llm_run {

// The texts of an answer that numbers its lines "1." or "1)"; nothing unless they are exactly so many. Lines
// without a number are ignored.
std::optional<std::vector<std::string>> read_numbered(std::string_view reply, size_t count);

}  // namespace llm_run
