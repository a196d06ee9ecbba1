#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "pipeline/compress.h"
#include "pipeline/events.h"

// What jobs write into the history.
namespace pipeline {

// Markdown copies first, since the record holds their paths. The answer is the stored record; cancelled when
// the user has deleted it.
base::Result<base::Json> save_transcript(AppState& state, const Events& events, const base::Json& settings,
                                         const NewTranscript& transcript);

// Adds the copy to the newest record of its source, which keeps its transcript. Where compressing was all the
// job, a record is made if there is none; else the user has deleted it, and the answer is nothing. Once the
// record names the copy, the source goes to the trash where the settings say so.
base::Result<std::optional<base::Json>> note_compression(const Events& events, const base::Json& settings,
                                                         const Compressed& copy, bool was_all);

// The user has corrected the text of the file's record, on the disk or only in the page.
bool is_corrected(const AppState& state, const std::string& file);
// Tells whether the lines of the file's record were corrected since. Names aren't in it: their voices bring
// them back.
std::string text_mark(const std::string& file);

base::Json words_json(const asr::Segments& words);  // for pages and files
asr::Segments words_in(const base::Json& list);     // what that wrote
// So that the speakers can be told apart anew after a restart.
void write_words(const std::string& key, const Recognised& recognised);
// From memory or the disk; null once they are forgotten.
std::shared_ptr<const Recognised> known_words(const AppState& state, const std::string& key);

std::vector<std::string> names_in(const base::Json& record);
bool has_speakers(const base::Json& record);
// Nothing when they can't be read, or when the record is gone.
std::optional<Lines> lines_in(const base::Json& record);
std::optional<sinks::Transcript> text_in(const base::Json& record);
std::optional<sinks::Transcript> present_text(const std::string& key);

// A job's end for the pages: what the record holds now, edits during a compression included.
base::Json done_payload(const base::Json& record);

}  // namespace pipeline
