#include "commands/areas.h"
#include "llm_run/llm_run.h"

namespace commands {

using llm_run::Ask;
using llm_run::SummaryOpts;
using Text = std::optional<std::string>;

template <>
struct Read<SummaryOpts> {
    static base::Result<SummaryOpts> from(const base::Json& value) {
        if (!value.is_object()) return wrong_type(value, "options of an answer");
        SummaryOpts options;
        const std::pair<const char*, bool*> switches[] = {
            {"speakers", &options.speakers}, {"timestamps", &options.timestamps},
            {"sections", &options.sections}, {"bullets", &options.bullets},
            {"actions", &options.actions},   {"key_only", &options.key_only}};
        for (const auto& [name, on] : switches) {
            if (!value.contains(name)) continue;
            auto read = Read<bool>::from(value[name]);
            if (!read) return base::pass(read);
            *on = *read;
        }
        auto lang = value.contains("lang") ? Read<std::string>::from(value["lang"]) : "";
        if (!lang) return base::pass(lang);
        options.lang = std::move(*lang);
        return options;
    }
};

void bind_assistant(Binder& bind, State& state) {
    const llm_run::Emit& emit = state.jobs.emit;
    bind("ai_summarize", [&](const std::string& key, uint64_t gen, const Text& prompt,
                             const std::optional<SummaryOpts>& options, const Text& model, const Text& body) {
        return llm_run::start_summary(
            emit, {key, gen, model.value_or(""), prompt.value_or(""), options.value_or(SummaryOpts{})},
            body.value_or(""));
    });
    bind("ai_chat", [&](const std::string& key, uint64_t gen, const std::string& question, const Text& prompt,
                        const std::optional<SummaryOpts>& options, const Text& model) {
        return llm_run::start_chat(
            emit, {key, gen, model.value_or(""), prompt.value_or(""), options.value_or(SummaryOpts{})},
            question);
    });
    bind("ai_edit_transcript",
         [&](const std::string& key, uint64_t gen, const std::string& instruction, const Text& model) {
             return llm_run::start_edit(emit, {key, gen, model.value_or("")}, instruction);
         });
    bind("ai_status", llm_run::ai_status);
    bind("ai_cancel", llm_run::ai_cancel);
    bind("ai_chat_clear", [](const std::string& key) {
        return llm_run::merge_record_ai(key, {{"chat", base::Json::array()}});
    });
    bind("ai_summary_set", [](const std::string& key, const base::Json& summary) -> base::Result<> {
        if (base::json_string(summary, "text").empty()) return base::fail("Ожидался конспект");
        return llm_run::merge_record_ai(key, {{"summary", summary}});
    });
    bind("ai_summary_clear", [](const std::string& key) {
        return llm_run::merge_record_ai(key, {{"summary", nullptr}});
    });
}

}  // namespace commands
