#include "base/threads.h"

#include <pthread.h>

#include <deque>
#include <exception>
#include <system_error>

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

Thread& Thread::operator=(Thread&& other) noexcept {
    if (thread_.joinable()) thread_.detach();
    thread_ = std::move(other.thread_);
    return *this;
}

Thread::~Thread() {
    if (thread_.joinable()) thread_.detach();
}

void Thread::join() {
    if (thread_.joinable()) thread_.join();
}

Result<Thread> spawn(std::string_view name, std::function<void()> work) {
    std::string short_name(first_bytes(name, 15));
    Thread thread;
    try {
        thread.thread_ = std::thread([short_name, work = std::move(work)] {
            pthread_setname_np(pthread_self(), short_name.c_str());
            run_guarded(short_name, work);
        });
    } catch (const std::system_error& error) {
        return fail_text(error.what());
    }
    return thread;
}

struct SerialQueue::State {
    std::string name;
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::function<void()>> waiting;
    bool running = false;
    bool ending = false;

    void work_off() {
        for (;;) {
            std::function<void()> work;
            {
                std::unique_lock lock(mutex);
                changed.wait(lock, [&] { return ending || !waiting.empty(); });
                if (waiting.empty()) return;
                work = std::move(waiting.front());
                waiting.pop_front();
            }
            run_guarded(name, work);
        }
    }
};

SerialQueue::SerialQueue(std::string name) : state_(std::make_shared<State>()) {
    state_->name = std::move(name);
}

SerialQueue::~SerialQueue() {
    std::lock_guard lock(state_->mutex);
    state_->ending = true;
    state_->changed.notify_all();
}

void SerialQueue::post(std::function<void()> work) {
    std::lock_guard lock(state_->mutex);
    state_->waiting.push_back(std::move(work));
    if (!state_->running)
        state_->running = spawn(state_->name, [state = state_] { state->work_off(); }).has_value();
    state_->changed.notify_one();
}

namespace {

// Threads come with the work and go after some idle time.
class Pool {
public:
    void post(std::function<void()> work) {
        std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(work));
        if (waiting_.size() > idle_ && spawn("kv-pool", [this] { work_off(); })) return;
        changed_.notify_one();
    }

private:
    void work_off() {
        std::unique_lock lock(mutex_);
        for (;;) {
            if (waiting_.empty()) {
                ++idle_;
                bool woken =
                    changed_.wait_for(lock, std::chrono::seconds(10), [&] { return !waiting_.empty(); });
                --idle_;
                if (!woken) return;
            }
            auto work = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            run_guarded("kv-pool", work);
            work = nullptr;
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> waiting_;
    size_t idle_ = 0;
};

}  // namespace

void run_on_pool(std::function<void()> work) {
    static Pool* pool = new Pool;  // never torn down: work may outlive the main function
    pool->post(std::move(work));
}

void sleep_ms(int64_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace base
