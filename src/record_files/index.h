#pragma once

#include "record_files/record_files.h"

namespace record_files {

void read_again(const fs::path& file);         // the index doesn't trust the file's size and time next time
void drop_index_file(const fs::path& folder);  // the next list writes it anew

}  // namespace record_files
