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
// What the switches ask for now, for a file that may have to wait while they are set for the next one.
std::string switched_action(const base::Json& settings);
models::ComponentMask components_for(const Plan& plan);

// Whether the job would replace what the user has corrected, and he hasn't agreed to that.
bool needs_answer(const AppState& state, const QueuedJob& job, const Plan& plan);

// Carries the plan out and answers the payload of "job:done"; null when the user has deleted the record.
base::Result<base::Json> run_job(AppState& state, const QueuedJob& job, const Plan& plan,
                                 const base::CancelFlag& cancel);

}  // namespace pipeline
