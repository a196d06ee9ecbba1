#pragma once

#include "calls/calls.h"
#include "diar/diar.h"
#include "pipeline/pipeline.h"
#include "sinks/sinks.h"

// The record of a recording, from its start to its end.
namespace calls {

inline constexpr float kShortestCall = 3;  // seconds

// Marks a record whose tracks are still to be mixed: the next start tries again.
inline constexpr const char* kMixPending = "mix_pending";

using pipeline::kTextPending;

// Marks a record whose text is still to be handed on: its film may take longer than the program runs.
inline constexpr const char* kTextDue = "text_due";

// To summary and deliveries, once.
void hand_on(const pipeline::AppState& jobs, const std::string& key);

base::Result<base::Json> write_unfinished_record(const Recording& recording);

// Tells the speakers apart and writes the Markdown copy and the record, with the extra members. Answers the
// text for the deliveries; nothing when the record was deleted, and then it stays so.
base::Result<std::optional<sinks::Transcript>> write_outputs(Calls& calls, const Recording& recording,
                                                             const diar::CallVoices& voices,
                                                             const base::Json& extras);

// For a recording that broke off; a null member is to be removed.
base::Json broken_off_members(const std::string& key, bool mix_pending, bool text_pending = false);
void mark_history_finished(Calls& calls, const std::string& key, bool mix_pending, bool text_pending = false);

void queue_transcription(Calls& calls, const std::string& key, const CallApp& app,
                         std::optional<std::string> video = std::nullopt);

}  // namespace calls
