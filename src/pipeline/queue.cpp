#include "pipeline/queue.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace pipeline {

namespace {

bool same_file(const std::string& a, const std::string& b) {
    return std::filesystem::path(a) == std::filesystem::path(b);  // component by component
}

}  // namespace

size_t JobQueue::add(std::vector<QueuedJob> jobs, std::optional<int64_t> batch) {
    std::lock_guard lock(mutex_);
    std::vector<QueuedJob> fresh;
    for (QueuedJob& job : jobs) {
        bool twice = std::ranges::any_of(
            fresh, [&](const QueuedJob& other) { return same_file(other.path, job.path); });
        if (!twice && !holds_locked(job.path)) fresh.push_back(std::move(job));
    }
    for (QueuedJob& job : fresh) {
        if (fresh.size() > 1) job.batch = batch;
        job.number = ++last_number_;
        job.awaits = awaited_locked(job);
        announce_(job);
        waiting_.push_back(std::move(job));
    }
    changed_.notify_all();
    return fresh.size();
}

bool JobQueue::holds_locked(const std::string& path) const {
    return (running_ && same_file(running_->job.path, path)) ||
           std::ranges::any_of(waiting_, [&](const QueuedJob& job) { return same_file(job.path, path); }) ||
           std::ranges::any_of(reserved_,
                               [&](const Running& work) { return same_file(work.job.path, path); });
}

JobQueue::Reservation JobQueue::reserve(const std::string& path) {
    std::lock_guard lock(mutex_);
    if (holds_locked(path)) return nullptr;
    reserved_.push_back({{.path = path, .action = {}, .batch = {}}, {}});
    return {new base::CancelFlag(reserved_.back().cancel), [this, path](const base::CancelFlag* flag) {
                delete flag;
                std::lock_guard lock(mutex_);
                std::erase_if(reserved_, [&](const Running& work) { return work.job.path == path; });
            }};
}

bool JobQueue::holds(const std::string& path) const {
    std::lock_guard lock(mutex_);
    return holds_locked(path);
}

bool JobQueue::is_working() const {
    std::lock_guard lock(mutex_);
    return next_locked() || (running_ && !running_->cancel.is_set());
}

bool JobQueue::is_busy() const {
    std::lock_guard lock(mutex_);
    return (running_ && !running_->cancel.is_set()) ||
           std::ranges::any_of(waiting_, [](const QueuedJob& job) { return job.awaits != Awaits::disk; });
}

void JobQueue::set_aside(const std::filesystem::path& place, Awaits awaits,
                         const std::function<void()>& wait) {
    std::lock_guard lock(mutex_);
    if (!set_aside_.emplace(place, awaits).second) return;
    tell_who_waits_locked(place);
    base::run_on_pool([this, place, wait] {
        base::run_guarded("kv-pool", wait);
        std::lock_guard lock(mutex_);
        set_aside_.erase(place);
        tell_who_waits_locked(place);
        changed_.notify_all();
    });
}

void JobQueue::tell_who_waits_locked(const std::filesystem::path& place) {
    for (QueuedJob& job : waiting_) {
        if (!job.path.starts_with(place.native())) continue;  // thousands may wait, each for itself
        const Awaits awaits = awaited_locked(job);
        if (std::exchange(job.awaits, awaits) != awaits) announce_(job);
    }
}

Awaits JobQueue::awaited_locked(const QueuedJob& job) const {
    const std::filesystem::path file = job.path;
    for (const std::filesystem::path& place : {file.parent_path(), file})
        if (auto found = set_aside_.find(place); found != set_aside_.end()) return found->second;
    return Awaits::turn;
}

const QueuedJob* JobQueue::next_locked() const {
    auto next = std::ranges::find(waiting_, Awaits::turn, &QueuedJob::awaits);
    return next == waiting_.end() ? nullptr : &*next;
}

JobQueue::Snapshot JobQueue::snapshot() const {
    std::lock_guard lock(mutex_);
    Snapshot now{.running = {}, .waiting = {waiting_.begin(), waiting_.end()}};
    if (running_) now.running = running_->job;
    return now;
}

std::vector<QueuedJob> JobQueue::unfinished() const {
    std::lock_guard lock(mutex_);
    std::vector<QueuedJob> jobs(waiting_.begin(), waiting_.end());
    if (running_) jobs.insert(jobs.begin(), running_->job);
    return jobs;
}

bool JobQueue::drop_waiting(const std::string& path) {
    std::lock_guard lock(mutex_);
    return std::erase_if(waiting_, [&](const QueuedJob& job) { return job.path == path; }) > 0;
}

bool JobQueue::cancel_running(const std::string& path, const std::function<void()>& announce) {
    std::lock_guard lock(mutex_);
    auto reserved = std::ranges::find(reserved_, path, [](const Running& each) { return each.job.path; });
    const Running* work = running_ && running_->job.path == path ? &*running_
                          : reserved != reserved_.end()          ? &*reserved
                                                                 : nullptr;
    if (!work) return false;
    announce();
    work->cancel.set();
    return true;
}

bool JobQueue::choose_speakers(const std::string& path, int count) {
    std::lock_guard lock(mutex_);
    const auto choose = [&](QueuedJob& job) {
        if (job.path == path) job.chosen.speakers = count;
        return job.path == path;
    };
    return (running_ && choose(running_->job)) || std::ranges::any_of(waiting_, choose) ||
           std::ranges::any_of(reserved_, choose, &Running::job);
}

std::optional<int> JobQueue::chosen_speakers(const std::string& path) const {
    std::lock_guard lock(mutex_);
    if (running_ && running_->job.path == path) return running_->job.chosen.speakers;
    const auto reserved =
        std::ranges::find(reserved_, path, [](const Running& work) { return work.job.path; });
    return reserved == reserved_.end() ? std::nullopt : reserved->job.chosen.speakers;
}

std::optional<QueuedJob> JobQueue::wait_for_job(std::chrono::milliseconds limit, const base::Clock& clock) {
    std::unique_lock lock(mutex_);
    const int64_t end = clock.millis() + limit.count();
    const QueuedJob* next = nullptr;
    while (!(next = next_locked())) {
        const int64_t left = end - clock.millis();
        if (left <= 0) return std::nullopt;
        changed_.wait_for(lock, std::chrono::milliseconds(left));
    }
    return *next;
}

QueuedJob JobQueue::wait_for_job() {
    std::unique_lock lock(mutex_);
    const QueuedJob* next = nullptr;
    changed_.wait(lock, [&] { return next = next_locked(); });
    return *next;
}

std::optional<base::CancelFlag> JobQueue::start(const QueuedJob& job) {
    std::lock_guard lock(mutex_);
    auto found = std::ranges::find(waiting_, job.number, &QueuedJob::number);
    if (found == waiting_.end()) return std::nullopt;
    running_ = Running{std::move(*found), {}};
    waiting_.erase(found);
    ++running_->job.begun;
    return running_->cancel;
}

void JobQueue::set_rest(const std::optional<std::string>& action, std::optional<int> speakers) {
    std::lock_guard lock(mutex_);
    if (!running_) return;
    if (running_->job.chosen.speakers == speakers) running_->job.chosen.speakers.reset();
    running_->job.is_kept = action.has_value();
    running_->job.action = action;
}

Chosen JobQueue::finish() {
    std::lock_guard lock(mutex_);
    return std::exchange(running_, {}).value_or(Running()).job.chosen;
}

std::optional<QueuedJob> JobQueue::drop(const QueuedJob& job) {
    std::lock_guard lock(mutex_);
    auto found = std::ranges::find(waiting_, job.number, &QueuedJob::number);
    if (found == waiting_.end()) return std::nullopt;
    QueuedJob dropped = std::move(*found);
    waiting_.erase(found);
    return dropped;
}

void JobQueue::wait_until(const std::function<bool()>& done) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, done);
}

void JobQueue::wake() {
    std::lock_guard lock(mutex_);
    changed_.notify_all();
}

}  // namespace pipeline
