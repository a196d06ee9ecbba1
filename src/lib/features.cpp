#include "config/config.h"
#include "lib/app.h"
#include "models/models.h"

namespace lib {

// Joins the features with the shell, the settings and one another; the lower one doesn't know the upper.
shell::Features join_features(App& app) {
    pipeline::AppState& jobs = app.jobs;
    shell::Features features;
    features.jobs = {
        .enqueue = [&](const auto& file, const std::string& action,
                       const std::string& source) { pipeline::enqueue_job(jobs, file, action, source); },
        .start_watcher = [&] { pipeline::watch_from_last_time(jobs); },
        .restart_watcher = [&] { pipeline::watch_restart(jobs); },
        .stop_watcher = [&] { pipeline::stop_watching(jobs); },
        .clean_link_downloads = [&] { jobs.links.remove_old_downloads(); },
        .resume_compressions = [&] { pipeline::resume_compressions_at_start(jobs); },
        .unfreeze_compression = pipeline::unfreeze_compression,
        .write_copies = pipeline::refresh_copies,
    };

    config::set_hooks({
        .has_models =
            [] {
                return models::is_model_installed(models::active_asr_repo()) || models::diarization_files();
            },
        .active_asr_repo = models::active_asr_repo,
        .drop_pipeline = [&] { pipeline::drop_pipeline(jobs); },
        .restart_watcher = features.jobs.restart_watcher,
    });
    return features;
}

}  // namespace lib
