#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "base/channel.h"
#include "base/result.h"

namespace base {

// Runs its closure at the end of the scope, whatever ends it.
template <class F>
class ScopeGuard {
public:
    explicit ScopeGuard(F work) : work_(std::move(work)) {}
    ~ScopeGuard() {
        if (armed_) work_();
    }
    ScopeGuard(const ScopeGuard&) = delete;
    void dismiss() { armed_ = false; }

private:
    F work_;
    bool armed_ = true;
};

// Shared between the one who may cancel and the one who works. Copies are the same flag.
class CancelFlag {
public:
    void set() const;
    bool is_set() const { return state_->set; }
    bool wait_for(std::chrono::milliseconds time) const;  // sleeps; true, and at once, when it is set

private:
    struct State {
        std::atomic<bool> set = false;
        std::mutex mutex;
        std::condition_variable changed;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

// A programming error: a PANIC line with the place, then an exception that the thread's top catches.
[[noreturn]] void panic(std::string_view message,
                        std::source_location place = std::source_location::current());

// Runs work and turns whatever it throws into a PANIC line; true when it ended normally.
bool run_guarded(std::string_view name, const std::function<void()>& work);

// The one way to start a thread. The name is cut to 15 bytes. A thread that can't start is an error;
// one that dies writes a PANIC line and never takes the process down.
class Thread {
public:
    Thread() = default;
    Thread(Thread&&) = default;
    Thread& operator=(Thread&&) noexcept;  // ends the thread that it held
    ~Thread();                             // stops and joins

    void stop();  // sets the flag that the work was given
    void join();  // on the thread itself, which can't wait for its own end: detaches
    void detach();

private:
    friend Result<Thread> spawn(std::string_view name, std::function<void(const CancelFlag&)> work);
    std::thread thread_;
    CancelFlag stop_;
};
Result<Thread> spawn(std::string_view name, std::function<void(const CancelFlag& stop)> work);
Result<Thread> spawn(std::string_view name, std::function<void()> work);
// For work that ends by itself and whose data lives as long as the program.
Result<> spawn_detached(std::string_view name, std::function<void()> work);

// A result that is made on a thread of its own and may never be collected.
template <class T>
class Worker {
public:
    static Result<Worker> start(std::string_view name, std::function<T()> work) {
        Worker worker;
        worker.slot_ = std::make_shared<Slot>();
        auto thread = spawn_detached(name, [slot = worker.slot_, work = std::move(work)] {
            ScopeGuard end([&] {
                std::lock_guard lock(slot->mutex);
                slot->ended = true;
                slot->changed.notify_all();
            });
            T value = work();
            std::lock_guard lock(slot->mutex);
            slot->value = std::move(value);
        });
        if (!thread) return pass(thread);
        return worker;
    }
    bool ended() const {
        std::lock_guard lock(slot_->mutex);
        return slot_->ended;
    }
    bool wait_for(std::chrono::milliseconds time) const {
        std::unique_lock lock(slot_->mutex);
        return slot_->changed.wait_for(lock, time, [&] { return slot_->ended; });
    }
    // Waits for the end; nothing when the work died.
    std::optional<T> take() {
        std::unique_lock lock(slot_->mutex);
        slot_->changed.wait(lock, [&] { return slot_->ended; });
        return std::move(slot_->value);
    }

private:
    struct Slot {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<T> value;
        bool ended = false;
    };
    std::shared_ptr<Slot> slot_;
};

// Works off closures in their order on one thread of its own (commands that must not overlap).
class SerialQueue {
public:
    explicit SerialQueue(std::string name);
    ~SerialQueue();  // waits until what is queued has run
    void post(std::function<void()> work);

private:
    const std::string name_;
    Channel<std::function<void()>> waiting_;
    std::mutex starting_;
    std::optional<Thread> thread_;  // starts with the first work
};

// The shared pool for blocking work: grows with the need, idle threads end after a while.
void run_on_pool(std::function<void()> work);

// Does steps 0, 1, 2 … on at most so many threads, the caller's among them. Returns when all are done.
void side_by_side(std::string_view name, size_t threads, size_t steps,
                  const std::function<void(size_t)>& work);

void sleep_ms(int64_t milliseconds);

}  // namespace base
