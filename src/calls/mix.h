#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/threads.h"

namespace calls {

// Mixes the side tracks into the recording's WAV, as loud as the settings say. With clean_mic the
// microphone's noise is taken out first, where that works and until there is a hurry. Answers the seconds.
base::Result<float> mix_tracks(const std::filesystem::path& recording, bool clean_mic,
                               const base::CancelFlag& hurry = {});

// For the converter, run in the folder of the denoise model.
std::vector<std::string> denoise_arguments(const std::filesystem::path& raw,
                                           const std::filesystem::path& clean);

void remove_sound_files(const std::filesystem::path& recording);  // the WAV and all its tracks

}  // namespace calls
