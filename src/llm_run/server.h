#pragma once

#include <set>
#include <string>
#include <string_view>

#include "llm_run/run.h"

// What the program has learnt of the servers that it spoke to since it was started.
namespace llm_run {

// At an own address may stand the local model server, which is then spoken to in its own way, or one whose
// interface lies under "/v1" though the address doesn't say so. Looks only once, unless the user checks it.
void find_manners(llm::AiEndpoint& endpoint, const base::CancelFlag& cancel = {}, bool anew = false);

inline constexpr size_t kSmallestPass = 800;  // bytes; a model that can't read them is of no use

inline constexpr size_t kLongText = 4000;  // bytes; less isn't to blame when no answer comes

// Bytes of text that one request may carry: the usual amount until the model proves too small for it.
size_t text_limit(const Run& run, size_t usual);
void lower_text_limit(const Run& run, size_t limit);

// Members of a request that the model's server doesn't take.
using Members = std::set<std::string, std::less<>>;
Members refused_members(const Run& run);
void note_refused(const Run& run, const Members& refused);

}  // namespace llm_run
