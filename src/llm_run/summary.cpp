#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "llm_run/passes.h"
#include "llm_run/transcript.h"

namespace llm_run {

namespace {

struct Prompt {
    std::string id;
    std::string body;
};

Prompt chosen_prompt(const Json& settings, const Ask& ask, std::string_view own) {
    if (!base::is_blank(own)) return {"own", std::string(base::trim(own))};
    const std::string id = ask.prompt_id.empty() ? default_prompt_id(settings) : ask.prompt_id;
    return {id, prompt_body(settings, id)};
}

size_t count_characters(const Transcript& transcript) {
    size_t count = 0;
    for (const auto& line : transcript.lines) count += base::char_count(base::trim(line.text));
    return count;
}

Outcome summarize(const Run& run, const Transcript& transcript, const Prompt& prompt,
                  const SummaryOpts& options) {
    auto text = summary_passes(run, transcript_lines(transcript, options), prompt.body, options);
    // A piece is better than nothing, but never than a whole summary.
    const bool is_piece = !text && !text.error().piece.empty();
    if (!text && !is_piece) return std::unexpected(text.error());
    const std::string& written = is_piece ? text.error().piece : *text;
    const int64_t now = base::unix_seconds();
    const size_t source = count_characters(transcript);  // tells later whether the text has changed since
    Json done{{"text", written}, {"createdAt", now}, {"promptId", prompt.id}, {"sourceChars", source}};
    if (is_piece) {
        base::log_warn("{}", text.error().text);
        done["broken"] = text.error().shown();
        if (has_summary(run.record)) {
            done.update({{"stored", false}, {"provider", run.endpoint.provider}, {"model", run.model}});
            return done;
        }
    }
    store(run, "конспект не сохранён",
          {{"summary",
            {{"text", written},
             {"created_at", now},
             {"prompt_id", prompt.id},
             {"source_chars", source},
             {"provider", run.endpoint.provider},
             {"model", run.model}}}},
          done);
    return done;
}

}  // namespace

Result<> start_summary(const Emit& emit, const Ask& ask, std::string_view own_prompt) {
    const Json settings = config::load();
    auto run = make_run(settings, emit, "summary", ask);
    if (!run) return base::pass(run);
    auto transcript = load_transcript(run->record);
    if (!transcript) return base::pass(transcript);
    if (count_characters(*transcript) == 0) return base::fail("В записи нет текста — суммаризировать нечего");
    return start(std::move(*run), [transcript = std::move(*transcript), options = ask.options,
                                   prompt = chosen_prompt(settings, ask, own_prompt)](const Run& run) {
        return summarize(run, transcript, prompt, options);
    });
}

}  // namespace llm_run
