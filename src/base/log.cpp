#include "base/log.h"

#include <memory>
#include <mutex>

namespace base {

namespace {
using Sink = std::function<void(LogLevel, std::string_view)>;
std::mutex sink_mutex;
std::shared_ptr<Sink> sink;
}  // namespace

void set_log_sink(Sink new_sink) {
    std::lock_guard lock(sink_mutex);
    sink = new_sink ? std::make_shared<Sink>(std::move(new_sink)) : nullptr;
}

void log_text(LogLevel level, std::string_view message) {
    std::shared_ptr<Sink> current;
    {
        std::lock_guard lock(sink_mutex);
        current = sink;
    }
    if (current) (*current)(level, message);
}

}  // namespace base
