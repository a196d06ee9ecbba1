#pragma once

#include <functional>

#include "sinks/sinks.h"

namespace sinks {

// Without the lines that the user has emptied: of them the speaker's name would be left.
std::vector<std::reference_wrapper<const record_files::Utterance>> by_start(const Transcript& transcript);

std::string one_line(std::string_view text);  // a control character would end a heading or a subtitle

std::string speaker_name(const Transcript& transcript, uint32_t speaker);
std::string name_before(const Transcript& transcript, const record_files::Utterance& line);  // "Анна: " or ""

// Successive lines of one speaker.
struct Turn {
    float start = 0;
    std::optional<uint32_t> speaker;
    std::string text;  // every line with a blank before it
};
std::vector<Turn> turns_of(const Transcript& transcript);

}  // namespace sinks
