#pragma once

#include "models/models.h"
#include "pipeline/pipeline.h"

namespace pipeline {

void ensure_job_worker(AppState& state);  // one thread, started with the first job

// Fetches what is missing. Nothing: another installation ran, and has ended now.
std::optional<base::Result<>> install_components(AppState& state, models::ComponentMask wanted);

}  // namespace pipeline
