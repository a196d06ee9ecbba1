#include "base/numbers.h"

namespace base {

namespace {

template <class T>
std::string shortest(T value) {
    if (value == 0) return "0";  // also for -0
    char buffer[512];
    auto [end, error] = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed);
    return std::string(buffer, end);
}

}  // namespace

std::string number_text(float value) {
    return shortest(value);
}
std::string number_text(double value) {
    return shortest(value);
}

std::string fixed_text(double value, int decimals) {
    char buffer[512];
    auto [end, error] =
        std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed, decimals);
    if (error != std::errc{}) return "0";
    return std::string(buffer, end);
}

std::optional<double> parse_number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    double value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

}  // namespace base
