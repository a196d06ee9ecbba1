#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "asr/asr.h"
#include "record_files/record_files.h"

// Recognised words become the lines of a transcript.
namespace pipeline {

using Lines = std::vector<record_files::Utterance>;

// When one speaker is heard without a pause.
struct SpeakerTurn {
    float start = 0;
    float end = 0;
    uint32_t speaker = 0;
};

// A word belongs to the turn in which its middle lies, else to the nearest one. The turns are sorted by
// start; without any the lines have no speaker.
Lines lines_of(const asr::Segments& words, const std::vector<SpeakerTurn>& turns);

// The other way round: in a line that says no more, a word's time goes by its letters.
asr::Segments words_of(const Lines& lines);

// "ru", "en", "other", or "" when there are too few words to tell.
std::string detect_language(const asr::Segments& words);

}  // namespace pipeline
