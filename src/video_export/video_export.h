#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "base/threads.h"
#include "platform/emit.h"

// An edited recording becomes an MP4, a GIF or a WebP that shows, frame by frame, what the editor showed. A
// job (job.h) is checked and joined with its files (export.h), waits in the queue, is rendered in a work
// folder (render.h) and only then gets its name (destination.h). The pages hear of every state by
// "video:export".
namespace video_export {

// A free name to begin the save dialog with.
base::Result<std::string> video_export_suggest(const std::string& key, const std::string& format);

struct Export;

// One export at a time, in the order of asking. From any thread.
class ExportQueue {
public:
    struct Hooks {
        platform::Emit emit;  // must not call the queue
        // What needs the machine more, if anything: the converter stands still meanwhile. Asked every 250 ms.
        std::function<std::optional<std::string>()> busy_reason;
        std::function<void(const std::filesystem::path&)> note_output;  // before a result appears
    };
    explicit ExportQueue(Hooks hooks);
    ~ExportQueue();

    base::Result<uint64_t> start(base::Json job);  // answers the id; asks the probe and the disks first
    void cancel(uint64_t id);
    base::Json status() const;  // {current, queued, recent}
    bool busy() const;          // one runs or waits

    // Before the program ends: calls all of them off and gives the running one time to clear up.
    void wind_down(std::chrono::milliseconds limit);

private:
    struct Entry {
        uint64_t id = 0;
        std::shared_ptr<const Export> work;
        base::CancelFlag cancel = {};
    };

    void work_off(const base::CancelFlag& stop);
    base::Json run(const Entry& entry);
    void report_end(base::Json payload);  // under the lock

    const Hooks hooks_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    uint64_t last_id_ = 0;
    std::deque<Entry> waiting_;
    std::optional<Entry> running_;
    base::Json current_;             // the last event about the running one
    std::deque<base::Json> recent_;  // the last events of those that ended, newest first
    std::optional<base::Thread> worker_;
};

}  // namespace video_export
