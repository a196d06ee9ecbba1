#pragma once

#include <functional>
#include <string_view>

#include "models/download.h"

namespace models {

using FileProgress = std::function<void(std::string_view file, uint64_t done, uint64_t total)>;

// What is missing of a speech model or of the speaker models. Files that are there are checked at their load.
Fetched<> download_speech_model(std::string_view repo, const FileProgress& progress);
Fetched<> download_speaker_models(const FileProgress& progress);

}  // namespace models
