#pragma once

#include <string_view>

namespace base {

// Of the files that the converter reads. The pages have the same lists in ui/src/util.js.
inline constexpr std::string_view kVideoEndings[] = {"mp4", "mov", "mkv",  "avi", "webm", "m4v",  "wmv",
                                                     "flv", "mpg", "mpeg", "ts",  "mts",  "m2ts", "3gp",
                                                     "3g2", "ogv", "vob",  "mxf", "asf",  "f4v"},
                                  kSoundEndings[] = {"wav", "mp3",  "m4a", "aac", "flac", "ogg", "opus",
                                                     "wma", "aiff", "amr", "awb", "3ga",  "m4b", "mka",
                                                     "oga", "aif",  "caf", "mp2", "ac3",  "ape", "wv"};

}  // namespace base
