#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/result.h"
#include "base/threads.h"

namespace base {

enum class Stream { null, pipe, inherit };

// What becomes of a child when the program ends, be it by kill -9.
enum class Lifetime {
    ours,              // it is killed
    asked_to_end,      // the same, by a signal that it can hand on to a half of it which does the work
    until_input_ends,  // it sees the end of its input and finishes its file: the converter of a recording
    own,               // it lives on
};

class Process;

struct ProcessOptions {
    std::filesystem::path program;  // never through a shell; a bare name is looked up by find_program
    // Other accounts can read them: the child gets a link without the name in place of "file:/…" (FileLinks).
    std::vector<std::string> arguments;
    std::filesystem::path folder;                                // empty: this process's
    std::vector<std::pair<std::string, std::string>> variables;  // added to the environment
    Stream input = Stream::null;
    Stream output = Stream::null;
    Stream errors = Stream::null;
    Process* input_from = nullptr;      // takes that child's output pipe over, in place of input
    std::filesystem::path errors_file;  // made anew, in place of errors
    int niceness = 0;
    bool background = false;  // stopped while a BackgroundPause exists
    Lifetime lifetime = Lifetime::ours;
};

// How long a call may block.
struct Wait {
    std::chrono::milliseconds time = std::chrono::milliseconds::max();
    const CancelFlag* cancel = nullptr;  // looked at every 50 ms
};

struct ExitStatus {
    int code = -1;   // of a normal end
    int signal = 0;  // or the signal that ended it
    bool ok() const { return signal == 0 && code == 0; }
    std::string text() const;  // "exit status: 1", "signal: 9 (SIGKILL)"
};

// A running child. Signals go through this handle and only while the child isn't reaped, so that they can
// never hit a stranger. The destructor kills and reaps a child that still runs.
class Process {
public:
    static Result<Process> start(const ProcessOptions& options);
    Process(Process&&) noexcept;
    Process& operator=(Process&&) noexcept;
    ~Process();

    int id() const;
    int input_fd() const;  // -1 when not a pipe or closed
    int output_fd() const;
    int errors_fd() const;
    // A closed pipe is an error, never a signal. When the wait ends first, a part may have been written.
    Result<> write(std::string_view bytes, const Wait& wait = {});
    void close_input();

    ExitStatus wait();
    std::optional<ExitStatus> wait_for(std::chrono::milliseconds time);
    void kill();  // SIGKILL, also when paused
    void pause();
    void resume();

    struct Child;  // its state, shared with the registry

private:
    explicit Process(std::shared_ptr<Child> child);
    std::shared_ptr<Child> child_;
};

// Reads what a child prints, line by line. The descriptor stays its owner's.
class LineReader {
public:
    struct Line {
        enum class Kind { text, end, timed_out, cancelled } kind = Kind::end;
        std::string text;  // without its line break
    };

    // Of a longer line only so many bytes are kept.
    LineReader(int fd, size_t longest) : fd_(fd), longest_(longest) {}

    // A cancel goes before lines that are there; the time counts for a line that has no end, too.
    Line next(const Wait& wait = {});

private:
    bool take_block();  // true: line_ is whole

    int fd_;
    size_t longest_;
    std::string block_, line_;
    size_t taken_ = 0;  // of the block
};

struct RunLimits {
    std::chrono::milliseconds time = std::chrono::milliseconds::max();
    size_t output = 8 << 20;             // more output than this ends the child with an error
    size_t errors = 2000;                // characters of the end of standard error that are kept
    const CancelFlag* cancel = nullptr;  // looked at every 100 ms
    std::function<void(std::string_view)> on_output = {};  // gets the pieces instead of the result
};

struct ProcessResult {
    ExitStatus status;
    std::string output;
    std::string errors;  // valid UTF-8
    bool timed_out = false;
};

// Starts, reads both outputs at once, waits. An end with a failure status is a result, not an error.
Result<ProcessResult> run_process(ProcessOptions options, std::string_view input = {},
                                  const RunLimits& limits = {});

// The registry of all children.
void kill_all_children();  // at exit; children started later are refused
size_t running_children();

// Stops the background children for something more important; one that starts meanwhile starts stopped.
// They go on when the last pause ends.
class BackgroundPause {
public:
    BackgroundPause();
    ~BackgroundPause();
    BackgroundPause(const BackgroundPause&) = delete;
    bool stopped_any() const { return stopped_any_; }

private:
    uint64_t id_ = 0;
    bool stopped_any_ = false;
};
bool background_paused();
bool end_background_pauses();  // all at once, before the program ends; true when a child was stopped

}  // namespace base
