#include <atomic>

#include "config/config.h"

namespace config {

namespace fs = std::filesystem;

namespace {

std::atomic<bool> launched_for_context{false};

bool has_traces() {
    std::error_code ignored;
    for (const char* name : {"config.json", "config.json.broken", "app.log"})
        if (fs::exists(data_dir() / name, ignored)) return true;
    return has_history_files() || has_models();
}

}  // namespace

void note_ctx_launch() {
    launched_for_context = true;
}
bool ctx_launched() {
    return launched_for_context;
}

bool is_first_run(const Json& document) {
    if (ctx_launched()) return false;
    const Json* completed = find(document, "onboarding.completed");
    return completed ? !is_on(document, "onboarding.completed") : !has_traces();
}

bool has_history_files() {
    std::error_code failure;
    for (fs::directory_iterator entry(data_dir() / "transcripts", failure), end; !failure && entry != end;
         entry.increment(failure))
        if (entry->path().extension() == ".json") return true;
    return false;
}

bool has_models() {
    return hooks().has_models();
}

}  // namespace config
