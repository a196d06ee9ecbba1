#include "config/config.h"
#include "lib/app.h"
#include "models/models.h"

namespace lib {

// Joins the features with the shell, the settings and one another; the lower one doesn't know the upper.
shell::Features join_features(App& app) {
    pipeline::AppState& jobs = app.jobs;
    shell::Features features;
    config::set_hooks({
        .has_models =
            [] {
                return models::is_model_installed(models::active_asr_repo()) || models::diarization_files();
            },
        .active_asr_repo = models::active_asr_repo,
        .drop_pipeline = [&] { pipeline::drop_pipeline(jobs); },
        .restart_watcher = [&] { pipeline::watch_restart(jobs); },
    });
    return features;
}

}  // namespace lib
