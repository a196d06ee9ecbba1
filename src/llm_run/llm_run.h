#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "base/threads.h"
#include "base/time.h"
#include "consent/consent.h"
#include "llm/llm.h"
#include "platform/emit.h"

// What the assistant does with a record: summaries, chat and edits, one at a time, each on a thread of its
// own.
namespace llm_run {

using base::Json;
using base::Result;

// How the settings name a provider, its address, key and model.
bool is_known_provider(std::string_view id);
bool has_key(const Json& settings, std::string_view provider);  // by the settings; the store isn't asked
// The key that was stored for this address' server, or for the one of the settings. No other server gets it.
std::optional<std::string> provider_key(const Json& settings, std::string_view provider,
                                        std::string_view address = {});
// A key that no server is noted for, as in earlier versions, belongs to the one that the settings name now.
bool tie_keys(Json& settings);  // true: there were any
Result<llm::AiEndpoint> resolve_endpoint(const Json& settings, std::string_view provider,
                                         std::string_view address = {});
// Each service keeps the model chosen for it.
std::string chosen_model(const Json& settings, std::string_view provider);
Result<std::string> resolve_model(const Json& settings, std::string_view provider,
                                  std::string_view model = {});
bool may_think(const Json& settings);  // models may reason aloud

// The catalogue of prompts: those of the program with the user's changes, then his own.
Json prompt_catalogue(const Json& settings);
Json hidden_builtin_prompts(const Json& settings);
std::string default_prompt_id(const Json& settings);
std::string prompt_body(const Json& settings, std::string_view id);  // that of a summary for an unknown id
std::string prompt_title(const Json& settings, std::string_view id);

// What the user wants of an answer.
struct SummaryOpts {
    bool speakers = false;    // the model reads who speaks
    bool timestamps = false;  // and when, and tells it
    bool sections = false;
    bool bullets = false;
    bool actions = false;
    bool key_only = false;
    std::string lang;  // "" and "ru" Russian, "en" English, else the transcript's own
};

// A run as the page asks for it. It goes by a number of the page's, which comes back in every event, so that
// the page can tell events of a run that it has given up.
struct Ask {
    std::string key;  // of the record
    uint64_t gen = 0;
    std::string model;      // "": the one of the settings
    std::string prompt_id;  // "": none, or the default one of summaries
    SummaryOpts options;
    bool automatic = false;                            // nobody has asked: it ends with the switch, too
    const base::Clock* clock = &base::steady_clock();  // of the waits that services ask for
};

// Each starts a run and returns at once; an error means that nothing was started. The run then tells how it
// gets on ("ai:progress", "ai:delta") and, in exactly one "ai:done", how it ended. Events come from the run's
// thread. One that started by itself tells that first ("ai:started").
using platform::Emit;
Result<> start_summary(const Emit& emit, const Ask& ask, std::string_view own_prompt);
Result<> start_chat(const Emit& emit, const Ask& ask, std::string_view question);
Result<> start_edit(const Emit& emit, const Ask& ask, std::string_view instruction);
Json ai_status();  // the run that goes on: {running, gen, key, kind, phase, pct, note}
void ai_cancel();

// Summaries that start by themselves once a record has its text, where the user wants that. They wait for
// each other and for what he asks. What the program's end cuts off is made after the next start.
class DueSummaries {
public:
    explicit DueSummaries(Emit emit) : emit_(std::move(emit)) {}
    void add(const std::string& key);
    void resume();                 // at start
    void end() { ended_ = true; }  // before the local server ends: what fails from now on is still due

private:
    void summarize(const std::string& record, const consent::Permit& permit);

    const Emit emit_;
    std::atomic<uint64_t> count_ = 0;
    std::atomic<bool> ended_ = false;
    base::SerialQueue queue_{"kv-summaries"};
};

// Changes members of the record's "ai" object; null removes one.
Result<> merge_record_ai(std::string_view key, const Json& patch);

}  // namespace llm_run
