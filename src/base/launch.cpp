#include "base/launch.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <map>

extern char** environ;

namespace base {

namespace {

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

// All that the child needs, made beforehand: until its program begins it borrows our memory.
struct Plan {
    const ProcessOptions& options;
    char** arguments;
    char** variables;
    std::array<int, 3> streams;
    int report;  // takes the error number when the program doesn't begin
    pid_t parent = ::getpid();
};

[[noreturn]] void give_up(int report) {
    int problem = errno;
    [[maybe_unused]] ssize_t written = ::write(report, &problem, sizeof problem);
    ::_exit(127);
}

// Our handlers must not run in the child, and it doesn't ignore a closed pipe as we do, nor SIGINT as what a
// shell starts in the background. Who ends the session may signal everybody in it: work that broke off by
// that would count as failed, and the next start wouldn't go on with it.
void reset_signals(Lifetime lifetime) {
    for (int number = 1; number < NSIG; ++number) {
        struct sigaction action {};
        if (::sigaction(number, nullptr, &action) != 0) continue;
        if (action.sa_handler != SIG_IGN || number == SIGPIPE || number == SIGINT) ::signal(number, SIG_DFL);
    }
    sigset_t blocked;
    sigemptyset(&blocked);
    if (lifetime != Lifetime::own)
        for (int number : {SIGTERM, SIGHUP}) sigaddset(&blocked, number);
    ::sigprocmask(SIG_SETMASK, &blocked, nullptr);
}

// In the child: system calls only.
[[noreturn]] void begin_program(const Plan& plan) {
    constexpr int kReport = 3;
    const ProcessOptions& options = plan.options;
    if (options.lifetime == Lifetime::ours || options.lifetime == Lifetime::asked_to_end) {
        ::prctl(PR_SET_PDEATHSIG, options.lifetime == Lifetime::ours ? SIGKILL : SIGINT);
        if (::getppid() != plan.parent) ::_exit(127);
    }
    ::setpgid(0, 0);
    if (options.niceness != 0) ::setpriority(PRIO_PROCESS, 0, options.niceness);
    for (int target = 0; target < 3; ++target)
        if (plan.streams[target] >= 0 && ::dup2(plan.streams[target], target) < 0) give_up(plan.report);
    if (plan.report != kReport && ::dup3(plan.report, kReport, O_CLOEXEC) < 0) give_up(plan.report);
    ::closefrom(kReport + 1);
    if (!options.folder.empty() && ::chdir(options.folder.c_str()) != 0) give_up(kReport);
    reset_signals(options.lifetime);
    ::execve(plan.arguments[0], plan.arguments, plan.variables);
    give_up(kReport);
}

// The pid, or the negative error number. posix_spawn can't bind a child's life to ours.
int fork_child(const Plan& plan) {
    sigset_t all;
    sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, nullptr);
    pid_t pid = ::vfork();
    if (pid == 0) begin_program(plan);
    return pid > 0 ? pid : -errno;
}

// The kernel kills a bound child when the thread that made it ends: so one thread that never ends makes all.
int fork_on_lasting_thread(const Plan& plan) {
    static auto* lasting = new SerialQueue("kv-launch");
    Channel<int> answer;
    lasting->post([&] { answer.send(fork_child(plan)); });
    return *answer.receive();
}

}  // namespace

Result<int> launch(const fs::path& program, const ProcessOptions& options, std::array<int, 3> streams) {
    std::vector<std::string> arguments{program.native()};
    arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
    std::vector<std::string> variables = environment_with(options.variables);
    auto argument_list = pointers(arguments), variable_list = pointers(variables);

    int pipe[2];
    if (::pipe2(pipe, O_CLOEXEC) != 0) return system_failure();
    Fd heard(pipe[0]), report(pipe[1]);
    int pid =
        fork_on_lasting_thread({options, argument_list.data(), variable_list.data(), streams, report.get()});
    if (pid < 0) return system_failure(-pid);
    report.reset();

    int problem = 0;
    while (::read(heard.get(), &problem, sizeof problem) < 0 && errno == EINTR) continue;
    if (problem == 0) return pid;
    ::waitpid(pid, nullptr, 0);
    return system_failure(problem);
}

}  // namespace base
