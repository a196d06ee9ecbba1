#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "llm_run/llm_run.h"

// One run, from the command that starts it to its "ai:done". At most one goes on in the program.
namespace llm_run {

struct Run {
    Emit emit;
    std::string kind;  // "summary", "chat" or "edit"
    std::string key;   // of the record
    uint64_t gen = 0;
    llm::AiEndpoint endpoint;
    std::string model;
    bool think = false;  // the model may reason aloud
    bool by_itself = false;
    const base::Clock* clock = &base::steady_clock();
    base::CancelFlag cancel;

    bool cancelled() const { return cancel.is_set(); }
};

// A run as the settings want it; nothing is started yet.
Result<Run> make_run(const Json& settings, const Emit& emit, std::string kind, const Ask& ask);

// What "ai:done" tells beside the run itself.
using Outcome = llm::LlmResult<Json>;
void wait_until_free();  // no run goes on, and the pages have heard of the last one's end
Result<> start(Run run, std::function<Outcome(const Run& run)> work);

struct Progress {
    std::string phase;
    std::string note;
    double pct = 0;  // 0 to 1
    std::string step;
    std::string detail;  // the plan
};
void report(const Run& run, const Progress& progress);

// Starts the local model server on this computer when it doesn't answer.
llm::LlmResult<void> wake_server(const Run& run);

// Asks until the service no longer says that it's too early; twice more when it stumbles.
llm::LlmResult<llm::ChatReply> patiently(const Run& run,
                                         const std::function<llm::LlmResult<llm::ChatReply>()>& ask);

// What ends the reading of a long text tells that the next run goes on from there.
llm::LlmError with_rest_kept(llm::LlmError error);

// Streams the answer to the pages as it comes.
llm::LlmResult<llm::ChatReply> stream_chat(const Run& run, const std::vector<llm::ChatMessage>& messages,
                                           bool keep_loaded);

// The answer's text, which says at its end when it broke off.
std::string text_to_keep(const llm::ChatReply& reply);

// Merges what a run made into the record; a failure is logged and told to the page by "saved": false.
void store(const Run& run, const char* failure, Json patch, Json& done);

}  // namespace llm_run
