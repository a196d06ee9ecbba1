#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "consent/consent.h"
#include "llm_run/llm_run.h"

// One run, from the command that starts it to its "ai:done". At most one goes on in the program.
namespace llm_run {

struct Run {
    Emit emit;
    std::string kind;    // "summary", "chat" or "edit"
    std::string key;     // of the record, as the page that asked knows it
    std::string record;  // its id
    uint64_t gen = 0;
    consent::Permit permit;
    llm::AiEndpoint endpoint;
    std::string model;
    bool think = false;  // the model may reason aloud
    const base::Clock* clock = &base::steady_clock();
    bool automatic = false;  // started by itself

    const base::CancelFlag& cancel() const { return permit.withdrawn(); }
    bool cancelled() const { return cancel().is_set(); }
    llm::ChatRequest request(std::vector<llm::ChatMessage> messages, size_t answer_limit) const;
};

// A run as the settings want it; nothing is started yet.
Result<Run> make_run(const Json& settings, const Emit& emit, std::string kind, const Ask& ask);

// What "ai:done" tells beside the run itself.
using Outcome = llm::LlmResult<Json>;
Result<> start(Run run, std::function<Outcome(const Run& run)> work);

// Waits until no run goes on and the pages have heard of the last one's end, or the permit is withdrawn.
void wait_for_turn(const consent::Permit& permit);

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

// Sends a request until the service no longer says that it's too early; twice more when it stumbles.
using Send = std::function<llm::LlmResult<llm::ChatReply>(llm::ChatRequest& request)>;
inline const Send kPlainly = [](llm::ChatRequest& request) { return llm::chat_request(request); };
llm::LlmResult<llm::ChatReply> patiently(const Run& run, llm::ChatRequest request,
                                         const Send& send = kPlainly);

// The same for a request about a text, which stands in its messages. Too long is also one of which the server
// has read only a part, and one that left no room for an answer or that a computer at home took too long for.
llm::LlmResult<llm::ChatReply> ask_about(const Run& run, std::string_view text, llm::ChatRequest request,
                                         const Send& send = kPlainly);
// Its answer streams to the pages.
llm::LlmResult<llm::ChatReply> stream_about(const Run& run, std::string_view text,
                                            std::vector<llm::ChatMessage> messages, bool keep_loaded);

// What ends the reading of a long text tells that the next run goes on from there.
llm::LlmError with_rest_kept(llm::LlmError error);

// The answer's text, which says at its end when it broke off.
std::string text_to_keep(const llm::ChatReply& reply);

// Merges what a run made into the record; a failure is logged and told to the page by "saved": false.
void store(const Run& run, const char* failure, Json patch, Json& done);

}  // namespace llm_run
