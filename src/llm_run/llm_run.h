#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "llm/llm.h"

// What the assistant does with a record: summaries, chat and edits, one at a time, each on a thread of its
// own.
namespace llm_run {

using base::Json;
using base::Result;

// How the settings name a provider, its address, key and model.
bool is_known_provider(std::string_view id);
std::optional<std::string> provider_key(const Json& settings, std::string_view provider);
Result<llm::AiEndpoint> resolve_endpoint(const Json& settings, std::string_view provider,
                                         std::string_view address = {});
Result<std::string> resolve_model(const Json& settings, std::string_view provider,
                                  std::string_view model = {});

// The catalogue of prompts: those of the program with the user's changes, then his own.
Json prompt_catalogue(const Json& settings);
Json hidden_builtin_prompts(const Json& settings);
std::string default_prompt_id(const Json& settings);
std::string prompt_body(const Json& settings, std::string_view id);  // that of a summary for an unknown id
std::string prompt_title(const Json& settings, std::string_view id);

// Changes members of the record's "ai" object; null removes one.
Result<> merge_record_ai(std::string_view key, const Json& patch);

}  // namespace llm_run
