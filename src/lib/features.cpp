#include "config/config.h"
#include "lib/app.h"
#include "models/models.h"

namespace lib {

// Joins the features with the shell, the settings and one another, where the lower one must not know the upper.
shell::Features join_features(App&) {
    shell::Features features;

    config::set_hooks({
        .has_models = [] { return models::is_model_installed(models::active_asr_repo()) || models::diarization_files(); },
        .active_asr_repo = models::active_asr_repo,
        .restart_watcher = features.jobs.restart_watcher,
    });
    return features;
}

}  // namespace lib
