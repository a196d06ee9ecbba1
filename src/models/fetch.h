#pragma once

#include <functional>
#include <string_view>

#include "models/download.h"

namespace models {

using FileProgress = std::function<void(std::string_view file, uint64_t done, uint64_t total)>;

// One speech model into its folder. Files that are there stay as they are; they are checked when they are
// loaded.
Fetched<> download_speech_model(std::string_view repo, const FileProgress& progress);

Fetched<> download_whisper(std::string_view repo, const FileProgress& progress);
Fetched<> download_nemo(std::string_view repo, const FileProgress& progress);
Fetched<> download_gigaam(std::string_view repo, const FileProgress& progress);
Fetched<> download_speaker_models(const FileProgress& progress);

}  // namespace models
