#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pipeline/pipeline.h"

namespace pipeline {

// The speakers of a file: what they say, what they are called, how they sound.
struct Speakers {
    Lines lines;
    std::vector<std::string> names;
    std::vector<diar::Embedding> centroids;
};

// With a fixed count nobody is joined, even when two sound like the same saved voice. Who says no word, as
// one who only coughs or laughs, is no speaker.
Speakers tell_speakers_apart(AppState& state, const base::Json& settings, const asr::Segments& words,
                             const diar::FileVoices& voices, std::optional<uint32_t> fixed_count);

float speaker_cut(const base::Json& settings);  // how far apart one person's voices may be
// The voices of a record's speakers when the program doesn't remember them any more: the record tells whose
// lines are whose, its call or its sound how they sound.
base::Result<std::vector<diar::Embedding>> hear_speakers(AppState& state, const base::Json& record);

std::string default_speaker_name(size_t index);

// Speakers told apart anew whom no saved voice names are called as in the record before: by who said most of
// their words. True when there was such a name.
bool keep_names(const base::Json& before, const Lines& lines, std::vector<std::string>& names);

// What the saved voices call the speakers. When the user has told how many there are, each name is one
// person's: of those who sound like one voice, only the one most like it is called so.
std::vector<std::optional<std::string>> saved_names(AppState& state, const base::Json& settings,
                                                    const std::vector<diar::Embedding>& centroids,
                                                    bool count_is_told = false);

}  // namespace pipeline
