#pragma once

#include <fmt/format.h>

#include <expected>
#include <string>
#include <utility>

namespace base {

enum class ErrorKind {
    failed,
    cancelled,
    full_disk,
    too_large,
    no_answer,
    busy,
    not_allowed,
    no_tool,
    unreadable,
    no_trash
};

// What went wrong, as the sentence that the user reads.
struct Error {
    std::string text;
    ErrorKind kind = ErrorKind::failed;

    bool cancelled() const { return kind == ErrorKind::cancelled; }
    bool too_large() const { return kind == ErrorKind::too_large; }  // a file, for its disk
    // These pass: worth another try.
    bool full_disk() const { return kind == ErrorKind::full_disk; }
    bool no_answer() const { return kind == ErrorKind::no_answer; }  // of a tool that was asked about a file
    bool busy() const { return kind == ErrorKind::busy; }            // somebody else has it now
    bool not_allowed() const { return kind == ErrorKind::not_allowed; }  // the user has to allow it first
    bool no_tool() const { return kind == ErrorKind::no_tool; }          // the work needs one that is missing
    bool unreadable() const { return kind == ErrorKind::unreadable; }    // and will be next time, too
    bool no_trash() const { return kind == ErrorKind::no_trash; }        // for a file that should go there
};

// For work that threw: the log has the PANIC line.
inline constexpr char kInternalError[] = "Внутренняя ошибка — подробности в журнале";

// A value or an error. Dropping one is a warning; where that is meant, (void) says so.
template <class T = void>
struct [[nodiscard]] Result : std::expected<T, Error> {
    using std::expected<T, Error>::expected;
};

// return base::fail("не удалось прочитать файл: {}", reason);
template <class... Args>
std::unexpected<Error> fail(fmt::format_string<Args...> format, Args&&... args) {
    return std::unexpected(Error{fmt::format(format, std::forward<Args>(args)...)});
}

// For texts that are ready and may hold braces.
inline std::unexpected<Error> fail_text(std::string text) {
    return std::unexpected(Error{std::move(text)});
}

// A longer sentence about the same failure: base::fail_because(cause, "не удалось прочитать: {}",
// cause.text).
template <class... Args>
std::unexpected<Error> fail_because(const Error& cause, fmt::format_string<Args...> format, Args&&... args) {
    return std::unexpected(Error{fmt::format(format, std::forward<Args>(args)...), cause.kind});
}

inline std::unexpected<Error> fail_as(ErrorKind kind, std::string text) {
    return std::unexpected(Error{std::move(text), kind});
}

inline std::unexpected<Error> fail_cancelled(std::string text = "задача отменена") {
    return std::unexpected(Error{std::move(text), ErrorKind::cancelled});
}

// Hands the error of one result on as another's: if (!r) return base::pass(r);
template <class T>
std::unexpected<Error> pass(Result<T>& result) {
    return std::unexpected(std::move(result.error()));
}

}  // namespace base
