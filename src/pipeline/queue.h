#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/threads.h"
#include "base/time.h"

namespace pipeline {

// What a job of the queue waits for.
enum class Awaits { turn, disk, whole_file };

// While a file waits, the user may choose otherwise for the next one.
struct Chosen {
    std::string language;              // "": the one that is chosen at its turn
    int height = 0;                    // of a smaller copy; 0: likewise
    std::optional<int> speakers = {};  // how many; 0: as many as are found
};

// A media file that waits for its turn.
struct QueuedJob {
    std::string path;  // as it came: the key of every event about it
    // "transcribe", "both", "compress_<height>", "speakers" (a transcript with them, whatever their switch
    // says); nothing: as the stage switches say.
    std::optional<std::string> action;
    std::optional<int64_t> batch;  // common to files that came together
    Chosen chosen{};               // when the user gave it
    std::string may_replace;       // text_mark of the corrected text that he lets go
    int64_t begun = 0;             // how often, the program's earlier runs included
    bool is_kept = true;           // for the next start; the watched folder has a list of its own
    std::string source;            // as the page is told; "" when it knows
    std::string disk;              // where that of the file was mounted; "" when it wasn't there
    bool is_arriving = false;      // given just now, and not looked at yet
    uint64_t number = 0;           // given by the queue, as is this:
    Awaits awaits = Awaits::turn;

    // The watched folder's list doesn't tell how many speakers the user has chosen.
    bool is_listed() const { return is_kept || (action && chosen.speakers); }
};

// The files that wait and the one that is worked on. From any thread; waits for no disk.
class JobQueue {
public:
    // Announces each job before any later event about it can come, and again when it waits for something
    // else.
    explicit JobQueue(std::function<void(const QueuedJob&)> announce) : announce_(std::move(announce)) {}

    // Appends the jobs whose files neither wait nor run, and answers how many. Several get the batch stamp.
    size_t add(std::vector<QueuedJob> jobs, std::optional<int64_t> batch = std::nullopt);
    bool holds(const std::string& path) const;
    // Keeps a file that neither waits nor runs for work outside the queue, as long as this lives. Null: it is
    // taken.
    using Reservation = std::shared_ptr<const base::CancelFlag>;
    Reservation reserve(const std::string& path);
    bool is_working() const;  // something runs and wasn't called off, or can begin
    bool is_busy() const;     // or begins soon, when its file is whole

    // This file's job, or those of this folder, can't begin before the wait has ended, on a thread apart.
    void set_aside(const std::filesystem::path& place, Awaits awaits, const std::function<void()>& wait);

    struct Snapshot {
        std::optional<QueuedJob> running;
        std::vector<QueuedJob> waiting;
    };
    Snapshot snapshot() const;
    std::vector<QueuedJob> unfinished() const;  // the running one first

    // False: none had exactly this path. The end of running or reserved work can't be reported before it is
    // announced.
    bool drop_waiting(const std::string& path);
    bool cancel_running(const std::string& path, const std::function<void()>& announce);

    // Of waiting, running and reserved work. False: there is none on this file.
    bool choose_speakers(const std::string& path, int count);
    std::optional<int> chosen_speakers(const std::string& path) const;

    // For the worker. The next job stays in the queue until it starts; nothing when none came in time.
    std::optional<QueuedJob> wait_for_job(std::chrono::milliseconds limit, const base::Clock& clock);
    QueuedJob wait_for_job();
    // Makes the job the running one; nothing when it isn't in the queue any more.
    std::optional<base::CancelFlag> start(const QueuedJob& job);
    // What is left to do of the running job should the program end now; nothing: its result is saved, with
    // this number of speakers.
    void set_rest(const std::optional<std::string>& action, std::optional<int> speakers);
    Chosen finish();                                      // what the user has chosen for it and it didn't do
    std::optional<QueuedJob> drop(const QueuedJob& job);  // as it is by now; nothing: likewise
    void wait_until(const std::function<bool()>& done);   // asked again after every wake
    void wake();

private:
    struct Running {
        QueuedJob job;
        base::CancelFlag cancel;
    };
    bool holds_locked(const std::string& path) const;
    Awaits awaited_locked(const QueuedJob& job) const;
    void tell_who_waits_locked(const std::filesystem::path& place);
    const QueuedJob* next_locked() const;  // null: none can begin

    const std::function<void(const QueuedJob&)> announce_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<QueuedJob> waiting_;
    std::optional<Running> running_;
    std::vector<Running> reserved_;
    std::map<std::filesystem::path, Awaits> set_aside_;
    uint64_t last_number_ = 0;
};

}  // namespace pipeline
