#include "base/text.h"

#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include <array>

#include "base/numbers.h"

namespace base {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Next character from `at` on; a broken sequence gives -1 and moves on by at least one byte.
UChar32 next_character(std::string_view text, size_t& at) {
    auto position = static_cast<int32_t>(at);
    UChar32 character;
    U8_NEXT(reinterpret_cast<const uint8_t*>(text.data()), position, static_cast<int32_t>(text.size()),
            character);
    at = static_cast<size_t>(position);
    return character;
}

bool starts_character(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) != 0x80;
}

}  // namespace

bool is_utf8(std::string_view text) {
    for (size_t at = 0; at < text.size();)
        if (next_character(text, at) < 0) return false;
    return true;
}

std::string repair_utf8(std::string_view text) {
    if (is_utf8(text)) return std::string(text);
    std::string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        UChar32 character = next_character(text, at);
        append_utf8(out, character < 0 ? kReplacement : static_cast<char32_t>(character));
    }
    return out;
}

std::string_view trim(std::string_view text) {
    size_t start = 0;
    while (start < text.size()) {
        size_t next = start;
        UChar32 character = next_character(text, next);
        if (character < 0 || !u_isUWhiteSpace(character)) break;
        start = next;
    }
    size_t end = text.size();
    while (end > start) {
        size_t last = end - 1;
        while (last > start && !starts_character(text[last])) --last;
        size_t next = last;
        UChar32 character = next_character(text, next);
        if (character < 0 || !u_isUWhiteSpace(character)) break;
        end = last;
    }
    return text.substr(start, end - start);
}

bool is_blank(std::string_view text) {
    return trim(text).empty();
}

std::string lower(std::string_view text) {
    std::string out;
    icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())))
        .toLower(icu::Locale::getRoot())
        .toUTF8String(out);
    return out;
}

std::string upper(std::string_view text) {
    std::string out;
    icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())))
        .toUpper(icu::Locale::getRoot())
        .toUTF8String(out);
    return out;
}

std::string lower_ascii(std::string_view text) {
    std::string out(text);
    for (char& c : out)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return out;
}

std::string fold(std::string_view text) {
    // File names from other systems may hold "й" as two characters.
    UErrorCode failure = U_ZERO_ERROR;
    const icu::Normalizer2* composing = icu::Normalizer2::getNFCInstance(failure);
    const std::string small = lower(text);
    std::string out;
    icu::StringByteSink sink(&out);
    if (U_SUCCESS(failure)) composing->normalizeUTF8(0, small, sink, nullptr, failure);
    return replace_all(U_SUCCESS(failure) ? std::move(out) : small, "ё", "е");
}

size_t char_count(std::string_view text) {
    size_t count = 0;
    for (char c : text) count += starts_character(c);
    return count;
}

std::string_view first_chars(std::string_view text, size_t count) {
    size_t at = 0;
    for (; at < text.size(); ++at)
        if (starts_character(text[at]) && count-- == 0) break;
    return text.substr(0, at);
}

std::string_view last_chars(std::string_view text, size_t count) {
    size_t at = text.size();
    while (at > 0 && count > 0) {
        --at;
        if (starts_character(text[at])) --count;
    }
    return text.substr(at);
}

std::string_view first_bytes(std::string_view text, size_t count) {
    if (text.size() <= count) return text;
    while (count > 0 && !starts_character(text[count])) --count;
    return text.substr(0, count);
}

std::string_view last_bytes(std::string_view text, size_t count) {
    if (text.size() <= count) return text;
    size_t start = text.size() - count;
    while (start < text.size() && !starts_character(text[start])) ++start;
    return text.substr(start);
}

std::u32string to_utf32(std::string_view text) {
    std::u32string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        UChar32 character = next_character(text, at);
        out.push_back(character < 0 ? kReplacement : static_cast<char32_t>(character));
    }
    return out;
}

std::string to_utf8(std::u32string_view text) {
    std::string out;
    out.reserve(text.size());
    for (char32_t character : text) append_utf8(out, character);
    return out;
}

void append_utf8(std::string& out, char32_t character) {
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) character = kReplacement;
    uint8_t bytes[4];
    int32_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, static_cast<UChar32>(character));
    out.append(reinterpret_cast<char*>(bytes), static_cast<size_t>(length));
}

bool is_alphabetic(char32_t character) {
    return u_isUAlphabetic(static_cast<UChar32>(character));
}

bool is_numeric(char32_t character) {
    int8_t type = u_charType(static_cast<UChar32>(character));
    return type == U_DECIMAL_DIGIT_NUMBER || type == U_LETTER_NUMBER || type == U_OTHER_NUMBER;
}

bool is_white_space(char32_t character) {
    return u_isUWhiteSpace(static_cast<UChar32>(character));
}

bool ends_word(char32_t character) {
    return is_alphabetic(character) || is_numeric(character) ||
           std::u32string_view(U".,!?:;…—–%)]}»”").contains(character);
}

bool is_control(char32_t character) {
    return u_charType(static_cast<UChar32>(character)) == U_CONTROL_CHAR;
}

Ending ending_of(std::string_view word, std::string_view next) {
    constexpr std::u32string_view kClosing = U"»”“\"')]", kEnds = U".!?…", kPauses = U",;:!?…—–-";
    const std::u32string characters = to_utf32(word);
    const size_t last = characters.find_last_not_of(kClosing);
    if (last == std::u32string::npos) return Ending::word;
    size_t at = 0;
    const bool goes_on = (!next.empty() && u_islower(next_character(next, at))) ||  // "т. е."
                         (last == 1 && characters[1] == U'.' &&
                          u_isupper(static_cast<UChar32>(characters[0])));  // "А. С. Пушкин"
    if (kEnds.contains(characters[last]) && !goes_on) return Ending::sentence;
    return kPauses.contains(characters[last]) ? Ending::clause : Ending::word;
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> parts;
    for (size_t start = 0;;) {
        size_t end = text.find(separator, start);
        parts.push_back(text.substr(start, end == std::string_view::npos ? end : end - start));
        if (end == std::string_view::npos) return parts;
        start = end + separator.size();
    }
}

std::vector<std::string_view> split_lines(std::string_view text) {
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (text.empty()) return {};
    auto lines = split(text, "\n");
    for (auto& line : lines)
        if (line.ends_with('\r')) line.remove_suffix(1);
    return lines;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string out;
    for (size_t i = 0; i < parts.size(); ++i) {
        if (i > 0) out += separator;
        out += parts[i];
    }
    return out;
}

std::string replace_all(std::string text, std::string_view from, std::string_view to) {
    if (from.empty()) return text;
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

std::string hex(std::string_view bytes) {
    constexpr char digits[] = "0123456789abcdef";
    std::string out;
    out.reserve(bytes.size() * 2);
    for (unsigned char byte : bytes) {
        out += digits[byte >> 4];
        out += digits[byte & 15];
    }
    return out;
}

constexpr std::string_view kBase64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::optional<std::string> base64_decode(std::string_view text) {
    static constexpr auto values = [] {
        std::array<int8_t, 256> table{};
        table.fill(-1);
        for (size_t i = 0; i < kBase64.size(); ++i)
            table[static_cast<uint8_t>(kBase64[i])] = static_cast<int8_t>(i);
        return table;
    }();
    if (text.size() % 4 != 0) return std::nullopt;
    for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
    std::string out;
    out.reserve(text.size() / 4 * 3 + 2);
    uint32_t group = 0;
    int bits = 0;
    for (char digit : text) {
        const int8_t value = values[static_cast<uint8_t>(digit)];
        if (value < 0) return std::nullopt;
        group = group << 6 | static_cast<uint32_t>(value);
        if ((bits += 6) >= 8) out += static_cast<char>(group >> (bits -= 8));
    }
    return out;
}

std::string base64_encode(std::string_view bytes) {
    std::string out;
    out.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t i = 0; i < bytes.size(); i += 3) {
        size_t left = std::min<size_t>(3, bytes.size() - i);
        uint32_t group = static_cast<uint8_t>(bytes[i]) << 16;
        if (left > 1) group |= static_cast<uint8_t>(bytes[i + 1]) << 8;
        if (left > 2) group |= static_cast<uint8_t>(bytes[i + 2]);
        out += kBase64[group >> 18];
        out += kBase64[group >> 12 & 63];
        out += left > 1 ? kBase64[group >> 6 & 63] : '=';
        out += left > 2 ? kBase64[group & 63] : '=';
    }
    return out;
}

std::string percent_decode(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size()) {
            if (auto value = parse_int<unsigned>(text.substr(i + 1, 2), 16)) {
                out += static_cast<char>(*value);
                i += 2;
                continue;
            }
        }
        out += text[i];
    }
    return out;
}

std::string percent_encode(std::string_view text, std::string_view keep) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string out;
    for (unsigned char byte : text) {
        bool plain =
            (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z');
        if (plain || keep.find(static_cast<char>(byte)) != std::string_view::npos) {
            out += static_cast<char>(byte);
        } else {
            out += '%';
            out += digits[byte >> 4];
            out += digits[byte & 15];
        }
    }
    return out;
}

}  // namespace base
