#pragma once

#include <filesystem>
#include <string_view>

#include "base/files.h"

namespace models {

bool same_digest(std::string_view one, std::string_view other);  // letters in either case

std::filesystem::path corrupt_path(const std::filesystem::path& file);  // where a damaged file is set aside

// Remembers beside the file that its content in this state had this digest.
void write_hash_sidecar(const std::filesystem::path& file, const base::FileStamp& stamp,
                        std::string_view digest);

}  // namespace models
