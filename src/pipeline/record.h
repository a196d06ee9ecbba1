#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pipeline/compress.h"
#include "pipeline/events.h"

// What jobs write into the history.
namespace pipeline {

// A finished recognition on its way into the history.
struct NewTranscript {
    Lines lines;
    std::vector<std::string> names;
    float duration_sec = 0;
    float elapsed_sec = 0;
    uint64_t created_at = 0;
    std::string model, language;
    std::optional<int64_t> batch;
};
// Markdown copies first, since the record holds their paths. The answer is the stored record.
base::Result<base::Json> save_transcript(AppState& state, const Events& events, const base::Json& settings,
                                         const NewTranscript& transcript);

// Adds the copy to the newest record of its source, which keeps its transcript. Without one a record of its
// own is made, if wanted. The source goes to the trash where the settings say so.
std::optional<base::Json> note_compression(const Events& events, const base::Json& settings,
                                           const Compressed& copy, bool makes_record);

// So that the speakers can be told apart anew after a restart.
void write_words(const std::string& key, const Recognised& recognised);
std::optional<Recognised> read_words(const std::string& key);

std::vector<std::string> names_in(const base::Json& record);

// A job's end for the pages: what the record holds now, edits during a compression included.
base::Json done_payload(const base::Json& record);

}  // namespace pipeline
