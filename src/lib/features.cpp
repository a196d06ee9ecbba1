#include "base/threads.h"
#include "config/config.h"
#include "lib/app.h"
#include "llm_run/llm_run.h"
#include "models/models.h"

namespace lib {

// Joins the features with the settings: the lower one doesn't know the upper.
void join_features(App& app) {
    pipeline::AppState& jobs = app.jobs;
    jobs.installation_ended = [&] { base::run_on_pool([&] { app.calls.transcribe_waiting(); }); };
    jobs.transcribed = [&](const std::string& key) { llm_run::summarize_soon(jobs.emit, key); };
    config::set_hooks({
        .has_models =
            [] {
                return models::is_model_installed(models::active_asr_repo()) || models::diarization_files();
            },
        .active_asr_repo = models::active_asr_repo,
        .drop_pipeline = [&] { pipeline::drop_pipeline(jobs); },
        .restart_watcher = [&] { pipeline::watch_restart(jobs); },
    });
}

}  // namespace lib
