#pragma once

#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

// Numbers in texts, whatever the locale says.
namespace base {

// Shortest text that reads back the same: 0.1235f gives "0.1235", 3.0 gives "3".
std::string number_text(float value);
std::string number_text(double value);
std::string fixed_text(double value, int decimals);  // "3.50"

// The whole text must be the number.
std::optional<double> parse_number(std::string_view text);

template <std::integral T>
std::optional<T> parse_int(std::string_view text, int radix = 10) {
    T value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// Float to integer without undefined behaviour: cut off, held in range, NaN gives 0.
template <std::integral T, std::floating_point F>
T saturate(F value) {
    if (std::isnan(value)) return 0;
    if (value <= static_cast<F>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    if (value >= static_cast<F>(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    return static_cast<T>(value);
}

}  // namespace base
