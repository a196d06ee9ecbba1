#pragma once

#include <fmt/format.h>

#include <functional>
#include <string>
#include <string_view>

// The ground floor's door to the log: whoever owns the log file installs itself as the sink.
// Before that lines are dropped, so that nothing leaves a trace before start-up decided about the first run.
namespace base {

enum class LogLevel { info, warn, error, panic };

void set_log_sink(std::function<void(LogLevel, std::string_view)> sink);
void log_text(LogLevel level, std::string_view message);

template <class... Args>
void log_info(fmt::format_string<Args...> format, Args&&... args) {
    log_text(LogLevel::info, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void log_warn(fmt::format_string<Args...> format, Args&&... args) {
    log_text(LogLevel::warn, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void log_error(fmt::format_string<Args...> format, Args&&... args) {
    log_text(LogLevel::error, fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace base
