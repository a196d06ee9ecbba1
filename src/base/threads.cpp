#include "base/threads.h"

#include <pthread.h>

#include <algorithm>
#include <exception>
#include <system_error>
#include <vector>

#include "base/log.h"
#include "base/text.h"

namespace base {

namespace {

// Its line is in the log already when it is thrown.
struct PanicError : std::exception {
    explicit PanicError(std::string text) : text_(std::move(text)) {}
    const char* what() const noexcept override { return text_.c_str(); }
    std::string text_;
};

}  // namespace

void panic(std::string_view message, std::source_location place) {
    std::string text =
        fmt::format("panicked at {}:{}:{}:\n{}", place.file_name(), place.line(), place.column(), message);
    log_text(LogLevel::panic, text);
    throw PanicError(std::move(text));
}

bool run_guarded(std::string_view name, const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const PanicError&) {
    } catch (const std::exception& error) {
        log_text(LogLevel::panic, fmt::format("panicked at {}:\n{}", name, error.what()));
    } catch (...) {  // also the way glibc ends a cancelled thread, which we never do
        log_text(LogLevel::panic, fmt::format("panicked at {}", name));
    }
    return false;
}

void CancelFlag::set() const {
    std::lock_guard lock(state_->mutex);
    state_->set = true;
    state_->changed.notify_all();
}

bool CancelFlag::wait_for(std::chrono::milliseconds time) const {
    std::unique_lock lock(state_->mutex);
    return state_->changed.wait_for(lock, time, [&] { return is_set(); });
}

Thread& Thread::operator=(Thread&& other) noexcept {
    stop();
    join();
    thread_ = std::move(other.thread_);
    std::swap(stop_, other.stop_);
    return *this;
}

Thread::~Thread() {
    stop();
    join();
}

void Thread::stop() {
    if (thread_.joinable()) stop_.set();
}

void Thread::join() {
    if (thread_.get_id() == std::this_thread::get_id()) detach();
    if (thread_.joinable()) thread_.join();
}

void Thread::detach() {
    if (thread_.joinable()) thread_.detach();
}

Result<Thread> spawn(std::string_view name, std::function<void(const CancelFlag&)> work) {
    std::string short_name(first_bytes(name, 15));
    Thread thread;
    try {
        thread.thread_ = std::thread([short_name, work = std::move(work), stop = thread.stop_] {
            pthread_setname_np(pthread_self(), short_name.c_str());
            run_guarded(short_name, [&] { work(stop); });
        });
    } catch (const std::system_error& error) {
        return fail_text(error.what());
    }
    return thread;
}

Result<Thread> spawn(std::string_view name, std::function<void()> work) {
    return spawn(name, [work = std::move(work)](const CancelFlag&) { work(); });
}

Result<> spawn_detached(std::string_view name, std::function<void()> work) {
    auto thread = spawn(name, std::move(work));
    if (!thread) return pass(thread);
    thread->detach();
    return {};
}

SerialQueue::SerialQueue(std::string name) : name_(std::move(name)) {}

SerialQueue::~SerialQueue() {
    waiting_.close();
}

void SerialQueue::post(std::function<void()> work) {
    waiting_.send(std::move(work));
    std::lock_guard lock(starting_);
    if (thread_) return;
    auto thread = spawn(name_, [this] {
        while (auto next = waiting_.receive()) run_guarded(name_, *next);
    });
    if (thread) thread_ = std::move(*thread);
}

namespace {

// Threads come with the work and go after some idle time.
class Pool {
public:
    void post(std::function<void()> work) {
        std::lock_guard lock(mutex_);
        waiting_.send(std::move(work));
        if (--spare_ < 0 && spawn_detached("kv-pool", [this] { work_off(); })) ++spare_;
    }

private:
    void work_off() {
        for (;;) {
            auto work = waiting_.receive_for(std::chrono::seconds(10));
            if (work) run_guarded("kv-pool", std::exchange(*work, nullptr));
            std::lock_guard lock(mutex_);
            if (work) {
                ++spare_;
            } else if (spare_ > 0) {
                --spare_;
                return;
            }
        }
    }

    Channel<std::function<void()>> waiting_;
    std::mutex mutex_;
    int spare_ = 0;  // threads less the work that waits or runs
};

}  // namespace

void run_on_pool(std::function<void()> work) {
    static Pool* pool = new Pool;  // never torn down: work may outlive the main function
    pool->post(std::move(work));
}

void side_by_side(std::string_view name, size_t threads, size_t steps,
                  const std::function<void(size_t)>& work) {
    std::atomic<size_t> next = 0;
    auto work_off = [&] {
        for (size_t step; (step = next++) < steps;) work(step);
    };
    std::vector<Result<Thread>> helpers;  // those that don't start leave more to the others
    while (helpers.size() + 1 < std::min(threads, steps)) helpers.push_back(spawn(name, work_off));
    work_off();
}

void sleep_ms(int64_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace base
