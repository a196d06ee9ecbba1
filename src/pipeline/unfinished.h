#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "pipeline/queue.h"

namespace pipeline {

// Jobs that aren't finished, in "queue.json": the next start goes on with them. From any thread.
class UnfinishedJobs {
public:
    // To be called after every change of the queue. Once the program is ending nothing changes any more: what
    // that breaks off isn't finished.
    void save(const JobQueue& queue);
    // The program ends as it should; the running job isn't to blame.
    void save_before_quit(const JobQueue& queue);

    // Those outside the queue: of the last run, arriving, without the models they need, or links whose sound
    // is being fetched. They stay until they are queued or dropped.
    std::vector<QueuedJob> outside();
    std::optional<QueuedJob> find_outside(const std::string& path);
    void add_outside(QueuedJob job);
    void drop_outside(const std::string& path);

private:
    std::vector<QueuedJob>& outside_locked();
    void write_locked(std::vector<QueuedJob> queued);

    std::mutex mutex_;  // held while the file is written, so that the last state is the last to be written
    std::optional<std::vector<QueuedJob>> outside_;  // read when first needed
    std::string written_;
};

}  // namespace pipeline
