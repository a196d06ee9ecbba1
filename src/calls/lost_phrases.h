#pragma once

#include "pipeline/pipeline.h"

namespace calls {

// For pipeline::CallTracks.
std::optional<diar::CallVoices> find_phrases(const std::filesystem::path& recording,
                                             const base::CancelFlag& cancel);
void hear_lost_phrases(const std::filesystem::path& recording, diar::CallVoices& call,
                       const pipeline::HearPhrase& hear, const pipeline::TellLine& tell);

}  // namespace calls
