#pragma once

#include <string>

#include "pipeline/pipeline.h"

// Which record belongs to a file. Files are renamed, copied, tagged and touched, and voice recorders and
// phones use names again; the recording in them tells.
namespace pipeline {

// Brings the record of what the file holds under its path: from another path that has lost the file, or that
// it got when another recording came under its own. The record of such another one makes room in turn. Before
// the file's job is announced, and before it starts; waits for the file's disk. Only for a whole file: half
// of one looks like another. True: the record is surely of all that the file holds now.
base::Result<bool> find_own_record(AppState& state, const std::string& path);

// Where its recording is to be heard: the file itself, or its smaller copy when the file has gone.
std::string present_file(const std::string& key);

std::string stamp_text(const base::FileStamp& stamp);  // as records keep it
// By which the index knows what a file holds (record_files::Entry::source); "" when it can't be read.
std::string mark_of(const fs::path& file, uint64_t size);

// Of its record: what the recording will be known by.
base::Json source_members(const fs::path& file, const base::FileStamp& source);
// After its sound was read: a file that was written over meanwhile isn't known by what it held before.
void check_source(base::Json& source, const fs::path& file);

}  // namespace pipeline
