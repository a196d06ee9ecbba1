#include <array>
#include <mutex>
#include <set>

#include "base/text.h"
#include "logs/logs.h"

namespace logs {

namespace {

constexpr size_t kShortestSecret = 8;  // bytes
constexpr std::string_view kMask = "***";

// In this order: a value that an earlier marker masked is too short for the later ones.
constexpr std::array<std::string_view, 19> kMarkers = {
    "Bearer ",     "bearer ",      "Basic ",      "sk-",      "api_key=",   "api-key=",    "apikey=",
    "token=",      "key=",         "x-api-key: ", "key\":\"", "token\":\"", "secret\":\"", "key\": \"",
    "token\": \"", "secret\": \"", "secret_",     "ntn_",     "eyJ",
};

char32_t only_character(std::string_view text) {
    std::u32string characters = base::to_utf32(text);
    return characters.empty() ? 0 : characters[0];
}

bool ends_in_word(std::string_view text) {
    char32_t last = only_character(base::last_chars(text, 1));
    return last != 0 && (base::is_alphabetic(last) || base::is_numeric(last));
}

size_t value_length(std::string_view text) {
    size_t length = 0;
    while (length < text.size()) {
        std::string_view next = base::first_chars(text.substr(length, 4), 1);
        if (next.size() == 1 && std::string_view("\"&'),;").find(next[0]) != std::string_view::npos) break;
        if (base::is_white_space(only_character(next))) break;
        length += next.size();
    }
    return length;
}

std::string mask_after(std::string_view marker, std::string_view line) {
    std::string masked;
    size_t copied = 0, from = 0;
    while ((from = line.find(marker, from)) != std::string_view::npos) {
        bool inside_word = ends_in_word(line.substr(0, from));
        from += marker.size();
        if (inside_word) continue;
        size_t length = value_length(line.substr(from));
        if (length < kShortestSecret) continue;
        masked.append(line.substr(copied, from - copied)).append(kMask);
        copied = from += length;
    }
    return masked.append(line.substr(copied));
}

std::mutex noted_mutex;
// Backwards, so that a key goes before one that is its beginning. The log may be written to the very end.
auto& noted = *new std::set<std::string, std::greater<>>;

std::string mask_noted(std::string text) {
    std::lock_guard lock(noted_mutex);
    for (const std::string& key : noted) text = base::replace_all(std::move(text), key, kMask);
    return text;
}

}  // namespace

void note_secret(std::string_view key) {
    constexpr size_t kShortestKey = 5;  // local servers take any word, like "none"
    std::lock_guard lock(noted_mutex);
    if (key.size() >= kShortestKey) noted.emplace(key);
}

std::string mask_secrets(std::string_view text) {
    std::string masked;
    masked.reserve(text.size());
    while (!text.empty()) {
        size_t end = text.find('\n');
        std::string line(text.substr(0, end == std::string_view::npos ? end : end + 1));
        text.remove_prefix(line.size());
        for (std::string_view marker : kMarkers) line = mask_after(marker, line);
        masked += line;
    }
    return mask_noted(std::move(masked));
}

}  // namespace logs
