#pragma once

#include <string>
#include <string_view>
#include <vector>

// Recognised words become written text.
namespace normalize {

// The pieces behind the text before them. With commands, spoken marks ("запятая", "новый абзац") become the
// marks. Spacing and capitals after a sentence's end are put right in any case.
std::string apply_voice_commands(const std::vector<std::string>& pieces, bool commands,
                                 std::string_view before = "");

}  // namespace normalize
