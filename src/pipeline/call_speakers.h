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

// Only the user's microphone heard people, as in an interview in one room: the odd syllable from the other
// side isn't a person. Who answers at once is in one phrase with the other, so their sound has to tell them
// apart.
bool is_one_room(const CallPhrases& phrases);
// Not while phrases are still to be heard: they may tell more.
void drop_far_side_scraps(diar::CallVoices& call);

Lines call_lines(const CallPhrases& phrases, const std::vector<uint32_t>& labels);

inline constexpr const char* kOneVoice =
    "В этой записи звучит только один голос — разделять некого. Похоже, звук созвона писался не с того "
    "устройства вывода, и собеседник в файл не попал.";

}  // namespace pipeline
