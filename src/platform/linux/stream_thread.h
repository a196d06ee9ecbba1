#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <string_view>

#include "base/threads.h"

namespace platform::native {

// The thread of a stream of sound or pictures. As the last member it ends before what it works with.
class StreamThread {
public:
    ~StreamThread() {
        stop_ = true;
        thread_.join();
    }
    bool is_stopping() const { return stop_; }

    // Comes back when run has told how the opening went.
    using Opened = std::function<void(base::Result<>)>;
    base::Result<> start(std::string_view name, std::function<void(const Opened&)> run) {
        auto told = std::make_shared<std::promise<base::Result<>>>();
        auto answer = told->get_future();
        auto thread = base::spawn(name, [run = std::move(run), told = std::move(told)] {
            run([&](base::Result<> result) { told->set_value(std::move(result)); });
        });
        if (!thread) return base::pass(thread);
        thread_ = std::move(*thread);
        return answer.get();
    }

private:
    std::atomic<bool> stop_ = false;
    base::Thread thread_;
};

}  // namespace platform::native
