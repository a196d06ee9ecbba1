#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

// What the editor keeps beside a recording's anchor (RecordFiles::work), and the same for the look that new
// recordings start with.
namespace record_files {

// "<stem>.<suffix>" in the anchor's folder. Touches no file.
std::filesystem::path companion_path(const std::filesystem::path& anchor, std::string_view suffix);

// The pages name the default look like a recording, by this key.
inline constexpr std::string_view kDefaultsKey = ":defaults";

std::filesystem::path defaults_anchor_path();  // never a file: it only gives the defaults their companions
std::filesystem::path defaults_file_path();
base::Json read_defaults();  // an empty object when there is no usable file

}  // namespace record_files
