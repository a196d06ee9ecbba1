#pragma once

#include "pipeline/pipeline.h"

namespace calls {

// For pipeline::AppState.
void hear_lost_phrases(const std::filesystem::path& recording, diar::CallVoices& call,
                       const pipeline::HearPhrase& hear);

}  // namespace calls
