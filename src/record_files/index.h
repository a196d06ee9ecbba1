#pragma once

#include "record_files/record_files.h"

namespace record_files {

void read_again(const fs::path& file);  // the index doesn't trust the file's size and time next time

}  // namespace record_files
