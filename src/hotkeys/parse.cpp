#include <map>

#include "base/numbers.h"
#include "base/text.h"
#include "hotkeys/hotkeys.h"

namespace hotkeys {

namespace {

const std::map<std::string_view, platform::Modifier> kModifiers = {
    {"shift", platform::kShift}, {"ctrl", platform::kControl}, {"control", platform::kControl},
    {"alt", platform::kAlt},     {"option", platform::kAlt},   {"super", platform::kSuper},
    {"meta", platform::kSuper},  {"win", platform::kSuper},    {"command", platform::kSuper},
    {"cmd", platform::kSuper},
};

// Keys with a name of their own; after a colon stands what older settings call them.
constexpr std::string_view kNamedKeys =
    "Backquote:` Backslash:\\ BracketLeft:[ BracketRight:] Comma:, Equal:= Minus:- Period:. Quote:' "
    "Semicolon:; "
    "Slash:/ Backspace CapsLock Enter:return Space Tab Delete End Home Insert PageDown PageUp PrintScreen "
    "ScrollLock Pause Escape:esc ArrowUp:up ArrowDown:down ArrowLeft:left ArrowRight:right NumLock NumpadAdd "
    "NumpadDecimal NumpadDivide NumpadEnter NumpadEqual NumpadMultiply NumpadSubtract";

bool is_letter(std::string_view text) {
    return text.size() == 1 && text[0] >= 'a' && text[0] <= 'z';
}
bool is_digit(std::string_view text) {
    return text.size() == 1 && text[0] >= '0' && text[0] <= '9';
}

// The browser's name of the key; "" when there is none. The name comes in lower case.
std::string key_code(std::string_view name) {
    for (std::string_view known : base::split(kNamedKeys, " ")) {
        size_t colon = known.find(':');
        std::string_view code = known.substr(0, colon);
        if (name == base::lower_ascii(code) || (colon != known.npos && name == known.substr(colon + 1)))
            return std::string(code);
    }
    std::string_view letter = name.starts_with("key") ? name.substr(3) : name;
    if (is_letter(letter)) return std::string("Key") + static_cast<char>(letter[0] - 'a' + 'A');
    std::string_view digit = name.starts_with("digit") ? name.substr(5) : name;
    if (is_digit(digit)) return "Digit" + std::string(digit);
    if (name.starts_with("numpad") && is_digit(name.substr(6))) return "Numpad" + std::string(name.substr(6));
    if (name.starts_with('f'))
        if (auto number = base::parse_int<int>(name.substr(1)); number && *number >= 1 && *number <= 24)
            return fmt::format("F{}", *number);
    return "";
}

}  // namespace

base::Result<platform::Shortcut> parse_shortcut(std::string_view text) {
    platform::Shortcut shortcut;
    for (std::string_view part : base::split(text, "+")) {
        std::string name = base::lower_ascii(base::trim(part));
        if (name.empty()) return base::fail("пустая часть");
        if (!shortcut.key.empty()) return base::fail("после клавиши стоит ещё что-то");
        if (auto modifier = kModifiers.find(name); modifier != kModifiers.end()) {
            shortcut.modifiers |= modifier->second;
        } else if (shortcut.key = key_code(name); shortcut.key.empty()) {
            return base::fail("нет клавиши {}", base::trim(part));
        }
    }
    if (shortcut.key.empty()) return base::fail("не хватает клавиши");
    return shortcut;
}

}  // namespace hotkeys
