#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "base/file_links.h"
#include "base/launch.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"

namespace base {

using std::chrono::milliseconds;

struct Process::Child {
    pid_t id = -1;
    bool background = false;
    Lifetime lifetime = Lifetime::ours;
    Fd input, output, errors;
    FileLinks links;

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
    std::set<uint64_t> pauses;
    uint64_t last_pause = 0;
    bool closed = false;

    bool paused() const { return !pauses.empty(); }
};

Registry& registry() {
    static auto* instance = new Registry;
    return *instance;
}

// Both ends of one of a child's three streams. Without an end of its own the child shares the program's.
struct Ends {
    Fd ours, childs;
};

Result<Ends> open_for_child(const fs::path& file, int flags) {
    Fd fd(::open(file.c_str(), flags | O_CLOEXEC, 0600));
    if (!fd) return system_failure();
    return Ends{.childs = std::move(fd)};
}

Result<Ends> connect(Stream kind, bool child_reads) {
    if (kind == Stream::inherit) return Ends{};
    if (kind == Stream::null) return open_for_child("/dev/null", O_RDWR);
    int pipe[2];
    if (::pipe2(pipe, O_CLOEXEC) != 0) return system_failure();
    return Ends{.ours = Fd(pipe[child_reads]), .childs = Fd(pipe[!child_reads])};
}

// Waits for a descriptor in steps, so that a cancel is seen.
class Waiter {
public:
    enum class Outcome { ready, timed_out, cancelled };
    explicit Waiter(const Wait& wait) : wait_(wait) {}

    bool is_cancelled() const { return wait_.cancel && wait_.cancel->is_set(); }
    int64_t left() const { return wait_.time.count() - (steady_millis() - start_); }

    Outcome until(int fd, short events) const {
        for (pollfd watched{fd, events, 0}; !is_cancelled();) {
            int step = static_cast<int>(std::clamp<int64_t>(left(), 0, wait_.cancel ? 50 : 60'000));
            if (fd < 0 || ::poll(&watched, 1, step) > 0) return Outcome::ready;
            if (left() <= 0) return Outcome::timed_out;
        }
        return Outcome::cancelled;
    }

private:
    const Wait& wait_;
    int64_t start_ = steady_millis();
};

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
        if (!found) return system_failure(ENOENT);
        program = *found;
    }

    if (options.input_from && options.input_from->output_fd() < 0) return system_failure(EBADF);
    auto input = options.input_from ? Ends{.childs = std::move(options.input_from->child_->output)}
                                    : connect(options.input, true);
    auto output = connect(options.output, false);
    auto errors = options.errors_file.empty()
                      ? connect(options.errors, false)
                      : open_for_child(options.errors_file, O_WRONLY | O_CREAT | O_TRUNC);
    for (auto* ends : {&input, &output, &errors})
        if (!*ends) return pass(*ends);

    auto child = std::make_shared<Child>();
    ProcessOptions shown = options;
    child->links.replace_files(shown.arguments);  // may wait for a disk

    Registry& all = registry();
    std::lock_guard lock(all.mutex);
    if (all.closed && options.lifetime != Lifetime::own) return fail("программа завершает работу");
    auto pid = launch(program, shown, {input->childs.get(), output->childs.get(), errors->childs.get()});
    if (!pid) return pass(pid);
    child->id = *pid;
    child->background = options.background;
    child->lifetime = options.lifetime;
    child->input = std::move(input->ours);
    child->output = std::move(output->ours);
    child->errors = std::move(errors->ours);
    if (child->background && all.paused()) child->signal(SIGSTOP);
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

Result<> Process::write(std::string_view bytes, const Wait& wait) {
    const int fd = input_fd();
    if (!wait.cancel && wait.time == milliseconds::max()) return write_all(fd, bytes);
    const int flags = ::fcntl(fd, F_GETFL);
    ::fcntl(fd, F_SETFL, flags | O_NONBLOCK);
    ScopeGuard restore([&] { ::fcntl(fd, F_SETFL, flags); });
    for (Waiter waiter(wait); !bytes.empty();) {
        auto outcome = waiter.until(fd, POLLOUT);
        if (outcome == Waiter::Outcome::cancelled) return fail_cancelled();
        if (outcome == Waiter::Outcome::timed_out) return system_failure(ETIMEDOUT);
        ssize_t count = ::write(fd, bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR && errno != EAGAIN) return system_failure();
        if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
    }
    return {};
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
    if (!(child_->background && registry().paused())) child_->signal(SIGCONT);
}

bool LineReader::take_block() {
    size_t end = std::min(block_.find('\n', taken_), block_.size());
    line_.append(block_, taken_, std::min(end - taken_, longest_ - line_.size()));
    bool whole = end < block_.size();
    taken_ = end + whole;
    if (whole && line_.ends_with('\r')) line_.pop_back();
    return whole;
}

LineReader::Line LineReader::next(const Wait& wait) {
    using enum Line::Kind;
    Waiter waiter(wait);
    if (waiter.is_cancelled()) return {cancelled};
    for (bool first = true; !take_block(); first = false) {
        if (!first && waiter.left() < 0) return {timed_out};
        auto outcome = waiter.until(fd_, POLLIN);
        if (outcome == Waiter::Outcome::cancelled) return {cancelled};
        if (outcome == Waiter::Outcome::timed_out) return {timed_out};
        block_.resize(16 << 10);
        ssize_t count = ::read(fd_, block_.data(), block_.size());
        bool ended = count == 0 || (count < 0 && errno != EINTR && errno != EAGAIN);
        block_.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
        taken_ = 0;
        if (ended && line_.empty()) return {end};
        if (ended) break;
    }
    return {text, std::exchange(line_, {})};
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

    // Handles what is ready; false when nothing was for so long.
    bool turn(int milliseconds) {
        pollfd watched[3] = {{output_open ? child.output_fd() : -1, POLLIN, 0},
                             {errors_open ? child.errors_fd() : -1, POLLIN, 0},
                             {child.input_fd(), POLLOUT, 0}};
        int ready = ::poll(watched, 3, milliseconds);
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
        else if (!talk.turn(100))  // a grandchild may keep the pipes open for ever
            status = process->wait_for(milliseconds(0));
        if (status && talk.goes_on()) talk.turn(0);  // its last words may have come after that look
        if (status) continue;
        if (limits.cancel && limits.cancel->is_set()) return fail_cancelled();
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

// Stops the background children or lets them go on, as the pauses say; answers how many there are.
size_t apply_pauses() {
    size_t count = 0;
    for_each_child([&](Process::Child& child) {
        if (!child.background || child.reap_if_ended()) return;
        if (registry().paused())
            child.signal(SIGSTOP);
        else if (!child.held)
            child.signal(SIGCONT);
        ++count;
    });
    return count;
}

}  // namespace

void kill_all_children() {
    std::lock_guard lock(registry().mutex);
    registry().closed = true;
    for_each_child([](Process::Child& child) {
        if (child.lifetime == Lifetime::ours || child.lifetime == Lifetime::asked_to_end)
            child.signal(SIGKILL);
    });
}

BackgroundPause::BackgroundPause() {
    Registry& all = registry();
    std::lock_guard lock(all.mutex);
    all.pauses.insert(id_ = ++all.last_pause);
    stopped_any_ = apply_pauses() > 0;
    if (stopped_any_ && all.pauses.size() == 1) log_info("сжатие на паузе: считаем то, что важнее");
}

BackgroundPause::~BackgroundPause() {
    Registry& all = registry();
    std::lock_guard lock(all.mutex);
    if (all.pauses.erase(id_) && !all.paused() && apply_pauses() > 0) log_info("сжатие продолжено");
}

bool background_paused() {
    std::lock_guard lock(registry().mutex);
    return registry().paused();
}

bool end_background_pauses() {
    std::lock_guard lock(registry().mutex);
    bool was_paused = !std::exchange(registry().pauses, {}).empty();
    return was_paused && apply_pauses() > 0;
}

size_t running_children() {
    std::lock_guard lock(registry().mutex);
    size_t count = 0;
    for_each_child([&](Process::Child& child) { count += !child.reap_if_ended(); });
    return count;
}

}  // namespace base
