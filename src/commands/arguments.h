#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/numbers.h"
#include "base/result.h"
#include "commands/table.h"

// Turns the JSON arguments of a page's call into a handler's parameters.
namespace commands {

std::unexpected<base::Error> wrong_type(const base::Json& value, std::string_view expected);

// How a parameter type is read. A module gives its own types a place here:
//     template <> struct commands::Read<Cursor> { static base::Result<Cursor> from(const base::Json&); };
template <class T>
struct Read;

template <>
struct Read<base::Json> {
    static base::Result<base::Json> from(const base::Json& value) { return value; }
};

template <>
struct Read<std::string> {
    static base::Result<std::string> from(const base::Json& value) {
        if (!value.is_string()) return wrong_type(value, "a string");
        return value.get<std::string>();
    }
};

template <>
struct Read<bool> {
    static base::Result<bool> from(const base::Json& value) {
        if (!value.is_boolean()) return wrong_type(value, "a boolean");
        return value.get<bool>();
    }
};

template <std::floating_point T>
struct Read<T> {
    static base::Result<T> from(const base::Json& value) {
        if (!value.is_number()) return wrong_type(value, "a number");
        return value.get<T>();
    }
};

template <std::integral T>
struct Read<T> {
    static base::Result<T> from(const base::Json& value) {
        bool fits = value.is_number_unsigned()
                        ? std::in_range<T>(value.get<uint64_t>())
                        : value.is_number_integer() && std::in_range<T>(value.get<int64_t>());
        if (!fits) return wrong_type(value, std::is_signed_v<T> ? "an integer" : "a non-negative integer");
        return value.get<T>();
    }
};

template <class T>
struct Read<std::vector<T>> {
    static base::Result<std::vector<T>> from(const base::Json& value) {
        if (!value.is_array()) return wrong_type(value, "a list");
        std::vector<T> items;
        for (const base::Json& item : value) {
            auto read = Read<T>::from(item);
            if (!read) return base::pass(read);
            items.push_back(std::move(*read));
        }
        return items;
    }
};

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

// Takes the arguments in the order of the row's keys; the first one that is missing or wrong ends it.
class ArgumentReader {
public:
    ArgumentReader(const Row& row, const base::Json& arguments) : row_(row), arguments_(arguments) {}

    template <class T>
    T take() {
        std::string_view key = row_.keys[next_++];
        const base::Json* value = find(key);
        if constexpr (is_optional<T>) {
            if (!value || value->is_null()) return std::nullopt;
            return read<typename T::value_type>(key, *value);
        } else {
            if (value) return read<T>(key, *value).value_or(T{});
            fail(key, fmt::format("command {} missing required key {}", row_.name, key));
            return T{};
        }
    }

    const std::optional<std::string>& error() const { return error_; }

private:
    template <class T>
    std::optional<T> read(std::string_view key, const base::Json& value) {
        auto result = Read<T>::from(value);
        if (result) return std::move(*result);
        fail(key, result.error().text);
        return std::nullopt;
    }
    const base::Json* find(std::string_view key) const;
    void fail(std::string_view key, std::string_view reason);

    const Row& row_;
    const base::Json& arguments_;
    size_t next_ = 0;
    std::optional<std::string> error_;
};

}  // namespace commands
