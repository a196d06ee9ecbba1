#include "base/threads.h"
#include "config/config.h"
#include "consent/consent.h"
#include "lib/app.h"
#include "models/models.h"

namespace lib {

// Joins the features with the settings: the lower one doesn't know the upper.
void join_features(App& app) {
    pipeline::AppState& jobs = app.jobs;
    jobs.installation_ended = [&] { base::run_on_pool([&] { app.calls.transcribe_waiting(); }); };
    jobs.text_ready = [&](const std::string& key) { app.summaries.add(key); };
    config::set_hooks({
        .has_models =
            [] {
                return models::is_model_installed(models::active_asr_repo()) || models::diarization_files();
            },
        .active_asr_repo = models::active_asr_repo,
        .drop_pipeline = [&] { pipeline::drop_pipeline(jobs); },
        .restart_watcher = [&] { pipeline::watch_restart(jobs); },
        .changed = consent::look_again,
    });
}

}  // namespace lib
