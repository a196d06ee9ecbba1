#pragma once

#include <atomic>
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

struct ProcessOptions {
    std::filesystem::path program;  // never through a shell; a bare name is looked up by find_program
    std::vector<std::string> arguments;
    std::filesystem::path folder;                                // empty: this process's
    std::vector<std::pair<std::string, std::string>> variables;  // added to the environment
    Stream input = Stream::null;
    Stream output = Stream::null;
    Stream errors = Stream::null;
    int niceness = 0;
    bool background = false;   // paused and resumed together with the other background children
    bool dies_with_us = true;  // in the registry that kills all children at exit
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
    Result<> write(std::string_view bytes);  // blocks; a closed pipe is an error, never a signal
    void close_input();

    ExitStatus wait();
    std::optional<ExitStatus> wait_for(std::chrono::milliseconds time);
    void terminate();  // SIGTERM
    void kill();       // SIGKILL, also when paused
    void pause();
    void resume();
    void leave();  // lets it run on its own; it is still reaped

    struct Child;  // its state, shared with the registry

private:
    explicit Process(std::shared_ptr<Child> child);
    std::shared_ptr<Child> child_;
};

struct RunLimits {
    std::chrono::milliseconds time = std::chrono::milliseconds::max();
    size_t output = 8 << 20;                    // more output than this ends the child with an error
    size_t errors = 2000;                       // characters of the end of standard error that are kept
    const std::atomic<bool>* cancel = nullptr;  // looked at every 100 ms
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
// One that starts while they are paused starts paused. Both answer how many there are.
size_t pause_background_children();
size_t resume_background_children();
size_t running_children();

}  // namespace base
