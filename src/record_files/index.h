#pragma once

#include "record_files/record_files.h"

namespace record_files {

void read_again(const fs::path& file);  // the index doesn't trust the file's size and time next time
// The record goes on under a path that no file has; copies and notes stay with whoever shares the path.
bool leave_path(const Entry& record);
void drop_index_file(const fs::path& folder);  // the next list writes it anew

}  // namespace record_files
