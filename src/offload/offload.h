#pragma once

#include <functional>
#include <optional>
#include <type_traits>

#include "base/result.h"

// Work of a command that may die without taking the command or the program along.
namespace offload {

// True when work ended normally. Whatever it throws becomes a PANIC line and a warning.
bool survive(const std::function<void()>& work);

// The result of work, which returns a Result; base::kInternalError when it died.
template <class Work, class Answer = std::invoke_result_t<Work>>
Answer run(Work&& work) {
    std::optional<Answer> answer;
    if (!survive([&] { answer.emplace(work()); })) return base::fail_text(base::kInternalError);
    return std::move(*answer);
}

}  // namespace offload
