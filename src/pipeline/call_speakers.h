#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pipeline/pipeline.h"

// Who speaks in a call: the microphone's side is the user, the other side may be several people.
namespace pipeline {

using CallPhrases = std::vector<diar::CallPhrase>;

struct CallSpeakers {
    std::vector<uint32_t> labels;  // the speaker of each phrase
    std::vector<std::string> names;
    std::vector<diar::Embedding> centroids;  // empty for a speaker without voice data
};
CallSpeakers label_speakers(AppState& state, const base::Json& settings, const CallPhrases& phrases,
                            std::optional<uint32_t> fixed_count);

// The odd syllable from the other side isn't a person, unless phrases that are still to be heard may tell
// more.
void drop_far_side_scraps(diar::CallVoices& call);

Lines call_lines(const CallPhrases& phrases, const std::vector<uint32_t>& labels);

}  // namespace pipeline
