#pragma once

#include "pipeline/pipeline.h"

namespace pipeline {

void ensure_job_worker(AppState& state);  // one thread, started with the first job

}  // namespace pipeline
