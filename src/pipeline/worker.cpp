#include "pipeline/worker.h"

#include "asr_load/asr_load.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/arriving.h"
#include "pipeline/events.h"
#include "pipeline/job.h"
#include "pipeline/job_record.h"
#include "pipeline/journal.h"
#include "pipeline/recognise.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

void free_models(PipelineSlot& slot) {
    slot.loaded(slot.lock()).reset();
}

// The next job, which stays in the queue. A long pause frees the models.
QueuedJob next_job(AppState& state) {
    if (auto job = state.queue.wait_for_job(asr_load::idle_limit(), *state.clock)) return *job;
    free_models(state.models);
    return state.queue.wait_for_job();
}

// True when the job's components are there. While they load, it waits in the queue and can be called off. A
// text without speakers is better than none, but not than one with them: only where the record has none, the
// plan goes on without their models when these can't be had.
bool has_components(AppState& state, const QueuedJob& job, Plan& plan) {
    const models::ComponentMask wanted = components_for(plan);
    if (models::components_ready(wanted)) return true;
    Events events(state, job.path);
    events.stage("models", 0);
    auto ended = install_components(state, wanted);
    if (!ended) return false;
    base::Result<> installed = std::move(*ended);
    if (!installed && models::components_ready(wanted & ~models::kSpeakerModels) &&
        !has_speakers(record_files::load_transcript(job.path).value_or(base::Json()))) {
        plan.separate = false;
        events.warn("Спикеры не разделены — " + installed.error().text);
        return true;
    }
    if (const auto dropped = installed ? std::nullopt : state.queue.drop(job)) {
        if (dropped->is_listed()) state.unfinished.add_outside(*dropped);
        state.ends.put(job.path, JobEnd::lacks_models);
        events.send("job:error", {{"message", installed.error().text}, {"code", "components"}});
    }
    return false;  // the queue may have changed meanwhile
}

// What the user has given stays in the list until he has heard of it: the program may end without a window.
void hold_job(AppState& state, const QueuedJob& job, const std::string& refusal) {
    if (job.is_kept) state.unfinished.add_outside(job);
    hold(state, job.path, {job.action, refusal, job.chosen, !refusal.empty()});
}

void report_failure(AppState& state, const QueuedJob& job, const JobResult& result) {
    // Without a page nobody would hear of it. The watched folder tries again by itself what may pass.
    const bool tries_again = result.end == JobEnd::may_pass && !job.is_kept;
    if (!tries_again && !shell::main_window_exists())
        hold_job(state, job, result.error);
    else
        state.ends.put(job.path, result.end);
    base::log_warn("задача {}: {}", job.path, result.error);
    Events(state, job.path).send("job:error", {{"message", result.error}});
}

// The user has told another number of speakers when the text was there already.
bool is_to_be_recounted(const JobResult& result, int count) {
    const base::Json& names = base::json_member(result.done, "names");
    return count > 0 && !names.empty() && names.size() != static_cast<size_t>(count);
}

void report_end(AppState& state, const QueuedJob& job, const Plan& plan, JobResult result) {
    if (shell::EXITING) return;
    if (result.end == JobEnd::asks_first) return hold_job(state, job, "");
    if (result.end == JobEnd::failed || result.end == JobEnd::may_pass)
        return report_failure(state, job, result);
    state.ends.put(job.path, result.end);
    state.told_speakers.take(job.path);
    const Events events(state, job.path);
    if (result.end == JobEnd::called_off) return events.send("job:cancelled");
    if (result.end == JobEnd::deleted) return events.send("job:gone");
    result.done["name"] = display_name(job.path);
    const int count = job.chosen.speakers.value_or(0);
    const bool recount = is_to_be_recounted(result, count), has_page = shell::main_window_exists(),
               corrected = is_corrected(state, job.path);
    if (recount && has_page)
        result.done.update({{"recount", true}, {"corrected", corrected}});  // the page may ask
    const bool has_text = plan.pass_on && !base::json_member(result.done, "utterances").empty();
    events.send("job:done", std::move(result.done));
    if (has_text) state.text_ready(job.path);
    shell::play_ui_sound_if_on(shell::UiSound::done);
    if (recount && !has_page && !corrected) (void)rediarize(state, job.path, count);
}

// True: the job can't begin yet. Others go first.
bool must_wait(AppState& state, const QueuedJob& job) {
    const std::string& file = job.path;
    const Events events(state, file);
    if (!base::disk_answers(file)) {
        base::log_info("задача: диск не отвечает, сначала другие — {}", file);
        state.queue.set_aside(fs::path(file).parent_path(), Awaits::disk,
                              [file] { (void)base::disk_answers(file, std::chrono::years(1)); });
        events.log(fmt::format("«{}»: диск не отвечает — начну, когда ответит", display_name(file)));
        return true;
    }
    if (is_unplugged(job)) {
        base::log_info("задача: диск отключён, сначала другие — {}", file);
        state.queue.set_aside(fs::path(file).parent_path(), Awaits::disk, [job] {
            while (is_unplugged(job) && !shell::EXITING) base::sleep_ms(500);
        });
        return true;
    }
    if (is_unfinished(state, file)) {
        base::log_info("задача: файл ещё записывается, сначала другие — {}", file);
        state.queue.set_aside(file, Awaits::whole_file,
                              [&state, file, record = record_files::record_id(file)] {
                                  wait_until_written(state, file, record);
                              });
        events.log(fmt::format("«{}» ещё записывается — начну, когда файл будет целым", display_name(file)));
        return true;
    }
    return false;
}

void work_off_next(AppState& state) {
    QueuedJob job = next_job(state);
    if (must_wait(state, job)) return;
    base::ScopeGuard save([&] { state.unfinished.save(state.queue); });
    Plan plan = plan_of(job.action, settings_for(job));
    if (!has_components(state, job, plan)) return;
    auto cancel = state.queue.start(job);
    if (!cancel) return;
    state.unfinished.save(state.queue);
    state.held.drop_refusal(job.path);
    if (state.models.stale.exchange(false)) free_models(state.models);

    JobResult result;
    base::run_guarded("kv-jobs", [&] { result = run_job(state, job, plan, *cancel); });
    if (plan.compress) remove_from_journal(job.path);
    if (!shell::EXITING) forget_heard();
    if (result.end != JobEnd::done && cancel->is_set()) result.end = JobEnd::called_off;
    job.chosen = state.queue.finish();  // before the report: the page may act on the record at once
    report_end(state, job, plan, std::move(result));
}

}  // namespace

std::optional<base::Result<>> install_components(AppState& state, models::ComponentMask wanted) {
    if (!models::claim_installation()) {
        state.queue.wait_until([] { return !models::installation_runs(); });
        return std::nullopt;
    }
    base::ScopeGuard end(models::end_installation);
    return models::download_all(state.emit, wanted);
}

void ensure_job_worker(AppState& state) {
    std::call_once(state.worker_started, [&] {
        auto started = base::spawn_detached("kv-jobs", [&state] {
            for (;;) base::run_guarded("kv-jobs", [&] { work_off_next(state); });
        });
        if (!started) base::log_error("обработка файлов не началась: {}", started.error().text);
    });
}

}  // namespace pipeline
