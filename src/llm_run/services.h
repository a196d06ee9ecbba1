#pragma once

#include <optional>
#include <string>
#include <vector>

#include "llm_run/llm_run.h"

// What the settings pages ask and say about the services that language models come from. Everything here may
// wait for the network or the secret service.
namespace llm_run {

Json ai_config();  // the assistant's settings; of a key only whether it is there and its last characters
Result<> set_llm_key(const std::string& provider, const std::string& key);  // a blank one removes it
Result<Json> ai_prompts_save(const Json& prompts);  // the changed members of ai_config

llm::LlmResult<std::vector<std::string>> list_models(const llm::AiEndpoint& endpoint);
Result<std::vector<std::string>> ai_list_models(const std::string& provider,
                                                const std::optional<std::string>& address);
// Address, key and model with one tiny request; answers what works.
Result<std::string> test_provider(const std::string& provider, const std::optional<std::string>& address,
                                  const std::optional<std::string>& wanted_model);
Result<Json> ai_balance(
    const std::string& provider);  // {ok, amount, spent, reserved}; not ok: {ok, error}, the key is refused

}  // namespace llm_run
