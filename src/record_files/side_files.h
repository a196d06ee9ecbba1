#pragma once

#include <array>
#include <filesystem>
#include <string_view>

#include "base/json.h"

// What the editor keeps beside a recording's anchor (RecordFiles::work), and the same for the look that new
// recordings start with.
namespace record_files {

// "<stem>.<suffix>" in the anchor's folder. Touches no file.
std::filesystem::path companion_path(const std::filesystem::path& anchor, std::string_view suffix);

// The suffixes of what is of no use without its record and goes with it, or how they begin.
inline constexpr std::string_view kCursorTrail = "cursor.jsonl", kVoices = "voices.json",
                                  kExports = "exports.json", kProject = "video-edit.json",
                                  kBackground = "video-bg.", kMusic = "video-music-",
                                  kPluginState = "video-vst-";
inline constexpr std::array kNotes = {kCursorTrail, kVoices, kExports,    kProject,
                                      kBackground,  kMusic,  kPluginState};

// The pages name the default look like a recording, by this key.
inline constexpr std::string_view kDefaultsKey = ":defaults";

std::filesystem::path defaults_anchor_path();  // never a file: it only gives the defaults their companions
std::filesystem::path defaults_file_path();
base::Json read_defaults();  // an empty object when there is no usable file

}  // namespace record_files
