#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pipeline/compress.h"
#include "pipeline/events.h"

// What jobs write into the history.
namespace pipeline {

// Markdown copies first, since the record holds their paths. The answer is the stored record.
base::Result<base::Json> save_transcript(AppState& state, const Events& events, const base::Json& settings,
                                         const NewTranscript& transcript);

// Adds the copy to the newest record of its source, which keeps its transcript. Where compressing was all the
// job, a record is made if there is none; else the user has deleted it, and the answer is nothing. Once the
// record names the copy, the source goes to the trash where the settings say so.
base::Result<std::optional<base::Json>> note_compression(const Events& events, const base::Json& settings,
                                                         const Compressed& copy, bool was_all);

// Voice recorders and phones use names again: where the path holds another recording than its record was made
// from, that record goes on under a path of its own. Before the file's job is announced, and before it
// starts.
base::Result<> set_apart_earlier(AppState& state, const std::string& path);

// The user has corrected the text of the record with the key.
bool is_corrected(const std::string& key);

std::string stamp_text(const base::FileStamp& stamp);  // as records keep it
// Whether the record's job read the source in this state; nothing when the record doesn't tell.
std::optional<bool> is_made_from(const base::Json& record, const base::FileStamp& source);

base::Json words_json(const asr::Segments& words);  // for pages and files
// So that the speakers can be told apart anew after a restart.
void write_words(const std::string& key, const Recognised& recognised);
std::optional<Recognised> read_words(const std::string& key);

std::vector<std::string> names_in(const base::Json& record);

// A job's end for the pages: what the record holds now, edits during a compression included.
base::Json done_payload(const base::Json& record);

}  // namespace pipeline
