#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace base {

int64_t unix_seconds();
int64_t unix_millis();
int64_t steady_millis();  // doesn't run while the machine sleeps

// What rules about time read, so that a test can move it.
class Clock {
public:
    virtual ~Clock() = default;
    virtual int64_t millis() const = 0;
};
const Clock& steady_clock();  // gives steady_millis

std::tm local_time(int64_t unix_seconds);
std::tm utc_time(int64_t unix_seconds);
std::string format_time(const std::tm& time, const char* pattern);  // numbers only, no names of months
std::string clock_text(float seconds);                              // "01:05", from an hour on "01:00:05"

}  // namespace base
