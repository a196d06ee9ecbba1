#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "ollama/ollama.h"

namespace ollama {

base::HttpRequest request(std::string_view address, std::string_view path, std::chrono::milliseconds limit);

// The answer of a server that is up; null when it isn't JSON.
std::optional<Json> get_json(std::string_view address, std::string_view path, std::chrono::milliseconds limit,
                             const base::CancelFlag& cancel = {});

}  // namespace ollama
