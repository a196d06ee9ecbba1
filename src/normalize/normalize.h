#pragma once

#include <string>
#include <string_view>
#include <vector>

// Recognised words become written text.
namespace normalize {

// commands: spoken marks ("запятая", "новый абзац") become the marks; capitalise: the text begins a sentence.
// Spacing and capitals after a sentence's end are put right in any case.
std::string apply_voice_commands(const std::vector<std::string>& pieces, bool commands, bool capitalise);

// Whether what follows this text does.
bool begins_sentence(std::string_view before);

// Written text that goes on with a sentence: a model begins every piece of speech with a capital. An
// abbreviation and the English "I" keep it.
std::string in_mid_sentence(std::string_view text);

}  // namespace normalize
