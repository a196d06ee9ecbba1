#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "ffmpeg/work_files.h"
#include "record_files/exports.h"
#include "screenrec/screenrec.h"
#include "video_export/progress.h"
#include "video_export/render.h"
#include "video_export/video_export.h"

namespace video_export {

namespace {

constexpr size_t kMostRecent = 8;

// What a disk refuses at the end isn't lost: it goes where exports usually go, else beside its video.
Rendered deliver(const fs::path& result, const Export& work, const NoteOutput& note_output,
                 const base::CancelFlag& cancel) {
    const Rendered wanted{place_result(result, work.destination, note_output, cancel)};
    if (wanted.file) return wanted;
    const std::string& problem = wanted.file.error().text;
    for (const fs::path& folder :
         {record_files::default_export_dir(config::load()), work.video.parent_path()}) {
        if (cancel.is_set()) return {base::fail_cancelled()};
        if (folder == work.destination.folder) continue;
        auto kept = place_result(result, {folder, work.destination.name}, note_output, cancel);
        if (!kept) continue;
        return {.file = kept,
                .moved = fmt::format(
                    "{} Ролик сохранён в папке «{}».",
                    problem == kExportDirNotWritable ? "В выбранную папку записать не удалось." : problem,
                    base::file_name(folder))};
    }
    return wanted;
}

Rendered carry_out(const Export& work, const base::CancelFlag& cancel, Progress& progress,
                   const ExportQueue::Hooks& hooks) {
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return {base::fail_text(ffmpeg::kConverterMissing)};
    auto folder = make_work_folder(work);  // the disks may have changed while the export waited
    if (!folder) return {base::pass(folder)};
    std::mutex telling;  // picture and sound are made side by side
    auto must_wait = [&] {
        std::lock_guard lock(telling);
        auto reason = hooks.busy_reason();
        progress.wait_for(reason);
        return reason.has_value();
    };
    const Workshop shop{
        *converter, folder->path(), {.cancel = cancel, .must_wait = must_wait, .background = true}};
    Rendered rendered = render(work, shop, encoders_for(work.job), [&](double done) {
        std::lock_guard lock(telling);
        progress.reach(done);
    });
    if (rendered.file)
        rendered = deliver(*rendered.file, work, hooks.note_output, cancel);
    else if (!rendered.file.error().cancelled() && !base::is_regular_file(work.video))
        rendered.file = base::fail("Ролика записи больше нет на месте — его переместили или удалили.");
    return rendered;
}

Json done_event(uint64_t id, const std::string& key, const Rendered& rendered, int64_t seconds) {
    const fs::path& file = *rendered.file;
    const uint64_t bytes = base::size_of(file);
    base::log_info("выгрузка {} готова за {} с, {} байт", id, seconds, bytes);
    Json payload = export_event(id, key, "done", 1);
    payload.update({{"eta_sec", 0}, {"path", base::path_text(file)}, {"bytes", bytes}});
    if (!rendered.moved.empty()) payload["reason"] = rendered.moved;
    return payload;
}

Json failure_event(uint64_t id, const Rendered& rendered, const Progress& progress) {
    const base::Error& error = rendered.file.error();
    if (error.cancelled()) {
        base::log_info("выгрузка {} отменена", id);
        return progress.event("cancelled");
    }
    Json payload = progress.event("error");
    payload["reason"] = error.text;
    if (const auto& filter = rendered.blamed) {
        base::log_warn("выгрузка {} не удалась: фильтр {} ({}): {}", id, filter->id, filter->track,
                       error.text);
        payload["filter"] = {{"track", filter->track}, {"id", filter->id}, {"crashed", filter->crashed}};
    } else {
        base::log_warn("выгрузка {} не удалась: {}", id, error.text);
    }
    return payload;
}

}  // namespace

ExportQueue::ExportQueue(Hooks hooks) : hooks_(std::move(hooks)) {}

ExportQueue::~ExportQueue() {
    std::lock_guard lock(mutex_);
    if (running_) running_->cancel.set();
    if (worker_) worker_->stop();
    changed_.notify_all();
}

Result<uint64_t> ExportQueue::start(Json job) {
    auto prepared = prepare_export(std::move(job));
    if (!prepared) return base::pass(prepared);
    auto work = std::make_shared<const Export>(std::move(*prepared));

    std::lock_guard lock(mutex_);
    if (!worker_) {
        auto thread = base::spawn("kv-export", [this](const base::CancelFlag& stop) { work_off(stop); });
        if (!thread) return base::pass(thread);
        worker_ = std::move(*thread);
    }
    const uint64_t id = ++last_id_;
    const ExportJob& checked = work->job;
    base::log_info("выгрузка {}: {} {}×{} {} к/с, {} кадров, {} отрезков", id, extension_of(checked.format),
                   checked.stage.w, checked.stage.h, checked.fps, checked.frames, checked.segments.size());
    hooks_.emit("video:export", export_event(id, work->key, "queued"));  // before any word of the worker's
    waiting_.push_back({id, std::move(work)});
    changed_.notify_all();
    return id;
}

void ExportQueue::cancel(uint64_t id) {
    std::lock_guard lock(mutex_);
    if (running_ && running_->id == id) running_->cancel.set();
    auto entry = std::ranges::find(waiting_, id, &Entry::id);
    if (entry == waiting_.end()) return;
    report_end(export_event(id, entry->work->key, "cancelled"));
    waiting_.erase(entry);
}

Json ExportQueue::status() const {
    std::lock_guard lock(mutex_);
    Json queued = Json::array();
    for (const Entry& entry : waiting_) queued.push_back(export_event(entry.id, entry.work->key, "queued"));
    return {{"current", current_}, {"queued", std::move(queued)}, {"recent", recent_}};
}

bool ExportQueue::busy() const {
    std::lock_guard lock(mutex_);
    return running_ || !waiting_.empty();
}

void ExportQueue::wind_down(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex_);
    for (const Entry& entry : std::exchange(waiting_, {})) {
        Json payload = export_event(entry.id, entry.work->key, "cancelled");
        payload["reason"] = "Выход из программы.";
        report_end(std::move(payload));
    }
    if (!running_) return;
    base::log_info("выход: прерываю выгрузку ролика");
    running_->cancel.set();
    if (!changed_.wait_for(lock, limit, [&] { return !running_; }))
        base::log_warn("выход: выгрузка не успела убрать за собой");
}

void ExportQueue::work_off(const base::CancelFlag& stop) {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return stop.is_set() || !waiting_.empty(); });
        if (stop.is_set()) return;
        const Entry entry = *(running_ = std::move(waiting_.front()));
        waiting_.pop_front();
        current_ = export_event(entry.id, entry.work->key, "running");
        lock.unlock();
        Json end = run(entry);
        lock.lock();
        running_.reset();
        current_ = nullptr;
        report_end(std::move(end));
        changed_.notify_all();
    }
}

Json ExportQueue::run(const Entry& entry) {
    const Export& work = *entry.work;
    Progress progress(entry.id, work.key, [&](Json payload) {
        std::lock_guard lock(mutex_);
        current_ = payload;
        hooks_.emit("video:export", std::move(payload));
    });
    const int64_t started = base::steady_millis();
    Rendered rendered{base::fail_text(base::kInternalError)};
    base::run_guarded("kv-export", [&] { rendered = carry_out(work, entry.cancel, progress, hooks_); });
    if (!rendered.file) return failure_event(entry.id, rendered, progress);
    record_files::remember_export(work.key, *rendered.file);
    return done_event(entry.id, work.key, rendered, (base::steady_millis() - started) / 1000);
}

void ExportQueue::report_end(Json payload) {
    recent_.push_front(payload);
    if (recent_.size() > kMostRecent) recent_.pop_back();
    hooks_.emit("video:export", std::move(payload));
}

}  // namespace video_export
