#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <iterator>
#include <mutex>
#include <optional>
#include <vector>

namespace base {

// Carries values from any number of threads to any number of others, in their order. What was sent before the
// channel was closed is still received.
template <class T>
class Channel {
public:
    explicit Channel(size_t capacity = SIZE_MAX) : capacity_(capacity) {}

    // Waits for room. False: closed.
    bool send(T value) {
        std::unique_lock lock(mutex_);
        room_.wait(lock, [&] { return closed_ || values_.size() < capacity_; });
        return push(std::move(value));
    }
    // False: full or closed.
    bool try_send(T value) {
        std::lock_guard lock(mutex_);
        return values_.size() < capacity_ && push(std::move(value));
    }

    // Nothing: closed and empty.
    std::optional<T> receive() {
        std::unique_lock lock(mutex_);
        filled_.wait(lock, [&] { return closed_ || !values_.empty(); });
        return pop();
    }
    // Nothing also when the time is up.
    std::optional<T> receive_for(std::chrono::milliseconds time) {
        std::unique_lock lock(mutex_);
        filled_.wait_for(lock, time, [&] { return closed_ || !values_.empty(); });
        return pop();
    }
    std::optional<T> try_receive() {
        std::lock_guard lock(mutex_);
        return pop();
    }
    // All that waits now.
    std::vector<T> drain() {
        std::lock_guard lock(mutex_);
        std::vector<T> all(std::make_move_iterator(values_.begin()), std::make_move_iterator(values_.end()));
        values_.clear();
        room_.notify_all();
        return all;
    }

    void close() {
        std::lock_guard lock(mutex_);
        closed_ = true;
        filled_.notify_all();
        room_.notify_all();
    }
    bool closed() const {
        std::lock_guard lock(mutex_);
        return closed_;
    }
    size_t size() const {
        std::lock_guard lock(mutex_);
        return values_.size();
    }

private:
    bool push(T&& value) {
        if (closed_) return false;
        values_.push_back(std::move(value));
        filled_.notify_one();
        return true;
    }
    std::optional<T> pop() {
        if (values_.empty()) return std::nullopt;
        std::optional<T> value(std::in_place, std::move(values_.front()));
        values_.pop_front();
        room_.notify_one();
        return value;
    }

    const size_t capacity_;
    mutable std::mutex mutex_;
    std::condition_variable filled_, room_;
    std::deque<T> values_;
    bool closed_ = false;
};

}  // namespace base
