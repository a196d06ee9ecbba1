#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>

#include "base/text.h"
#include "base/time.h"

extern char** environ;

namespace base {

using std::chrono::milliseconds;

struct Process::Child {
    pid_t id = -1;
    bool background = false;
    bool dies_with_us = true;
    Fd input, output, errors;

    bool held = false;  // paused through its own handle; under the registry's lock
    std::mutex mutex;   // over the status
    std::optional<ExitStatus> status;

    // The id stays ours until the child is reaped, which happens under the same lock.
    void signal(int number) {
        std::lock_guard lock(mutex);
        if (!status && id > 1) ::kill(-id, number);
    }

    std::optional<ExitStatus> reap_if_ended() {
        std::lock_guard lock(mutex);
        if (status) return status;
        int raw = 0;
        pid_t ended = ::waitpid(id, &raw, WNOHANG);
        if (ended == 0 || (ended < 0 && errno == EINTR)) return std::nullopt;
        ExitStatus result;
        if (ended > 0 && WIFSIGNALED(raw)) result.signal = WTERMSIG(raw);
        if (ended > 0 && WIFEXITED(raw)) result.code = WEXITSTATUS(raw);
        status = result;
        return status;
    }
};

namespace {

// Every child that runs; one lock over starting and pausing, so that none slips through.
struct Registry {
    std::mutex mutex;
    std::vector<std::weak_ptr<Process::Child>> children;
    bool paused = false;
    bool closed = false;
};

Registry& registry() {
    static auto* instance = new Registry;
    return *instance;
}

struct Pipe {
    Fd read, write;
};

Result<Pipe> make_pipe() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return fail_text(system_error_text(errno));
    return Pipe{Fd(ends[0]), Fd(ends[1])};
}

std::vector<std::string> environment_with(const std::vector<std::pair<std::string, std::string>>& variables) {
    std::map<std::string, std::string> merged;
    for (char** entry = environ; *entry; ++entry) {
        std::string_view text = *entry;
        size_t equals = text.find('=');
        if (equals != std::string_view::npos)
            merged[std::string(text.substr(0, equals))] = text.substr(equals + 1);
    }
    for (const auto& [name, value] : variables) merged[name] = value;
    std::vector<std::string> out;
    for (const auto& [name, value] : merged) out.push_back(name + "=" + value);
    return out;
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> out;
    for (auto& text : texts) out.push_back(text.data());
    out.push_back(nullptr);
    return out;
}

// What happens in the child before its program begins.
struct SpawnActions {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    SpawnActions() {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
        sigset_t ignored_by_us, none;
        sigemptyset(&none);
        sigemptyset(&ignored_by_us);
        sigaddset(&ignored_by_us, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &ignored_by_us);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setpgroup(&attributes, 0);  // signals reach what the child starts itself, too
        posix_spawnattr_setflags(&attributes,
                                 POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);
    }
    ~SpawnActions() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
};

void connect_stream(SpawnActions& actions, Stream kind, int child_end, int target) {
    if (kind == Stream::pipe) posix_spawn_file_actions_adddup2(&actions.files, child_end, target);
    if (kind == Stream::null)
        posix_spawn_file_actions_addopen(&actions.files, target, "/dev/null",
                                         target == 0 ? O_RDONLY : O_WRONLY, 0);
}

// A child inherits the niceness of the thread that starts it, and a thread can't take its own back:
// so a nicer child is started by a thread that ends right after.
int spawn_with_niceness(int niceness, const std::function<int()>& start) {
    if (niceness == 0) return start();
    int result = EAGAIN;
    auto thread = spawn("kv-spawn", [&] {
        ::setpriority(PRIO_PROCESS, static_cast<id_t>(::syscall(SYS_gettid)), niceness);
        result = start();
    });
    if (thread) thread->join();
    return result;
}

}  // namespace

std::string ExitStatus::text() const {
    if (signal == 0) return fmt::format("exit status: {}", code);
    const char* name = sigabbrev_np(signal);
    return name ? fmt::format("signal: {} (SIG{})", signal, name) : fmt::format("signal: {}", signal);
}

Result<Process> Process::start(const ProcessOptions& options) {
    // Writing to a child that has ended is an error then, not our end.
    static const auto before = ::signal(SIGPIPE, SIG_IGN);
    (void)before;
    fs::path program = options.program;
    if (!program.has_parent_path()) {
        auto found = find_program(program.native());
        if (!found) return fail_text(system_error_text(ENOENT));
        program = *found;
    }

    auto child = std::make_shared<Child>();
    child->background = options.background;
    child->dies_with_us = options.dies_with_us;
    Pipe input, output, errors;
    for (auto [kind, pipe] :
         {std::pair{options.input, &input}, {options.output, &output}, {options.errors, &errors}}) {
        if (kind != Stream::pipe) continue;
        auto made = make_pipe();
        if (!made) return pass(made);
        *pipe = std::move(*made);
    }

    SpawnActions actions;
    connect_stream(actions, options.input, input.read.get(), 0);
    connect_stream(actions, options.output, output.write.get(), 1);
    connect_stream(actions, options.errors, errors.write.get(), 2);
    if (!options.folder.empty()) posix_spawn_file_actions_addchdir_np(&actions.files, options.folder.c_str());
    posix_spawn_file_actions_addclosefrom_np(&actions.files, 3);

    std::vector<std::string> arguments{program.native()};
    arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
    std::vector<std::string> variables = environment_with(options.variables);
    auto argument_list = pointers(arguments), variable_list = pointers(variables);

    Registry& all = registry();
    std::lock_guard lock(all.mutex);
    if (all.closed && options.dies_with_us) return fail("программа завершает работу");
    int problem = spawn_with_niceness(options.niceness, [&] {
        return ::posix_spawn(&child->id, program.c_str(), &actions.files, &actions.attributes,
                             argument_list.data(), variable_list.data());
    });
    if (problem != 0) return fail_text(system_error_text(problem));
    if (child->background && all.paused) child->signal(SIGSTOP);
    child->input = std::move(input.write);
    child->output = std::move(output.read);
    child->errors = std::move(errors.read);
    std::erase_if(all.children, [](const auto& known) { return known.expired(); });
    all.children.push_back(child);
    return Process(std::move(child));
}

Process::Process(std::shared_ptr<Child> child) : child_(std::move(child)) {}
Process::Process(Process&&) noexcept = default;

Process& Process::operator=(Process&& other) noexcept {
    std::swap(child_, other.child_);
    return *this;
}

Process::~Process() {
    if (!child_ || child_->reap_if_ended()) return;
    child_->signal(SIGKILL);
    wait();
}

int Process::id() const {
    return child_->id;
}
int Process::input_fd() const {
    return child_->input.get();
}
int Process::output_fd() const {
    return child_->output.get();
}
int Process::errors_fd() const {
    return child_->errors.get();
}
void Process::close_input() {
    child_->input.reset();
}

Result<> Process::write(std::string_view bytes) {
    return write_all(child_->input.get(), bytes);
}

ExitStatus Process::wait() {
    for (;;) {
        siginfo_t info{};
        ::waitid(P_PID, static_cast<id_t>(child_->id), &info, WEXITED | WNOWAIT);  // waits without the lock
        if (auto status = child_->reap_if_ended()) return *status;
    }
}

std::optional<ExitStatus> Process::wait_for(milliseconds time) {
    int64_t end = steady_millis() + time.count();
    for (int64_t pause = 1;; pause = std::min<int64_t>(pause * 2, 20)) {
        if (auto status = child_->reap_if_ended()) return status;
        int64_t left = end - steady_millis();
        if (left <= 0) return std::nullopt;
        sleep_ms(std::min(pause, left));
    }
}

void Process::terminate() {
    child_->signal(SIGTERM);
    child_->signal(SIGCONT);
}

void Process::kill() {
    child_->signal(SIGKILL);
}

void Process::pause() {
    std::lock_guard lock(registry().mutex);
    child_->held = true;
    child_->signal(SIGSTOP);
}

void Process::resume() {
    std::lock_guard lock(registry().mutex);
    child_->held = false;
    if (!(child_->background && registry().paused)) child_->signal(SIGCONT);
}

void Process::leave() {
    // The thread owns the handle from here on and reaps the child when it ends.
    auto handle = std::make_shared<Process>(std::move(*this));
    (void)spawn("kv-reap", [handle] { handle->wait(); });
}

namespace {

// What goes to a child and what it says meanwhile.
struct Talk {
    Process& child;
    std::string_view input;
    const RunLimits& limits;
    std::string output{}, errors{};
    bool output_open = true, errors_open = true;
    std::vector<char> block = std::vector<char>(64 << 10);

    bool goes_on() const { return output_open || errors_open; }

    // Handles what is ready; false when nothing was for 100 ms.
    bool turn() {
        pollfd watched[3] = {{output_open ? child.output_fd() : -1, POLLIN, 0},
                             {errors_open ? child.errors_fd() : -1, POLLIN, 0},
                             {child.input_fd(), POLLOUT, 0}};
        int ready = ::poll(watched, 3, 100);
        if (ready <= 0) return ready < 0;
        if (watched[0].revents) take_output(read_some(child.output_fd(), output_open));
        if (watched[1].revents) take_errors(read_some(child.errors_fd(), errors_open));
        if (watched[2].revents) send_input();
        return true;
    }

    std::string_view read_some(int fd, bool& open) {
        ssize_t count = ::read(fd, block.data(), block.size());
        if (count > 0) return {block.data(), static_cast<size_t>(count)};
        if (count == 0 || errno != EINTR) open = false;
        return {};
    }
    void take_output(std::string_view piece) {
        if (limits.on_output)
            limits.on_output(piece);
        else
            output += piece;
    }
    void take_errors(std::string_view piece) {  // only their end is wanted
        errors += piece;
        if (errors.size() > limits.errors * 8 + 4096) errors.erase(0, errors.size() - limits.errors * 4);
    }
    void send_input() {
        ssize_t count = ::write(child.input_fd(), input.data(), std::min<size_t>(input.size(), 64 << 10));
        if (count > 0) input.remove_prefix(static_cast<size_t>(count));
        if (input.empty() || (count < 0 && errno != EINTR && errno != EAGAIN)) child.close_input();
    }
};

}  // namespace

Result<ProcessResult> run_process(ProcessOptions options, std::string_view input, const RunLimits& limits) {
    options.input = input.empty() ? Stream::null : Stream::pipe;
    options.output = options.errors = Stream::pipe;
    auto process = Process::start(options);
    if (!process) return pass(process);
    if (process->input_fd() >= 0) ::fcntl(process->input_fd(), F_SETFL, O_NONBLOCK);

    Talk talk{*process, input, limits};
    ProcessResult result;
    int64_t start = steady_millis();
    std::optional<ExitStatus> status;
    while (!status) {
        if (!talk.goes_on())
            status = process->wait_for(milliseconds(100));
        else if (!talk.turn())  // a grandchild may keep the pipes open for ever
            status = process->wait_for(milliseconds(0));
        if (status) continue;
        if (limits.cancel && limits.cancel->load()) return fail_cancelled();
        if (talk.output.size() > limits.output)
            return fail("программа {} вывела слишком много", file_name(options.program));
        if (steady_millis() - start < limits.time.count()) continue;
        result.timed_out = true;
        process->kill();
        status = process->wait();
    }
    result.status = *status;
    result.output = std::move(talk.output);
    std::string errors = repair_utf8(talk.errors);
    result.errors = last_chars(errors, limits.errors);
    return result;
}

namespace {

template <class F>
void for_each_child(F work) {
    for (const auto& known : registry().children)
        if (auto child = known.lock()) work(*child);
}

}  // namespace

void kill_all_children() {
    std::lock_guard lock(registry().mutex);
    registry().closed = true;
    for_each_child([](Process::Child& child) {
        if (child.dies_with_us) child.signal(SIGKILL);
    });
}

namespace {

size_t hold_background_children(bool paused) {
    std::lock_guard lock(registry().mutex);
    registry().paused = paused;
    size_t count = 0;
    for_each_child([&](Process::Child& child) {
        if (!child.background || child.reap_if_ended()) return;
        if (paused)
            child.signal(SIGSTOP);
        else if (!child.held)
            child.signal(SIGCONT);
        ++count;
    });
    return count;
}

}  // namespace

size_t pause_background_children() {
    return hold_background_children(true);
}
size_t resume_background_children() {
    return hold_background_children(false);
}

size_t running_children() {
    std::lock_guard lock(registry().mutex);
    size_t count = 0;
    for_each_child([&](Process::Child& child) { count += !child.reap_if_ended(); });
    return count;
}

}  // namespace base
