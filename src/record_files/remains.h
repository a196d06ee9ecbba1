#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "record_files/record_files.h"

// What a record keeps in the data folder besides its own file.
namespace record_files {

// Its files can't be deleted yet: they are still being written, or made of others.
bool is_being_made(const base::Json& record);

struct Remains {
    std::vector<std::filesystem::path> recorded;  // sound and picture: they can't be had again
    std::vector<std::filesystem::path> notes;     // of no use without the record: the edit, the trail, voices
};
// Only files that are there, have a name that the program gives, and aren't being written.
Remains remains_of(const base::Json& record);

std::filesystem::path imported_anchor(const std::string& key);  // RecordFiles::work of a file of the user's
std::vector<std::filesystem::path> notes_of(const std::filesystem::path& anchor);
void move_notes(const std::filesystem::path& from, const std::filesystem::path& to);  // between two anchors
void move_words(const std::string& from, const std::string& to);                      // between two keys

std::filesystem::path copy_owner_path(const std::filesystem::path& copy);  // see claim_copy
void keep_copies(base::Json& record, const std::string& path);  // the record leaves it, see copies_owner
void follow_copy(const std::filesystem::path& from, const std::filesystem::path& to);  // it was moved
// The copy that lay beside the record's file and was moved along with it, as the record names it from now on.
// Nothing when there is none.
std::string bring_copy_beside(const base::Json& record, const std::filesystem::path& recording);

}  // namespace record_files
