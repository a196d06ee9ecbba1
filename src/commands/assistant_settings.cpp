#include "commands/areas.h"
#include "llm_run/services.h"
#include "ollama/ollama.h"

namespace commands {

void bind_assistant_settings(Binder& bind, State& state) {
    bind("ai_config", llm_run::ai_config);
    bind("set_llm_key", llm_run::set_llm_key);
    bind("ai_prompts_save", llm_run::ai_prompts_save);
    bind("ai_list_models", llm_run::ai_list_models);
    bind("ai_test", llm_run::test_provider);
    bind("ai_balance", llm_run::ai_balance);

    bind("hw_probe", ollama::hw_probe);
    bind("ai_local_fit", [] { return base::Json{{"checked", false}}; });
    bind("ollama_wake", ollama::ollama_wake);
    bind("ollama_catalog", ollama::ollama_catalog);
    bind("ollama_remove", ollama::ollama_remove);
    bind("ollama_pull",
         [&](const std::string& model) { return ollama::ollama_pull(state.jobs.emit, model); });
}

}  // namespace commands
