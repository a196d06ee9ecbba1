#include "pipeline/unfinished.h"

#include <algorithm>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/numbers.h"
#include "config/config.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

std::filesystem::path list_file() {
    return config::data_dir() / "queue.json";
}

base::Json to_json(const QueuedJob& job) {
    base::Json entry = {{"path", job.path}, {"begun", job.begun}};
    if (job.action) entry["action"] = *job.action;
    if (job.batch) entry["batch"] = *job.batch;
    if (!job.chosen.language.empty()) entry["language"] = job.chosen.language;
    if (job.chosen.height > 0) entry["height"] = job.chosen.height;
    if (job.chosen.speakers) entry["speakers"] = *job.chosen.speakers;
    if (!job.may_replace.empty()) entry["may_replace"] = job.may_replace;
    if (!job.disk.empty()) entry["disk"] = job.disk;
    return entry;
}

QueuedJob from_json(const base::Json& entry) {
    QueuedJob job{.path = base::json_string(entry, "path"),
                  .action = {},
                  .batch = {},
                  .chosen = {base::json_string(entry, "language"),
                             base::saturate<int>(base::json_double(entry, "height"))},
                  .may_replace = base::json_string(entry, "may_replace"),
                  .begun = base::json_int(entry, "begun"),
                  .disk = base::json_string(entry, "disk")};
    if (entry.contains("action")) job.action = base::json_string(entry, "action");
    if (entry.contains("batch")) job.batch = base::json_int(entry, "batch");
    if (entry.contains("speakers"))
        job.chosen.speakers = base::saturate<int>(base::json_double(entry, "speakers"));
    return job;
}

void drop(std::vector<QueuedJob>& jobs, const std::string& path) {
    std::erase_if(jobs, [&](const QueuedJob& job) { return job.path == path; });
}

}  // namespace

std::vector<QueuedJob>& UnfinishedJobs::outside_locked() {
    if (!outside_) {
        outside_.emplace();
        const base::Json stored = record_files::read_json_or_none(list_file()).value_or(base::Json());
        for (const base::Json& entry : stored)
            if (!base::json_string(entry, "path").empty()) outside_->push_back(from_json(entry));
    }
    return *outside_;
}

void UnfinishedJobs::write_locked(std::vector<QueuedJob> queued) {
    if (shell::EXITING) return;
    std::vector<QueuedJob>& outside = outside_locked();
    for (const QueuedJob& job : queued) drop(outside, job.path);
    std::erase_if(queued, [](const QueuedJob& job) { return !job.is_listed(); });
    queued.insert(queued.end(), outside.begin(), outside.end());
    base::Json list = base::Json::array();
    for (const QueuedJob& job : queued) list.push_back(to_json(job));
    std::string text = base::json_text(list);
    if (text == written_) return;
    if (auto written = base::write_atomic(list_file(), text); !written)
        return base::log_warn("очередь не записана: {}", written.error().text);
    written_ = std::move(text);
}

void UnfinishedJobs::save(const JobQueue& queue) {
    std::lock_guard lock(mutex_);
    write_locked(queue.unfinished());
}

void UnfinishedJobs::save_before_quit(const JobQueue& queue) {
    std::lock_guard lock(mutex_);
    std::vector<QueuedJob> jobs = queue.unfinished();
    for (QueuedJob& job : jobs) job.begun = 0;
    write_locked(std::move(jobs));
}

std::vector<QueuedJob> UnfinishedJobs::outside() {
    std::lock_guard lock(mutex_);
    return outside_locked();
}

std::optional<QueuedJob> UnfinishedJobs::find_outside(const std::string& path) {
    std::lock_guard lock(mutex_);
    const std::vector<QueuedJob>& outside = outside_locked();
    auto job = std::ranges::find(outside, path, &QueuedJob::path);
    return job == outside.end() ? std::nullopt : std::optional(*job);
}

void UnfinishedJobs::add_outside(QueuedJob job) {
    std::lock_guard lock(mutex_);
    drop(outside_locked(), job.path);
    outside_locked().push_back(std::move(job));
}

void UnfinishedJobs::drop_outside(const std::string& path) {
    std::lock_guard lock(mutex_);
    drop(outside_locked(), path);
}

}  // namespace pipeline
