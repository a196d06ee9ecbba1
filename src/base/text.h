#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Text is UTF-8 everywhere. "Characters" are Unicode scalar values.
namespace base {

bool is_utf8(std::string_view text);
std::string repair_utf8(std::string_view text);  // bad bytes become U+FFFD

std::string_view trim(std::string_view text);  // Unicode white space at both ends
bool is_blank(std::string_view text);
std::string lower(std::string_view text);  // full Unicode lower-casing, independent of the locale
std::string upper(std::string_view text);  // the same way; one character may become two
std::string lower_ascii(std::string_view text);
std::string fold(std::string_view text);  // as searches compare it: few people type «ё»

size_t char_count(std::string_view text);
std::string_view first_chars(std::string_view text, size_t count);
std::string_view last_chars(std::string_view text, size_t count);
std::string_view first_bytes(std::string_view text, size_t count);  // cut at a character border
std::string_view last_bytes(std::string_view text, size_t count);   // cut at a character border
std::u32string to_utf32(std::string_view text);
std::string to_utf8(std::u32string_view text);
void append_utf8(std::string& out, char32_t character);

// Unicode properties, as the names say.
bool is_alphabetic(char32_t character);
bool is_numeric(char32_t character);
bool is_white_space(char32_t character);
bool is_control(char32_t character);

// Whether a space belongs between this character and the next word.
bool ends_word(char32_t character);

// What a word ends, by its marks and the word after it.
enum class Ending { word, clause, sentence };
Ending ending_of(std::string_view word, std::string_view next);

std::vector<std::string_view> split(std::string_view text, std::string_view separator);
std::vector<std::string_view> split_lines(std::string_view text);  // "\n", a "\r" before it is dropped

// The functions above that give views would give them into a text that is gone.
template <class Text>
concept Temporary = std::is_same_v<Text, std::string>;
void trim(Temporary auto&&) = delete;
void first_chars(Temporary auto&&, size_t) = delete;
void last_chars(Temporary auto&&, size_t) = delete;
void first_bytes(Temporary auto&&, size_t) = delete;
void last_bytes(Temporary auto&&, size_t) = delete;
void split(Temporary auto&&, std::string_view) = delete;
void split_lines(Temporary auto&&) = delete;

// Hands on the finished lines of a text that comes in pieces and removes them from it.
template <class Take>
void take_lines(std::string& text, Take take) {
    size_t start = 0;
    for (size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1)
        take(std::string_view(text).substr(start, end - start));
    text.erase(0, start);
}

std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

std::string hex(std::string_view bytes);
std::string base64_encode(std::string_view bytes);
std::optional<std::string> base64_decode(std::string_view text);  // padded, without white space
std::string percent_decode(std::string_view text);
// Letters and digits stay, too.
std::string percent_encode(std::string_view text, std::string_view keep = "-._~");

}  // namespace base
