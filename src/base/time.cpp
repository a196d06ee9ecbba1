#include "base/time.h"

#include <algorithm>
#include <chrono>

#include "base/numbers.h"
#include "base/text.h"

namespace base {

int64_t unix_seconds() {
    return std::max<int64_t>(unix_millis(), 0) / 1000;
}

int64_t unix_millis() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

int64_t steady_millis() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

const Clock& steady_clock() {
    struct Steady : Clock {
        int64_t millis() const override { return steady_millis(); }
    };
    static const auto* clock = new Steady;
    return *clock;
}

std::tm local_time(int64_t unix_seconds) {
    ::tzset();  // who travels changes the zone under a program that runs for weeks
    std::tm time{};
    auto seconds = static_cast<time_t>(unix_seconds);
    localtime_r(&seconds, &time);
    return time;
}

std::tm utc_time(int64_t unix_seconds) {
    std::tm time{};
    auto seconds = static_cast<time_t>(unix_seconds);
    gmtime_r(&seconds, &time);
    return time;
}

std::string format_time(const std::tm& time, const char* pattern) {
    char buffer[256];
    return std::string(buffer, std::strftime(buffer, sizeof buffer, pattern, &time));
}

std::string clock_text(float seconds) {
    const auto whole = saturate<int64_t>(std::max(0.0f, seconds));
    if (whole < 3600) return fmt::format("{:02}:{:02}", whole / 60, whole % 60);
    return fmt::format("{:02}:{:02}:{:02}", whole / 3600, whole / 60 % 60, whole % 60);
}

}  // namespace base
