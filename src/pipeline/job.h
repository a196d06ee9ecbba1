#pragma once

#include "models/models.h"
#include "pipeline/pipeline.h"

namespace pipeline {

// What is to be done with a file.
struct Plan {
    bool recognise = false;
    bool separate = false;  // the speakers
    bool pass_on = false;   // the text goes to the integrations, and may get a summary by itself
    bool compress = false;
    int height = 0;  // of the compressed picture
};
Plan plan_of(const std::optional<std::string>& action, const base::Json& settings);
base::Json settings_for(const QueuedJob& job);  // with what was chosen for it
// What the switches ask for now, for a file that may have to wait while they are set for the next one.
std::string switched_action(const base::Json& settings);
models::ComponentMask components_for(const Plan& plan);
const char* mode_of(const Plan& plan);  // as pages are told: "transcribe", "both", "compress" or "speakers"

struct JobResult {
    JobEnd end = JobEnd::failed;
    base::Json done = {};  // the payload of "job:done"
    std::string error = base::kInternalError;
};
JobResult run_job(AppState& state, const QueuedJob& job, const Plan& plan, const base::CancelFlag& cancel);

}  // namespace pipeline
