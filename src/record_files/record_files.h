#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// The history: one JSON file for each record in "transcripts", found by its key (a media path or
// "dict:<time>"). Events about changed records ("history:added" …) are sent by whoever changes them.
//
// A record's id is the name of that file, which stays when its key, its time and its text change. It serves
// wherever a key is asked for, and whoever works on a record for longer than a moment goes by it: another
// recording may come under the path meanwhile.
namespace record_files {

using base::Json;
using base::Result;
namespace fs = std::filesystem;

fs::path history_dir();            // data folder/transcripts
fs::path calls_dir();              // data folder/Созвоны: sound of calls and screen recordings
fs::path transcript_copies_dir();  // data folder/Расшифровки: the program's own Markdown copies

// Records have their id as this member when they are read. It isn't stored, the file's name tells it.
inline constexpr const char* kRecordId = "record_id";

// One line of a transcript.
struct Utterance {
    float start = 0;  // seconds
    float end = 0;
    std::string text;
    std::optional<uint32_t> speaker;  // index into the record's names
};
Json utterances_json(const std::vector<Utterance>& utterances);  // as records keep them

// Held by whoever reads and rewrites record files in several steps. A function that asks for one works under
// it; all others take the lock themselves and must not be called while it is held.
class HistoryLock {
public:
    HistoryLock();

private:
    std::lock_guard<std::mutex> held_;
};

// New records, and new results for a known key. Of the members that the entry lacks or holds as null, those
// that stay (members.cpp) are kept from the stored record. created_at becomes now unless the entry brings
// one: pass the old one when the record shall keep its place. The answer is the record as written.
Result<Json> upsert_history_entry(Json entry);
Result<std::optional<Json>> replace_history_entry(Json entry);  // the same; nothing when there is none

// Edits the stored record as one locked step, so that nobody's change is lost. edit answers whether the
// record is to be written. Nothing when no record has the key. created_at picks one of several records with
// the same key.
Result<std::optional<Json>> modify_history_entry(std::string_view key,
                                                 const std::function<bool(Json& record)>& edit,
                                                 std::optional<uint64_t> created_at = std::nullopt);

std::optional<Json> load_transcript(std::string_view key);  // the record with the key
// The same; sees changes that other programs make up to a minute late.
std::optional<Json> read_entry_cached(std::string_view key);
void forget_cached_entry();

// Another recording has come under the path of an earlier one, whose record goes on under a path that no file
// has, with its copies, its edit and its words. The answers are the record as it is now, or nothing when it
// has been moved already.
Result<std::optional<Json>> set_apart(const Json& record);
// Its recording was found under another path. Nothing, too, when a record has that path by now.
// changes: what else is different in the record there.
Result<std::optional<Json>> follow_recording(const Json& record, const std::string& path,
                                             const Json& changes = Json::object());

// At start, before anybody reads records: on another computer, or under another user name, the data folder
// lies elsewhere than they say.
bool data_folder_moved();
void follow_data_folder(const std::function<void(double part)>& progress = {});

std::string record_id(std::string_view key);  // "" without a record
bool is_corrected(const Json& record);        // by the user: its text or its speakers
bool is_there(std::string_view id);           // stays true while the history lock is held

bool same_file_path(std::string_view a, std::string_view b);  // of record keys
fs::path words_path(std::string_view key);                    // of the record's word times
fs::path answers_path(std::string_view id);                   // of what language models made of its parts

Result<> write_history_file(const HistoryLock&, const fs::path& file, Json record);
void forget_record(const HistoryLock&, const fs::path& file);  // after a record file was removed
std::optional<Json> read_json_or_none(const fs::path& file);
Result<> move_to_trash(const fs::path& file);

// The index: what lists and searches need of every record. Unchanged files are never read again.
struct Entry {
    std::string file;  // name of the record file
    uint64_t size = 0;
    uint64_t modified_ns = 0;
    uint64_t created_at = 0;
    uint64_t updated_at = 0;  // by the user; 0: never
    std::string key;
    std::string search;  // folded
    std::string names;   // of the speakers, each with a line end
    std::string source;  // what its file held: "<size>:<digest>", "" when unknown
    std::string twin;    // the same of its smaller copy, or that one's path: earlier versions knew no more
    std::string copy;    // its Markdown copy in the data folder
    std::string kinds;  // of the list's filter: "file", "compress", "call" or "dictation", and maybe " video"
    bool unfinished =
        false;  // its recording, mix, video or text isn't complete, or the text still to be handed on
};
using Entries = std::shared_ptr<const std::vector<Entry>>;  // newest first, never null
// Keeps the index file up to date.
Entries build_history_index(const HistoryLock&, const fs::path& folder);
// The same for looking something up: the index file is left to the next list or start. With a limit, what is
// new since the last look may be missing: at most so many texts are read, and no dictations. Thousands take a
// while.
Entries known_records(const HistoryLock&, size_t most_texts = SIZE_MAX);
// How many files the last look couldn't read: a backup that was unpacked by another account, say.
size_t unreadable_records(const HistoryLock&);
fs::path index_path(const fs::path& folder);

// The record with the key or id, or null: an exact match wins over an equal path, then the newest wins.
const Entry* find_entry(const Entries& entries, std::string_view key,
                        std::optional<uint64_t> created_at = std::nullopt);
// The record as it is stored, checked to be JSON; nothing when it can't be read any more.
std::optional<std::string> record_text(const HistoryLock&, const Entry& entry);

// Whose a Markdown copy is: neither a path nor a name, which other recordings may get. Of records that
// earlier versions made, and of calls, it is the recording's path. "" when the record has had no text yet.
std::string copies_owner(const Json& record);
// The user's copies outlive their record, and are renewed when that very recording is heard again.
void leave_copies(const Json& record);  // it is gone
// For its new record, also when there are none.
std::string owner_of_left_copies(const fs::path& file, const Json& recording);
void take_left_copies(const Json& recording);  // that has come

// The name of a copy that the user moved away is free again and may go to another record.
// Before it is written. One that can't be claimed isn't: the next try would leave it behind.
Result<> claim_copy(const fs::path& copy, const std::string& owner, std::string_view text);
// The record didn't take the text that it was just written for. One that was there before stays.
void take_back_copy(const fs::path& copy);
bool is_untouched_copy_of(const std::string& owner, const fs::path& copy);
// member: "app_md" or "saved_md".
std::string own_copy(const Json& record, const char* member);        // "" once it is another's
std::string untouched_copy(const Json& record, const char* member);  // or once the user has written into it

// Of pieces from all over so many of the file's bytes, from the given one on. A file that has grown since
// still begins with them. The head is left out, it tells lengths and tags.
std::string digest_of(const fs::path& file, uint64_t size, int64_t begin = 0);
// Of a record's members: what its file held, see Entry::source.
std::string source_mark(std::string_view stamp, std::string_view digest);
// The record's smaller copy, told by its size: another video's may have the name by now. Tags that it got
// since stand before sound and picture, which still end the file.
bool is_its_copy(const Json& record, const fs::path& file);

// A recording that the editor, the export and the plug-ins work on.
struct RecordFiles {
    fs::path source;        // the video
    fs::path work;          // sound file beside which the record's side files lie; may not exist
    std::string name;       // for the user
    bool imported = false;  // a media file of the user's, not a recording of the program
};
Result<RecordFiles> resolve_record(const std::string& path);
bool in_calls_folder(const fs::path& path);  // a "….wav" directly in the calls folder
// The file's name without its extension; the other text when it has no usable one.
std::string display_stem(const fs::path& path, const std::string& otherwise = "Запись");

// Commands of the history menu. what is "video" or "export:<n>".
Json history_files(const std::string& key);
Result<> history_open(const std::string& key, const std::string& what);
Result<> history_reveal(const std::string& key, const std::string& what);  // may wait: on the pool

}  // namespace record_files
