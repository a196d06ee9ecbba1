#pragma once

#include <string>
#include <vector>

// Recognised words become written text.
namespace normalize {

// commands: spoken marks ("запятая", "новый абзац") become the marks; capitalise: the text begins a sentence.
// Spacing and capitals after a sentence's end are put right in any case.
std::string apply_voice_commands(const std::vector<std::string>& pieces, bool commands, bool capitalise);

}  // namespace normalize
