#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "record_files/record_files.h"

// The operations on the history that commands and recorders call. Each takes the history lock itself.
namespace store {

using base::Json;
using base::Result;

// Lists for the pages, as ready JSON text (Reply::json): records go out as they are stored, unparsed.
// What the user changed last comes first in pages, as the main page sorts it.
struct HistoryCursor {
    uint64_t created_at = 0;  // or the time of the last change
    std::string file;
};
// {"createdAt": 1, "file": "…"} or [1, "…"]; an error for anything else.
Result<HistoryCursor> read_cursor(const Json& value);
std::string history_list();  // [record, …], the newest 400
using Before = std::optional<HistoryCursor>;
// {"items", "nextCursor", "total", "kinds": all there are, "unreadable": files}
std::string history_page(const Before& before);
// {"items", "nextCursor", "matches"}; of one kind (record_files::Entry::kinds) also without words
std::string history_search(const std::string& query, const Before& before = {},
                           const std::optional<std::string>& kind = {});
uint64_t history_total();

// A record is addressed by key and, when given, created_at. Without it the newest one is meant.
using When = std::optional<uint64_t>;

// The user's changes mark the record as "corrected": no run replaces it without asking him. The answer is the
// record, whose copies are to be written anew.
enum class Author { user, program };
Result<Json> update_saved_transcript(const std::string& key, When created_at,
                                     const std::vector<record_files::Utterance>& utterances,
                                     const std::vector<std::string>& names,
                                     std::optional<int64_t> num_speakers, Author author = Author::user);
Result<std::string> rename_history(const std::string& key, When created_at, const std::string& title);

// With its word times, its edit and our own Markdown copy. What was recorded (the video and its companions,
// the sound, raw pieces) goes to the trash when asked, or for good where that refuses it. False when no
// record matched. before is told the record while its files are still there.
Result<bool> delete_history_entry(const std::string& key, When created_at, bool with_video,
                                  bool for_good = false,
                                  const std::function<void(const Json& record)>& before = {});

}  // namespace store
